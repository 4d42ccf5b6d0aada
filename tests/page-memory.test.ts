// What the page remembers is there after a kill, and gone with its conversation.
import { existsSync } from "node:fs";
import { readdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { BrowserPage } from "./support/browser.ts";
import { type Desktop, startDesktop } from "./support/desktop.ts";
import { ask, click, clickElement, fill, isReady, shows } from "./support/page.ts";
import { until } from "./support/until.ts";

/**
 * Without a composer this gives undefined, which is different from the empty string of a composer
 * that holds no draft.
 */
const draft = (page: BrowserPage) => page.evaluate(`document.querySelector(".composer textarea")?.value`);

/**
 * Kills all processes. This is like a loss of power, except that data which the system already has is still written.
 */
async function killAll(desktop: Desktop) {
  // The list has to be made while the app still runs, since it can't be asked for its processes
  // afterwards.
  const pids = await desktop.processes();
  desktop.kill("SIGKILL");
  for (const pid of pids) process.kill(pid, "SIGKILL");
  await desktop.exit;
}

/**
 * Returns the files of the home that contain one of the words, in either form in which the browser writes text. Returns
 * undefined when a folder has disappeared during the search.
 */
async function filesWith({ home }: Desktop, words: string[]): Promise<string[] | undefined> {
  // Browsers store text with one or with two bytes per character. In the second form "Tulips" has
  // a zero byte between its letters, so each word is searched for both ways.
  const forms = words.flatMap((word) => [word, [...word].join("\0")]);
  const holds = async (name: string) => {
    // Skip this log, which only the development engine writes.
    if (name === "engine/calls.jsonl") return [];
    // Latin-1 turns every byte into exactly one character, so binary files can be searched too.
    // Folders and files that have just vanished can't be read and count as empty.
    const text = await readFile(join(home, name), "latin1").catch(() => "");
    return forms.some((form) => text.includes(form)) ? [name] : [];
  };
  // The result undefined means "not known", not "none". Both callers ask for a length, so they
  // treat it as a failed attempt and search again.
  const names = await readdir(home, { recursive: true }).catch(() => undefined);
  return names && (await Promise.all(names.map(holds))).flat();
}

test("a draft outlives a kill a moment later, and no file tells any more of a deleted conversation", async () => {
  const first = await startDesktop();
  const page = await first.page();
  await isReady(page);
  await ask(page, "Tulips for the garden");
  await shows(page, "You wrote: Tulips");
  await ask(page, "/ask Which colour?");
  await shows(page, "Skip");
  await fill(page, "Which colour?", "Crimson");
  // The focus moves from the answer field to the composer, so that the keys typed below end up
  // there.
  await clickElement(page, "the message field", `document.querySelector(".composer textarea")`);
  // A paste can carry a file only through a DataTransfer, so the event is built by hand. It
  // bubbles, which lets a handler further up in the page receive it.
  await page.evaluate(`{
    const clipboardData = new DataTransfer();
    clipboardData.items.add(new File(["Compost"], "soil.txt", { type: "text/plain" }));
    const event = new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true });
    document.querySelector(".composer textarea").dispatchEvent(event);
  }`);
  await page.type("Half a thought");
  // Each word is searched for separately. A single search for all three would be content with a
  // file that holds just one of them.
  await until("all is on the disk", async () => {
    const kept = await Promise.all(
      ["Half a thought", "Crimson", "Compost"].map((word) => filesWith(first, [word])),
    );
    return kept.every((files) => files?.length);
  });
  await killAll(first);

  const second = await startDesktop({ home: first.home });
  const next = await second.page();
  // The draft is awaited before the page is ready, as it must not depend on the engine.
  await until("the draft is there again", async () => (await draft(next)) === "Half a thought");
  await isReady(next);
  await click(next, "More for Tulips for the garden");
  await click(next, "Delete …");
  await click(next, "Delete for good");
  await until("the disk has forgotten it", async () => {
    // The list covers the conversation, the draft, the half-given answer and the attachment, which
    // must all go with it.
    const words = ["Tulips", "Half a thought", "Crimson", "Compost"];
    return (await filesWith(second, words))?.length === 0;
  });
  expect(await draft(next)).toBe("");
  // The browser must keep its crash data in the profile, not here.
  expect(existsSync(join(second.home, ".config/chromium"))).toBe(false);
});

test("what was shown last is shown while the engine starts, unless another build kept it or it can't be drawn", async () => {
  const first = await startDesktop();
  const page = await first.page();
  await isReady(page);
  await ask(page, "Tulips for the garden");
  const file = join(first.userData, "page-memory/last-state.json");
  // The file is read again until it contains the agent's answer, and that text becomes the basis
  // for the three starts below.
  const kept = await until("the answer is kept", async () => {
    const text = await readFile(file, "utf8").catch(() => "");
    return text.includes("You wrote: Tulips") ? text : undefined;
  });
  first.kill("SIGTERM");
  await first.exit;
  // The file holds an object whose value is itself JSON text. For {"k": "{...}"} the flattened
  // entries are "k" and "{...}", so the state has to be parsed a second time.
  const [name = "", state = ""] = Object.entries(JSON.parse(kept)).flat().map(String);
  const { build, messages, ...others } = JSON.parse(state);
  // The first state is unchanged and shows that the method works at all. The second has a
  // different build, and the third has messages with nothing but an ID, which can't be drawn.
  const starts = [
    { sees: true, state: { build, messages, ...others } },
    { sees: false, state: { build: `${build}0`, messages, ...others } },
    {
      sees: false,
      state: { build, messages: messages.map(({ id }: { id: string }) => ({ id })), ...others },
    },
  ];
  for (const { sees, state } of starts) {
    await writeFile(file, JSON.stringify({ [name]: JSON.stringify(state) }));
    // The engine is made to wait for a signal that this test doesn't give, so a conversation on
    // the screen can only come from the kept file.
    await writeFile(join(first.home, "engine/start.json"), JSON.stringify([{ waitsFor: "go" }]));
    const next = await startDesktop({ home: first.home });
    const again = await next.page();
    // Something must be drawn in all three cases. A blank page would also lack the words and would
    // pass for a state that was rightly left out.
    await until("the page is drawn", () => again.evaluate(`document.querySelector("#app")?.innerText`));
    expect(await again.evaluate(`document.body.innerText.includes("You wrote: Tulips")`)).toBe(sees);
    next.kill("SIGTERM");
    // The app must have ended before the next round writes the file, or it could still replace it
    // with its own state.
    await next.exit;
  }
});
