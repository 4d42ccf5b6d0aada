// Tests the real engine's agent in the built-in browser. It only knows what its tools have told the model.
import { once } from "node:events";
import { createServer } from "node:http";
import { text } from "node:stream/consumers";
import { expect, onTestFinished, test } from "vitest";
import { startDesktop } from "./support/desktop.ts";
import { click, fill, isReady } from "./support/page.ts";
import { useRealEngine } from "./support/real-engine.ts";
import { until } from "./support/until.ts";

/**
 * Blank lines, indentation, two blanks in a row, quotes, a tab and a backslash: each could be lost
 * on the way to the model and back.
 */
const ARTICLE = `We meet on Monday.\n\n  * tea\n    * green  tea\n\n<code>\nif kind == "tea":\n\tbrew("C:\\pot")\n</code>\n`;
/** Each letter has three bytes, so the text is far longer than an answer of the engine may be. */
const LONG = Array.from({ length: 600 }, (_, index) => `${index} ${"茶".repeat(60)}`);

/** Starts a wiki with one article, which can be read after a sign-in. The cookie has no date of expiry. */
async function startWiki() {
  // Shared with the test: the server writes saved articles into this object, and the test reads
  // them from it.
  const wiki = { url: "", article: ARTICLE };
  const server = createServer(async (request, response) => {
    const form = new URLSearchParams(await text(request));
    // The password opens the editor once; later requests are known by the cookie that this answer
    // sets.
    const isKnown = form.get("password") === "lovelace" || request.headers.cookie === "user=ada";
    if (isKnown) {
      response.setHeader("set-cookie", "user=ada; HttpOnly");
      // Browsers send the lines of a text area with CRLF, which would differ from `ARTICLE`. A
      // form without an article, such as the login, leaves the old one.
      wiki.article = form.get("article")?.replaceAll("\r\n", "\n") ?? wiki.article;
    }
    response.setHeader("content-type", "text/html; charset=utf-8");
    const edit = `<textarea name=article aria-label=Article>${wiki.article}</textarea><button>Save</button>`;
    const login = "<input type=password name=password aria-label=Password>";
    const long = LONG.map((line) => `<p>${line}`).join("");
    response.end(request.url === "/long" ? long : `<form method=post>${isKnown ? edit : login}</form>`);
  }).listen(0, "127.0.0.1");
  // `close` alone would wait for connections that the browser keeps open.
  onTestFinished(() => void server.close().closeAllConnections());
  // The port is chosen by the system, so `address` can't tell it before the server listens.
  await once(server, "listening");
  wiki.url = `http://127.0.0.1:${Object(server.address()).port}`;
  return wiki;
}

test("the agent signs in to a wiki, changes one word and no other, and reads a long page to its end", async () => {
  const wiki = await startWiki();
  const { env, requests } = await useRealEngine();
  const page = await (await startDesktop({ env })).page();
  await isReady(page);
  /** Calls a tool, and returns the result as the model gets it. */
  const call = async (operation: string, args: object) => {
    // Only requests from here on belong to this call. An earlier tool result would otherwise be
    // taken for the new one.
    const before = requests.length;
    await fill(page, "Message", `/tool tidewell_browser_${operation} ${JSON.stringify(args)}`);
    await page.press("Enter");
    // These two tools act on the page, so a person has to allow each use.
    if (operation === "click" || operation === "type") await click(page, "Allow once");
    const lastMessages = () => requests.slice(before).map(({ body }) => body.messages.at(-1));
    // The engine sends a tool's result back to the model as the last message of its next request,
    // which is where it is read.
    const told = await until(() => lastMessages().find((message) => message?.role === "tool"));
    // The Stop button disappears with the end of the turn; only then can the next message start a
    // new one.
    await until("the turn has ended", () => page.evaluate('!document.querySelector("[aria-label=Stop]")'));
    return JSON.parse(String(told.content));
  };
  // Finds the reference behind a quoted name: `"Save" [e7]` gives `e7`. It is sent together with
  // the observation it was read from, so each step uses the newest result.
  const element = ({ observation, text }: { observation: string; text: string }, name: string) => ({
    observation,
    ref: new RegExp(`"${name}" \\[(e\\d+)\\]`).exec(text)?.[1],
  });

  const login = await call("open", { url: wiki.url });
  await call("type", { ...element(login, "Password"), text: "lovelace", submit: true });
  // The cookie has no expiry date, so closing the tab tests that the session outlives it.
  await call("close", { tabId: login.tabId });
  const editor = await call("open", { url: wiki.url });
  // Rebuilds the article from the lines marked with a bar. One blank after the bar is the
  // marker's; any further ones belong to the text, so `|   * tea` gives two blanks before the
  // star.
  const read = [...editor.text.matchAll(/^ *\| ?(.*)$/gm)].map(([, line]) => line).join("\n");
  const typed = await call("type", { ...element(editor, "Article"), text: read.replace("Monday", "Friday") });
  // The first edit sent the whole text, this one only a part. The two blanks in "green  tea" must
  // match exactly.
  const again = await call("type", { ...element(typed, "Article"), replaces: "green  tea", text: "mint" });
  await call("click", element(again, "Save"));
  expect(wiki.article).toBe(ARTICLE.replace("Monday", "Friday").replace("green  tea", "mint"));

  let piece = await call("navigate", { url: `${wiki.url}/long` });
  let whole = piece.text;
  // The page has about 43,000 characters, fewer than the call asks for, but over 110,000 bytes.
  // The pieces are joined without a separator, so a lost or repeated character at a seam would
  // show in the comparison.
  while (piece.next !== null) {
    piece = await call("observe", { from: piece.next, maxCharacters: 100_000 });
    whole += piece.text;
  }
  expect(whole).toBe(LONG.map((line) => `- text: ${line}`).join("\n"));
});
