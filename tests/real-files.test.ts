// Has the real engine look for files as offices have them, and change them: in a folder, and attached in the app's window.
import { mkdir, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { encodeText } from "@tidewell/base/encoded-text.ts";
import { expect, test } from "vitest";
import type { BrowserPage } from "./support/browser.ts";
import { startDesktop } from "./support/desktop.ts";
import { ask, click, clickElement, isReady, shows } from "./support/page.ts";
import { startProgram } from "./support/program.ts";
import { useRealEngine } from "./support/real-engine.ts";
import { temporaryFolder } from "./support/server.ts";
import { until } from "./support/until.ts";

/**
 * `latin1` writes each character as the byte of its number, so `\x80` becomes the single byte that
 * Windows-1252 reads as the euro sign. The last line has no line break, and an edit must not add
 * one.
 */
const table = (price: string) =>
  Buffer.from(`Gr\xf6\xdfe;Preis \x80\r\nStra\xdfe;${price}\r\n\xdcbung;7`, "latin1");
/**
 * The first character is the byte order mark; in UTF-16LE it becomes the bytes FF FE, which have
 * to survive the edit too.
 */
const notes = (price: string) => Buffer.from(`\ufeffGröße\r\nStraße;${price}\r\n`, "utf16le");
/** UTF-8 with a byte of another program in it. The engine's runtime easily loses one behind such a letter. */
const log = (price: string) =>
  Buffer.concat([Buffer.from("Größe ﬁ"), Buffer.of(0xb4), Buffer.from(`\nStraße;${price}`)]);

test("what the agent changes in an attached file is in the person's file, and nothing else is different", async () => {
  const home = await temporaryFolder();
  const folder = join(home, "Büro");
  await mkdir(folder);
  // From a Mac, whose names have "ä" in two pieces.
  const prices = join(folder, "Preise Jänner.csv".normalize("NFD"));
  const elsewhere = join(home, "Notizen.txt");
  await writeFile(prices, table("5"));
  await writeFile(elsewhere, notes("5"));
  const mixed = join(folder, "log.txt");
  await writeFile(mixed, log("5"));
  const { env, requests } = await useRealEngine();
  const desktop = await startDesktop({ env, answers: [{ kind: "open-dialog", answer: [folder] }] });
  const page = await desktop.page();
  await isReady(page);
  await click(page, "Velmora Chat");
  await click(page, "Open a folder");
  await shows(page, "What shall we do in Büro?");
  await isReady(page);

  // The first file lies in the opened folder, the second outside it. The agent therefore gets the
  // second as a copy, whose path is taken from the request to the model.
  await attach(page, prices);
  await attach(page, elsewhere);
  await ask(page, "Have a look");
  await shows(page, "You wrote: Have a look");
  const said = JSON.stringify(requests.at(-1));
  expect(said).toContain("1: Größe;Preis €");
  const [, copy = ""] = /<path>([^<]+Notizen\.txt)<\/path>/.exec(said) ?? [];
  expect(copy).toContain("/conversation-files/");

  // `mixed` was never attached and just lies in the folder. Comparing whole buffers shows that
  // encoding, line breaks and the stray byte stay as they were, and that nothing but the 5 has
  // changed.
  for (const [path, changed] of [
    [prices, table("6")],
    [mixed, log("6")],
    [copy, notes("6")],
  ] as const) {
    // The composed name differs from the one on disk, where "ä" is two characters, and still has
    // to lead to the same file.
    const edit = { filePath: path.normalize("NFC"), oldString: "Straße;5", newString: "Straße;6" };
    await ask(page, `/tool edit ${JSON.stringify(edit)}`);
    // The model answers only the last of several messages.
    await until("it is changed", async () => (await readFile(path)).equals(changed));
  }
  expect(await readFile(elsewhere)).toEqual(notes("5"));
  await shows(page, join(folder, "Notizen ("));

  // The second write replaces the text of the first, so its step shows a difference with "-Old
  // words". `findLast` below picks that one; the first had nothing to remove.
  await ask(page, "/write Brief.txt Old words\n/write Brief.txt New words");
  await shows(page, "Wrote file successfully.");
  const wrote = `[...document.querySelectorAll(".step-line button")].findLast((step) => step.innerText.includes("Wrote"))`;
  await clickElement(page, "the last step", wrote);
  await shows(page, "-Old words");

  // The person's own file opens, and what the agent has made of its copy outlasts the conversation.
  const openAttached = async () => {
    await clickElement(page, "the file's name", `document.querySelector(".sent-files [data-file*=Notizen]")`);
    await click(page, "Open");
  };
  const opened = async () => (await desktop.shown()).findLast(({ kind }) => kind === "open")?.target;
  await openAttached();
  await until("the person's file is opened", async () => (await opened()) === elsewhere);
  // With the person's file gone, the same entry has to lead to the copy instead.
  await rm(elsewhere);
  await openAttached();
  await until("the copy is opened", async () => (await opened()) === copy);
  await click(page, "More for Have a look");
  await click(page, "Delete …");
  await shows(page, `stays in ${dirname(copy)}`);
  await click(page, "Delete for good");
  await until("the conversation is gone", () =>
    page.evaluate(`!document.querySelector("[aria-label='More for Have a look']")`),
  );
  expect(await readFile(copy)).toEqual(notes("6"));
});

/** Each with the encoding in which an office has it, a word, and a line with a price. */
const OFFICE = [
  ["Umsätze.csv", "Windows-1252", "Kunde;Preis\r\nMüller;5\r\nBäckerei;7"],
  [
    "Żarówki.csv",
    "Windows-1250",
    "Nazwa;Ilość\r\nŚrubokręt;12 zł\r\nŻarówka;5\r\nŁańcuch;59 zł\r\nGwoździe;1 zł\r\n",
  ],
  ["Прайс.csv", "Windows-1251", "Наименование;Цена\r\nЛампа;5\r\n"],
  ["価格.csv", "Shift_JIS", "品名,数量,価格\r\nドライバー,3,100円\r\n電球;5\r\n"],
  ["Bericht für März.txt", "UTF-16", "Größe\r\nStraße;5\r\n"],
  ["Brief an Köhler.txt", "UTF-8", "Sehr geehrte Frau Köhler\n\nGrüße;5\n"],
] as const;

test("in a folder as offices have them, all is found, and only what was asked is changed", async () => {
  const { env } = await useRealEngine();
  const home = await temporaryFolder();
  const work = join(home, "work");
  await mkdir(work);
  const bytes = (text: string, encoding: string) =>
    encodeText({ text, encoding, hasMark: encoding === "UTF-16" });
  const expected = new Map<string, Buffer>();
  for (const [index, [name, encoding, text]] of OFFICE.entries()) {
    // Every other name is written as on a Mac.
    const there = name.normalize(index % 2 ? "NFD" : "NFC");
    await writeFile(join(work, there), bytes(text, encoding));
    // `replace` with a string changes the first match alone. In the Polish table that is
    // "Żarówka;5", while ";59 zł" on the next line stays.
    expected.set(there, bytes(text.replace(";5", ";6"), encoding));
  }
  const program = await startProgram({
    env: { ...env, LC_ALL: "de_DE.UTF-8" },
    home,
    args: ["--workspace", work],
  });
  const session = `/workspace/${program.ids[0]}/opencode/session`;
  const { id } = (await program.call("POST", session, { body: {} })).body;
  for (const [name, , text] of OFFICE) {
    const filePath = join(work, name);
    // Finds the word before the price: in the first table it is "Müller". The header doesn't
    // match, since no 5 follows its semicolon.
    const [, word = ""] = /(\S+);5/.exec(text) ?? [];
    // The order matters. The first write is refused because the file hasn't been read, `read` then
    // opens the way for `edit`, and the new file comes last, or the glob, which starts with `*`,
    // would find it as well.
    const calls = [
      ["write", { filePath, content: "A new letter" }],
      ["glob", { pattern: `*${name.slice(1)}` }],
      ["grep", { pattern: `^${word};5$` }],
      ["read", { filePath }],
      ["edit", { filePath, oldString: `${word};5`, newString: `${word};6` }],
      ["write", { filePath: join(work, `New ${name}`), content: word }],
    ].map(([tool, input]) => `/tool ${tool} ${JSON.stringify(input)}`);
    expected.set(`New ${name}`, Buffer.from(word));
    await program.call("POST", `${session}/${id}/message`, {
      body: { parts: [{ type: "text", text: calls.join("\n") }] },
    });
    const { body } = await program.call("GET", `${session}/${id}/message`);
    // The reply covers the whole conversation, so the last six states belong to this message.
    // Parts without a state fall out.
    const states = body.flatMap(({ parts }: { parts: { state?: object }[] }) =>
      parts.flatMap((part) => part.state ?? []),
    );
    const said = states
      .slice(-calls.length)
      .map(({ error, output }: Record<string, string>) => error ?? output);
    // `normalize` composes the names, as those found on disk may be in two pieces while `filePath`
    // is not.
    expect(said.map((one: string) => one.normalize())).toEqual([
      expect.stringContaining("haven't read all of it"),
      filePath,
      expect.stringContaining(`${filePath}:\n`),
      expect.stringContaining(`: ${word};5\n`),
      expect.stringContaining("success"),
      expect.stringContaining("success"),
    ]);
  }
  const found = (await readdir(work)).filter((name) => !name.startsWith("."));
  // The names are compared as stored, so an edit that created a second file with a composed name,
  // or renamed the original, would show here.
  expect(found.sort()).toEqual([...expected.keys()].sort());
  for (const name of found) expect(await readFile(join(work, name))).toEqual(expected.get(name));
});

/**
 * A script in the page can't put a path into a file input, so the browser's debugging protocol
 * does it. An entry in the list is not enough to go on: the dot that marks work under way must be
 * gone too.
 */
async function attach({ command, evaluate }: BrowserPage, path: string): Promise<void> {
  const { root } = await command("DOM.getDocument", {});
  const selector = ".composer input[type=file]";
  const { nodeId } = await command("DOM.querySelector", { nodeId: root.nodeId, selector });
  await command("DOM.setFileInputFiles", { nodeId, files: [path] });
  await until("the file is attached", () =>
    evaluate(
      `document.querySelector(".attachments li") && !document.querySelector(".attachments .working-dot")`,
    ),
  );
}
