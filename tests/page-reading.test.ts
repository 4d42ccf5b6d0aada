// Reading back in a long conversation.
import { resolve } from "node:path";
import { expect, test } from "vitest";
import { type BrowserPage, openPage } from "./support/browser.ts";
import { ask, click, isReady, shows } from "./support/page.ts";
import { startProgram } from "./support/program.ts";
import { until } from "./support/until.ts";

/**
 * The last letter bears this number, so its text tells that the end of the conversation is there.
 * The first test also takes it as the sign that the earlier messages have come.
 */
const COUNT = 50;

const sizeTo = (page: BrowserPage, width: number, height: number) =>
  page.command("Emulation.setDeviceMetricsOverride", { width, height, deviceScaleFactor: 1, mobile: false });

/** Opens a conversation with these messages. Each text is a part. */
async function openConversation(messages: string[][], shown: string) {
  // Serves the built page, so a change in the page's source shows here after a new build.
  const program = await startProgram({ env: { TIDEWELL_WEB_ROOT: resolve("apps/page/dist") } });
  const sessions = `/workspace/${program.ids[0]}/opencode/session`;
  const { id } = (await program.call("POST", sessions, { body: { title: "A task" } })).body;
  // The messages are sent one after the other. Sent together, they could arrive in another order,
  // and the text to wait for might not be at the end.
  for (const texts of messages) {
    const body = { parts: texts.map((text) => ({ type: "text", text })) };
    await program.call("POST", `${sessions}/${id}/message`, { body });
  }
  const page = await openPage(program.url);
  await isReady(page);
  // With void the script's value is undefined, so nothing of the command's result goes back to the
  // test. Whether the conversation is open is seen from its text.
  await page.evaluate(`void __tidewellControl.execute("conversation.open", { id: "${id}" })`);
  await shows(page, shown);
  return page;
}

/** Makes a prompt with so many steps, each of which becomes a message. */
const stepsOf = (count: number) =>
  Array.from({ length: count }, (_, index) => `/tool glob {"pattern":"no ${index}"}`).join("\n");

async function openLongConversation() {
  const program = await startProgram({ env: { TIDEWELL_WEB_ROOT: resolve("apps/page/dist") } });
  const sessions = `/workspace/${program.ids[0]}/opencode/session`;
  const create = async (title: string, texts: string[]): Promise<string> => {
    const { id } = (await program.call("POST", sessions, { body: { title } })).body;
    for (const text of texts) {
      // The name of the letter is a line of its own, by which topmost() knows the message. The 600
      // characters after it give the message height, so that fifty of them go far beyond the
      // window.
      const body = { parts: [{ type: "text", text: `${text}\n${"and so on ".repeat(60)}` }] };
      await program.call("POST", `${sessions}/${id}/message`, { body });
    }
    return id;
  };
  const short = await create("Short", ["Only this."]);
  const long = await create(
    "Long",
    Array.from({ length: COUNT }, (_, index) => `Letter no ${index + 1}.`),
  );
  const page = await openPage(program.url);
  await isReady(page);
  const open = async (id: string, shown: string) => {
    await page.evaluate(`void __tidewellControl.execute("conversation.open", { id: "${id}" })`);
    await shows(page, shown);
  };
  return {
    page,
    openLong: () => open(long, `Letter no ${COUNT}.`),
    openShort: () => open(short, "Only this."),
  };
}

/** The first line of the topmost message in sight. */
const topmost = (page: BrowserPage) =>
  page.evaluate(`(() => {
    const { top } = document.querySelector(".transcript").getBoundingClientRect();
    const shown = [...document.querySelectorAll(".prompt")].find((one) => one.getBoundingClientRect().bottom > top);
    return shown?.textContent.split("\\n")[0];
  })()`);

/**
 * Fires a made-up key event at the focused element. It reaches the page's own handlers, but the
 * browser does nothing by itself for it, such as scrolling or opening its search. The last
 * argument is source text for further fields of the event, like "ctrlKey: true".
 */
const press = (page: BrowserPage, key: string, init = "") =>
  page.evaluate(
    `(document.activeElement ?? document.body).dispatchEvent(
      new KeyboardEvent("keydown", { key: "${key}", bubbles: true, cancelable: true, ${init} }))`,
  );

test("earlier messages come by scrolling, a look elsewhere loses no place, and words are found anywhere", async () => {
  const { page, openLong, openShort } = await openLongConversation();
  await openLong();
  const countOf = () => page.evaluate(`document.querySelectorAll(".prompt").length`);
  // One press may bring just some of the earlier messages, so the key is pressed again until all
  // fifty are in the document.
  await until("the person has scrolled to the beginning", async () => {
    await press(page, "PageUp");
    return (await countOf()) === COUNT;
  });
  await page.evaluate(`document.querySelectorAll(".prompt")[9].scrollIntoView()`);
  await until("it has moved", async () => (await topmost(page)) === "Letter no 10.");
  await openShort();
  // Notes in each picture which message is on top, because a short jump to another place would
  // escape a look at the end. Messages that are laid out but still hidden don't count, as the
  // person doesn't see them.
  await page.evaluate(`{
    globalThis.seen = [];
    const look = () => {
      const { top } = document.querySelector(".transcript").getBoundingClientRect();
      const shown = [...document.querySelectorAll(".prompt")].filter((one) => one.checkVisibility({ visibilityProperty: true }));
      seen.push(shown.find((one) => one.getBoundingClientRect().bottom > top)?.textContent.split("\\n")[0]);
      requestAnimationFrame(look);
    };
    look();
  }`);
  await openLong();
  await until("the place is there again", async () => (await topmost(page)) === "Letter no 10.");
  await until("it is seen", () => page.evaluate(`seen.includes("Letter no 10.")`));
  // Entries of the short conversation and pictures without a message are left out. What remains
  // would be a letter other than the tenth, seen on the way back.
  const others = await page.evaluate(
    `seen.filter((one) => one?.startsWith("Letter") && one !== "Letter no 10.")`,
  );
  expect(others).toEqual([]);

  // After the reload the early letters have to be fetched again, so the search must find words
  // that the page may not have drawn yet.
  await page.reload();
  await isReady(page);
  await openLong();
  await press(page, "f", "ctrlKey: true");
  await until("the search is there", () => page.evaluate(`document.activeElement?.type === "search"`));
  await page.type("letter no 7.");
  // The agent's answer repeats the words, so there are two places.
  await shows(page, "2 of 2");
  // The search begins at the latest place, and Enter goes on to the one before it, which is the
  // person's own letter.
  await page.press("Enter");
  await shows(page, "1 of 2");
  // The mark is a highlight of the browser and not an element, so its range is read. Without a
  // range the top is -1, which counts as out of sight.
  await until("it is in sight", async () =>
    page.evaluate(`(() => {
      const [range] = CSS.highlights.get("found-here") ?? [];
      const { top = -1 } = range?.getBoundingClientRect() ?? {};
      return top > 0 && top < innerHeight && String(range).toLowerCase() === "letter no 7.";
    })()`),
  );
  await press(page, "Escape");
  await until("nothing is marked", () => page.evaluate("CSS.highlights.size === 0"));
  // Without the focus in a field, a typed letter must lead to the message field.
  await page.evaluate("document.activeElement.blur()");
  await press(page, "a");
  expect(await page.evaluate(`document.activeElement.matches(".composer textarea")`)).toBe(true);
});

test("a look elsewhere loses no line of a long answer, even while the agent goes on with it", async () => {
  // The paragraphs repeat their words between 1 and 60 times: No 0 once, No 1 eight times, No 9
  // four times. With heights so unequal, a place that is restored from a guessed average would be
  // another line.
  const paragraphs = Array.from(
    { length: 120 },
    (_, index) => `No ${index}. ${"and so on ".repeat(1 + ((index * 7) % 60))}`,
  );
  const page = await openConversation([[`/say ${paragraphs.join("\n\n")}`]], "No 119.");
  /** What stands at the top of the view, and where. */
  const line = () =>
    page.evaluate(`(() => {
      const { x, y, width } = document.querySelector(".transcript").getBoundingClientRect();
      const { offsetNode, offset } = document.caretPositionFromPoint(x + width / 2, y + 50) ?? {};
      const { top } = offsetNode?.parentElement.getBoundingClientRect() ?? {};
      return [offsetNode?.data?.slice(0, 10), offset, Math.round(top)].join();
    })()`);
  // Scrolls to a part of the height, notes the line there, leaves for a new conversation and comes
  // back. Returns the length of the last answer at the end, by which the caller can tell whether
  // it grew in the meantime.
  const staysThrough = async (part: number) => {
    await page.evaluate(`{
      const transcript = document.querySelector(".transcript");
      transcript.scrollTop = transcript.scrollHeight * ${part};
    }`);
    let before: unknown;
    await until("the view rests", async () => {
      const last = before;
      // What comes into sight is laid out and measured in the next pictures.
      await page.command("Runtime.evaluate", {
        expression: "new Promise((seen) => requestAnimationFrame(() => requestAnimationFrame(seen)))",
        awaitPromise: true,
      });
      before = await line();
      // Two readings in a row must agree, so at least two rounds are needed. The reading must also
      // begin with a letter or digit: where there is no text at the point, it begins with a comma
      // and can't be found again reliably.
      return before === last && /^\w/.test(String(before));
    });
    const { conversationId } = Object(await page.evaluate("__tidewellControl.context()"));
    const length = `document.querySelector(".answer:last-of-type .text")?.textContent.length ?? 0`;
    await click(page, "New conversation");
    await shows(page, "What shall we do");
    await page.evaluate(`void __tidewellControl.execute("conversation.open", { id: "${conversationId}" })`);
    // The first characters, the position in the text and the rounded top must all be the same, so
    // even a shift of a few pixels fails.
    await until(`${before} is there again`, async () => (await line()) === before);
    return Number(await page.evaluate(length));
  };
  for (const part of [0.2, 0.5, 0.8]) await staysThrough(part);
  await click(page, "New conversation");
  await ask(page, "/talk 60000");
  const height = `document.querySelector(".transcript")?.scrollHeight`;
  await until("the answer has outgrown the window", async () => Number(await page.evaluate(height)) > 1800);
  const first = await staysThrough(0.2);
  // The longer answer shows that the agent was still writing during these looks elsewhere. With a
  // finished answer this would repeat the case above.
  expect(await staysThrough(0.2)).toBeGreaterThan(first);
});

test("a first small scroll up in a growing answer ends the following, and copied words bring no colours", async () => {
  const page = await openConversation([["/say | Fruit | Price |\n|---|---|\n| **Apples** | 3 |"]], "Apples");
  const read = (value: string) => page.evaluate(`document.querySelector(".transcript").${value}`);
  await page.type("/talk 20000");
  await page.press("Enter");
  // More than 25 pixels must lie above the view, so that the scroll by 20 isn't cut short at the
  // beginning.
  await until("the answer has outgrown the window", async () => Number(await read("scrollTop")) > 25);
  const scrollBy = (pixels: number) =>
    page.command("Runtime.evaluate", {
      expression: `new Promise((seen) => {
        document.querySelector(".transcript").scrollTop += ${pixels};
        requestAnimationFrame(() => requestAnimationFrame(seen));
      })`,
      awaitPromise: true,
    });
  await scrollBy(-20);
  // The browser stops this scroll at the end of the conversation, however much of the 1000 pixels
  // is left, and being at the end makes the view follow again.
  await scrollBy(1_000);
  const before = Number(await read("scrollTop"));
  await until("the person follows again", async () => Number(await read("scrollTop")) > before + 30);
  await scrollBy(-20);
  const place = await read("scrollTop");
  const height = Number(await read("scrollHeight"));
  // The answer must have grown by more than 60 pixels first. Only then does an unchanged place
  // mean that the view has stopped following.
  await until("it has grown on", async () => Number(await read("scrollHeight")) > height + 60);
  expect(await read("scrollTop")).toBe(place);

  // The selection is source text that can use the three names declared in the script. A made-up
  // copy event copies nothing by itself, so what is in the clipboard data was put there by the
  // page.
  const copy = (selection: string) =>
    page.evaluate(`(() => {
      const [apples, price] = document.querySelectorAll(".text tbody td");
      const question = document.querySelector(".prompt .words").firstChild;
      getSelection().setBaseAndExtent(${selection});
      const clipboardData = new DataTransfer();
      apples.dispatchEvent(new ClipboardEvent("copy", { clipboardData, bubbles: true, cancelable: true }));
      return [clipboardData.getData("text/html"), clipboardData.getData("text/plain")];
    })()`);
  expect(await copy("apples, 0, price, 1")).toEqual([
    expect.stringMatching(/^<table><tbody><tr>\s*<td><strong>Apples<\/strong><\/td>\s*<td>3<\/td>/),
    "Apples\t3",
  ]);
  // A selection within a single cell gives the bare words, with no table around them.
  expect(await copy("price, 0, price, 1")).toEqual(["3", "3"]);
  // The first line has 22 characters and its line break is the 23rd, so 26 ends after "|--". The
  // break becomes a tag in the HTML and stays a line break in the plain text.
  expect(await copy("question, 0, question, 26")).toEqual([
    "/say | Fruit | Price |<br>|--",
    "/say | Fruit | Price |\n|--",
  ]);
});

test("a long message of one's own stays in sight when it is shortened again", async () => {
  const page = await openConversation([["A line.\n".repeat(60)]], "You wrote");
  await click(page, "Show all");
  // The button is brought to the middle at each try, so that the message's beginning is far above
  // the view when it is shortened.
  await until("its end is in sight", () =>
    page.evaluate(`(() => {
      const button = document.querySelector(".prompt [aria-expanded=true]");
      button?.scrollIntoView({ block: "center" });
      return button !== null;
    })()`),
  );
  await click(page, "Show less");
  await shows(page, "Show all");
  await page.command("Runtime.evaluate", {
    expression: "new Promise((seen) => requestAnimationFrame(() => requestAnimationFrame(seen)))",
    awaitPromise: true,
  });
  // A top above 0 means that the button is not beyond the upper edge. Sixty lines shrink above it,
  // so an uncorrected view could end up below the message.
  const top = Number(
    await page.evaluate(`document.querySelector(".prompt button").getBoundingClientRect().top`),
  );
  expect(top).toBeGreaterThan(0);
});

test("what doesn't fill the window has more come by itself, also after the next start", async () => {
  const page = await openConversation([[stepsOf(90)]], "no 89");
  const isQuestionThere = () => page.evaluate(`document.querySelector(".prompt") !== null`);
  // Each of the 90 steps is a message, and the page begins with the latest ones, so the question
  // before them isn't drawn yet.
  expect(await isQuestionThere()).toBe(false);
  // At this height the messages that are there leave room. Nobody scrolls, so the page has to
  // notice by itself that it needs more.
  await sizeTo(page, 1180, 4000);
  await until("the question is there", isQuestionThere);
  // The window keeps its size and nothing opens the conversation again, so the page must return to
  // it and fill the window on its own.
  await page.reload();
  await until("the question is there again", isQuestionThere);
});

test("words are found at the beginning of a conversation that is too long for the page, deep in an answer too", async () => {
  const code = Array.from({ length: 900 }, (_, index) => `line ${index}.`).join("\n");
  const page = await openConversation(
    [[`/say \`\`\`\nİstanbul, Işık\n${code}\n\`\`\``], [stepsOf(610)]],
    "no 609",
  );
  // The search may still be open with the words of the last call. Typing must replace them, or the
  // joined words would be found nowhere. The marked text is compared with its exact spelling,
  // which shows a range that is off by one character.
  const findInSight = async (words: string, written = words) => {
    await press(page, "f", "ctrlKey: true");
    await until("the search is there", () => page.evaluate(`document.activeElement?.type === "search"`));
    await page.type(words);
    await until(`"${words}" is marked in sight`, () =>
      page.evaluate(`(() => {
        const [range] = CSS.highlights.get("found-here") ?? [];
        const { top = -1 } = range?.getBoundingClientRect() ?? {};
        return top > 0 && top < innerHeight && String(range) === "${written}";
      })()`),
    );
  };
  // The agent's answer lacks the first of these words.
  await findInSight("/say");
  await findInSight("line 700.");
  await until("the answer is drawn", () => page.evaluate(`document.querySelector(".answer pre") !== null`));
  // Searched again now that the answer is drawn, because the place must be found in the finished
  // text as well.
  await findInSight("line 700.");
  // In lower case "İ" becomes two code units. Positions counted in the lowered text are therefore
  // one too far in the original, for this word's end and for what follows it.
  await findInSight("istanbul", "İstanbul");
  // Plain lowering turns "I" into "i" and not into "ı", so comparing lowered texts wouldn't find
  // this word. It also stands after the "İ", where a shifted position would show.
  await findInSight("ışık", "Işık");
});

test("the end stays in sight while the window gets other sizes, and so does what the person reads", async () => {
  const { page, openLong } = await openLongConversation();
  await openLong();
  // The distance from the view's lower edge to the end. It may be a fraction of a pixel even at
  // the end, so the test accepts anything below 2.
  const below = `(({ scrollHeight, scrollTop, clientHeight }) => scrollHeight - scrollTop - clientHeight)(
    document.querySelector(".transcript"))`;
  // Change the size often, as when a person drags the window's border.
  for (let count = 0; count < 60; count++)
    await sizeTo(page, 500 + ((count * 331) % 900), 400 + ((count * 173) % 500));
  await sizeTo(page, 1180, 820);
  await until("the end is in sight", async () => Number(await page.evaluate(below)) < 2);

  /** Lets the browser draw and measure what has come into sight. */
  const rest = () =>
    page.command("Runtime.evaluate", {
      expression: "new Promise((rested) => setTimeout(() => requestAnimationFrame(rested), 300))",
      awaitPromise: true,
    });
  await page.evaluate(`document.querySelectorAll(".prompt")[4].scrollIntoView()`);
  await rest();
  // The first jump rests on heights that may be estimates. Once the messages in sight are measured
  // the place can shift, so the second jump settles it.
  await page.evaluate(`document.querySelectorAll(".prompt")[4].scrollIntoView()`);
  await rest();
  const read = await topmost(page);
  // Each change of width wraps the lines anew and changes the heights above the view. Going back
  // to 1180 shows that small errors don't add up to another message.
  for (const width of [590, 1180, 500, 1180]) {
    await sizeTo(page, width, 600);
    await rest();
    await until(`${read} is on top at ${width}`, async () => (await topmost(page)) === read);
  }
});
