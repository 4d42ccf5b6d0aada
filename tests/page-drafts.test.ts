// Tests that a person's text and files are kept until they have reached their destination.
import { existsSync } from "node:fs";
import { mkdir, readdir, readFile, writeFile } from "node:fs/promises";
import { basename, join, resolve } from "node:path";
import { decode } from "jpeg-js";
import { expect, test } from "vitest";
import { type BrowserPage, openPage } from "./support/browser.ts";
import { ask, click, clickElement, fill, isReady, shows, startClock, stopClock } from "./support/page.ts";
import { type ProgramOptions, startProgram } from "./support/program.ts";
import { temporaryFolder } from "./support/server.ts";
import { until } from "./support/until.ts";

/**
 * The page's folder is set after the caller's variables, so it wins over theirs while the others
 * remain. When this returns, the page is ready for input.
 */
async function openServedPage(options: ProgramOptions = {}) {
  const env = { ...options.env, TIDEWELL_WEB_ROOT: resolve("apps/page/dist") };
  const program = await startProgram({ ...options, env });
  const page = await openPage(program.url);
  await isReady(page);
  return { program, page };
}

const message = (page: BrowserPage) => page.evaluate(`document.querySelector(".composer textarea").value`);
/**
 * Gives the names in the order in which the page lists them, including files that are still being
 * uploaded or have failed.
 */
const files = (page: BrowserPage) =>
  page.evaluate(`[...document.querySelectorAll(".attachments .title")].map((one) => one.innerText)`);
/**
 * This is source text for the page, not a file of the test. It becomes a `File` when `paste` puts
 * it into its script.
 */
const PLAN = 'new File(["Tulips"], "plan.txt", { type: "text/plain" })';
/**
 * `item` is inserted as code between the brackets of `items.add()`. It can thus be a `File`, the
 * name of a global variable, or a text and its type as two arguments. A browser inserts nothing by
 * itself for an event made by a script, so what appears comes from the page's own handler.
 */
const paste = (page: BrowserPage, item = PLAN) =>
  page.evaluate(`{
    const clipboardData = new DataTransfer();
    clipboardData.items.add(${item});
    const event = new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true });
    document.querySelector(".composer textarea").dispatchEvent(event);
  }`);
const openFirst = (page: BrowserPage) =>
  clickElement(page, "the conversation", `document.querySelector(".conversations li button")`);
/**
 * Holds requests to this path until `release()` is called. With `refusal`, they then get that answer instead of their
 * own.
 */
const hold = (page: BrowserPage, path: string, refusal = "") =>
  page.evaluate(`{
    const { fetch } = globalThis;
    const released = new Promise((resolve) => { globalThis.release = resolve; });
    globalThis.fetch = async (url, options) => {
      if (options?.method !== "POST" || !String(url).endsWith(${JSON.stringify(path)})) return fetch(url, options);
      globalThis.isHeld = true;
      await released;
      const message = ${JSON.stringify(refusal)};
      return message ? Response.json({ message }, { status: 400 }) : fetch(url, options);
    };
  }`);

// The upload is held, so Enter leaves the message waiting for its file. Opening a new conversation
// in that state has to call the sending off, and the text and the file have to be found in the
// conversation they were written in.
test("a message waits for its files, and goes nowhere when the person turns away meanwhile", async () => {
  const { page } = await openServedPage();
  await ask(page, "Good morning");
  await shows(page, "You wrote: Good morning");
  await hold(page, "/attached-files");
  await paste(page);
  await page.type("What does the plan say?");
  await page.press("Enter");
  // From here on the upload is known to be under way. Turning away earlier would test a message
  // whose file had not even set off.
  await until(() => page.evaluate("globalThis.isHeld"));
  await click(page, "New conversation");
  await until("the new conversation is open", async () => (await message(page)) === "");
  await shows(page, "Your message isn't sent.");
  await page.evaluate("release()");
  await openFirst(page);
  // An entry without a working dot is a file whose upload is over. The reload has to come after
  // that, as it would cut off an upload that is still running.
  await until("the file is there", () =>
    page.evaluate(`document.querySelector(".attachments li:not(:has(.working-dot))") !== null`),
  );
  await page.reload();
  await isReady(page);
  // After the reload nothing is left in the page's memory, so both the text and the file have to
  // come from what was stored.
  expect([await message(page), await files(page)]).toEqual(["What does the plan say?\n", ["plan.txt"]]);
  await click(page, "Send");
  await shows(page, "You wrote: What does the plan say?");
  expect([await message(page), await files(page)]).toEqual(["", []]);
});

// The agent gets a reduced JPEG, while the original stays on disk for its tools. The test checks
// both, and then that deleting the conversation clears the files away.
test("a photograph reaches the agent in a size for models, and the file keeps its place and its name", async () => {
  const { page, program } = await openServedPage();
  await page.evaluate(`(async () => {
    const canvas = new OffscreenCanvas(3000, 1500);
    canvas.getContext("2d").fillRect(0, 0, 1, 1);
    const photograph = await canvas.convertToBlob();
    globalThis.photograph = new File([photograph], "Müller & Co: 100% (final).png", { type: "image/png" });
  })()`);
  // The picture is made asynchronously, and the global variable is set as the last step. Pasting
  // before that would name a variable that doesn't exist yet.
  await until("it is taken", () => page.evaluate("globalThis.photograph !== undefined"));
  await paste(page, "photograph");
  await paste(page, 'new File(["At ten"], "minutes etc.", { type: "text/plain" })');
  await ask(page, "Look");
  await shows(page, "You wrote: Look");
  const mount = `/workspace/${program.ids[0]}/opencode/session`;
  const [{ id }] = (await program.call("GET", mount)).body;
  const [{ parts }] = (await program.call("GET", `${mount}/${id}/message`)).body;
  const [picture] = parts.filter(({ type }: { type: string }) => type === "file");
  const { width, height } = decode(Buffer.from(picture.url.split(",")[1], "base64"));
  // The longer side is brought to 1568 and the other keeps the proportion: 3000 × 1500 becomes
  // 1568 × 784.
  expect([picture.mime, width, height]).toEqual(["image/jpeg", 1568, 784]);
  // The paths stand in JSON inside a text that is turned into JSON again, so quotes may have
  // backslashes before them. The pattern skips these after `filePath` and stops at the next one:
  // `filePath\":\"/a/b.txt\"` gives `/a/b.txt`.
  const places = JSON.stringify(parts).match(/(?<=filePath[\\":]+)\/[^"\\]+/g) ?? [];
  // Characters that are awkward in file names are changed, and the rest is kept: the colon becomes
  // an underscore, and the dot at the end of "minutes etc." goes away.
  expect(places.map((place) => basename(place))).toEqual(["Müller & Co_ 100% (final).png", "minutes etc"]);
  // A PNG file has these letters in its bytes 1 to 3, so the file on disk is still the original
  // and not the JPEG.
  expect((await readFile(places[0] ?? "")).toString("latin1", 1, 4)).toBe("PNG");
  await program.call("DELETE", `${mount}/${id}`);
  await until("nothing of them is left", () => places.every((place) => !existsSync(place)));
  // The files were kept outside the workspace, so the person's folder has nothing in it.
  expect(await readdir(join(program.home, "work"))).toEqual([]);
});

test("pictures of one name are told apart before and after they are sent, and a broken one is named", async () => {
  const { page } = await openServedPage();
  // Returns source text that draws the picture in the page. `end` is code too and can use `bytes`:
  // with "bytes.length / 2" the file breaks off halfway and can't be decoded, and an empty `end`
  // takes all of it.
  const picture = (colour: string, name: string, end = "") => `(() => {
    const canvas = document.createElement("canvas");
    const pen = canvas.getContext("2d");
    pen.fillStyle = "${colour}";
    pen.fillRect(0, 0, 300, 150);
    const bytes = Uint8Array.from(atob(canvas.toDataURL().split(",")[1]), (sign) => sign.charCodeAt(0));
    return new File([bytes.slice(0, ${end || "bytes.length"})], "${name}", { type: "image/png" });
  })()`;
  await paste(page, picture("red", "image.png"));
  await paste(page, picture("blue", "image.png"));
  await paste(page, picture("red", "half.png", "bytes.length / 2"));
  await until("the broken one is named", () =>
    page.evaluate(`document.querySelector(".attachments li:has(.failure) .title")?.innerText === "half.png"`),
  );
  // Counts different image sources, not images. If two pictures of the same name were mixed up,
  // both would show the same source and the result would be 1.
  const pictures = (list: string) =>
    page.evaluate(`new Set([...document.querySelectorAll("${list} img")].map(({ src }) => src)).size`);
  await until("both can be seen", async () => (await pictures(".attachments")) === 2);
  // The broken picture has to go first, so that the message holds just the two good ones.
  await click(page, "Remove half.png");
  await ask(page, "What are these?");
  await shows(page, "You wrote: What are these?");
  await until("both can be seen again", async () => (await pictures(".sent-files")) === 2);
});

/** Makes the engine unreachable for prompts and event streams until `isAway` is false. */
const takeEngineAway = (page: BrowserPage, status: number) =>
  page.evaluate(`{
    const { fetch } = globalThis;
    globalThis.isAway = true;
    globalThis.fetch = async (url, options) =>
      isAway && /\\/(event|prompt_async)$/.test(url)
        ? Response.json({ code: "opencode_unreachable" }, { status: ${status} })
        : fetch(url, options);
  }`);

// Both answers mean that the engine can't be reached, but the page describes them differently.
// Each row pairs a status with the words that have to appear.
test.each([
  [503, "The engine is starting"],
  [502, "Trying again."],
])(
  "a message that is sent while the engine is away with %s goes off as soon as it can",
  async (status, words) => {
    const folders = [await temporaryFolder(), await temporaryFolder()];
    const { program, page } = await openServedPage({
      args: folders.flatMap((folder) => ["--workspace", folder]),
    });
    await takeEngineAway(page, status);
    // The page is already connected to its first workspace. Changing to the second makes it
    // connect again, this time through the replaced `fetch`.
    await page.evaluate(`void __tidewellControl.execute("workspace.select", { id: "${program.ids[1]}" })`);
    await shows(page, words);
    const waits = () =>
      until("it waits", () =>
        page.evaluate(`document.querySelector("[aria-label='Sending as soon as it can go']") !== null`),
      );
    // Two messages wait at the same time. The spaces at the start of the first one are there to
    // show that nothing trims it on the way.
    for (const text of ["    if late:\n        hurry()", "Is this right?"]) {
      await ask(page, text);
      await waits();
    }
    // An input method still puts the next words together when the engine is there.
    await page.command("Input.imeSetComposition", { text: "And then", selectionStart: 8, selectionEnd: 8 });
    await waits();
    await paste(page);
    await page.evaluate("globalThis.isAway = false");
    await isReady(page);
    // Typing the same words ends what the input method began, so the field must hold "And then"
    // once and not twice.
    await page.type("And then");
    await shows(page, "You wrote: ");
    // Both waiting messages went off as one prompt, in their order and with a line break between
    // them. `textContent` gives the spaces as they are, whatever the layout does with them.
    expect(await page.evaluate(`document.querySelector(".prompt").textContent`)).toBe(
      "    if late:\n        hurry()\nIs this right?",
    );
    // What was written or pasted after the messages had begun to wait belongs to the next message
    // and stays in the draft.
    expect([await message(page), await files(page)]).toEqual(["And then", ["plan.txt"]]);
  },
);

test("a message that a crash of the engine sends back doesn't come without a word", async () => {
  const { program, page } = await openServedPage();
  await takeEngineAway(page, 502);
  await ask(page, "Good morning");
  await shows(page, "The engine doesn't answer.");
  // Up to here only the page's requests were turned away. Now the engines themselves die, so the
  // page has to deal with a new engine once requests get through.
  for (const { pid } of await program.engines()) process.kill(pid, "SIGKILL");
  await shows(page, "Trying again.");
  await page.evaluate("globalThis.isAway = false");
  await isReady(page);
  await shows(page, "Your message could not be sent.");
  expect(await message(page)).toBe("Good morning");
  // The text that came back is an ordinary draft: Enter is enough to send it.
  await page.press("Enter");
  await shows(page, "You wrote: Good morning");
});

// The text begins with a space and runs over two lines, and still has to be recognised as a
// command. `$ARGUMENTS` becomes "May" and "and June". The file's content, "Tulips", shows in the
// answer if it went along.
test("a command takes its files along", async () => {
  const home = await temporaryFolder();
  const commands = join(home, "work/.opencode/commands");
  await mkdir(commands, { recursive: true });
  await writeFile(join(commands, "weekly.md"), "---\ndescription: A report\n---\nReport on $ARGUMENTS");
  // The command has to be on disk before the program starts with this home.
  const { page } = await openServedPage({ home });
  await paste(page);
  await ask(page, " /weekly May\nand June");
  await shows(page, "You wrote: Report on May");
  await shows(page, "Tulips");
});

test("a refused first message comes back above what was written since, and leaves no conversation", async () => {
  const { program, page } = await openServedPage();
  await paste(page);
  // The upload has to be over first. Otherwise Enter would wait for the file, and the prompt would
  // not reach the hold yet.
  await until(() =>
    page.evaluate(`document.querySelector(".attachments li:not(:has(.working-dot))") !== null`),
  );
  await hold(page, "/prompt_async", "No room");
  await page.type("First");
  await page.press("Enter");
  await until(() => page.evaluate("globalThis.isHeld"));
  // The field was emptied when the first message went off, so this is a new draft, written while
  // the first is still undecided.
  await page.type("Second");
  await page.evaluate("release()");
  await shows(page, "No room");
  // The refused text goes above the newer one, with an empty line between them, so neither
  // overwrites the other.
  await until("both are there", async () => (await message(page)) === "First\n\nSecond");
  expect(await files(page)).toEqual(["plan.txt"]);
  const { body } = await program.call("GET", `/workspace/${program.ids[0]}/opencode/session`);
  // The first message had a conversation created for it. After the refusal, that conversation has
  // to be gone from the engine too.
  expect(body).toEqual([]);
});

test("a refused second message comes back into the conversation that has begun meanwhile", async () => {
  const { page } = await openServedPage();
  await hold(page, "/prompt_async");
  await ask(page, "First");
  await until(() => page.evaluate("globalThis.isHeld"));
  // Each call of `hold` overwrites the global `release`. The first one is kept under another name,
  // so that the two messages can be let go separately. `void` keeps the function from being the
  // result.
  await page.evaluate("void (globalThis.releaseFirst = release)");
  // This wraps the `fetch` that the first hold put in place. "First" is already waiting in the
  // inner one, so the refusal meets only what comes after it.
  await hold(page, "/prompt_async", "No room");
  await ask(page, "Second");
  await page.type("Third");
  await page.evaluate("releaseFirst()");
  await shows(page, "You wrote: First");
  await page.evaluate("release()");
  // When the refusal arrives, "First" has turned the new conversation into a real one. "Second"
  // must return to that conversation's field, above "Third".
  await until("both are there", async () => (await message(page)) === "Second\n\nThird");
});

test("a message that was on its way when the app was killed is in its draft again", async () => {
  const { page } = await openServedPage();
  await paste(page);
  await until("the file is there", () =>
    page.evaluate(`document.querySelector(".attachments li:not(:has(.working-dot))") !== null`),
  );
  // This path creates the conversation, so the message is caught before its prompt has been sent.
  await hold(page, "/session");
  await page.type("First");
  // Nothing is stored any more from the moment on when the field is empty.
  await page.evaluate(`{
    const { removeItem } = Storage.prototype;
    Storage.prototype.removeItem = function (name) {
      removeItem.call(this, name);
      if (name.startsWith("velmora:draft:")) Storage.prototype.setItem = Storage.prototype.removeItem = () => {};
    };
  }`);
  // Sending empties the field and removes the draft, and that removal switches storage off. What
  // the reload finds must therefore have been stored before the draft was removed. In the other
  // order, a killed page would lose the message.
  await page.press("Enter");
  await until(() => page.evaluate("globalThis.isHeld"));
  // Block the page's last handler, as a killed page can't clean up.
  await page.evaluate(`addEventListener("pagehide", (event) => event.stopImmediatePropagation(), true)`);
  await page.reload();
  await isReady(page);
  expect([await message(page), await files(page)]).toEqual(["First", ["plan.txt"]]);
});

test("a message that got lost is sent again to the model now named, or comes back if that fails", async () => {
  // A second provider with a model of its own gives the person something to change to before
  // trying again.
  const OPENCODE_CONFIG_CONTENT = JSON.stringify({ provider: { local: { models: { own: {} } } } });
  const { program, page } = await openServedPage({ env: { OPENCODE_CONFIG_CONTENT } });
  // The choice is read when the page loads, so the reload has to follow. The first prompt then
  // goes to "echo".
  await page.evaluate(`localStorage.setItem("velmora:model", '[{"providerID":"dev","modelID":"echo"}]')`);
  await page.reload();
  await isReady(page);
  await paste(page);
  await ask(page, "What does the plan say?");
  await shows(page, "You wrote: What does the plan say?");
  // Asks what the engine really received, as the page could show a message that was not sent
  // again.
  const prompts = async () =>
    (await program.engineCalls())
      .filter(({ path }) => path.endsWith("/prompt_async"))
      .map(({ body }) => body);
  const [sent] = await prompts();
  // The second part must be the file, and there must be exactly two parts, since an array has to
  // match in its length.
  expect(sent).toMatchObject({ model: { modelID: "echo" }, parts: [{}, { filename: "plan.txt" }] });
  // Drop the message, as if the engine had ended before it got it.
  const lose = `{
    const { fetch } = globalThis;
    globalThis.fetch = async (url, options) => {
      const answer = await fetch(url, options);
      if (!String(url).includes("/message?")) return answer;
      const error = { name: "PromptLostError", data: { message: "It got lost" } };
      return Response.json([...(await answer.json()), { info: { id: "end", role: "assistant", error }, parts: [] }]);
    };
  }`;
  await page.command("Page.enable", {});
  // The script runs before the page's own at each load, so the lost message is already there when
  // the page first asks for the conversation. A `fetch` replaced with `evaluate` would be gone
  // after the reload.
  await page.command("Page.addScriptToEvaluateOnNewDocument", { source: lose });
  await page.reload();
  await click(page, "Model: Echo");
  await click(page, "own\nlocal");
  await click(page, "Try again");
  await until("it is there twice", async () => (await prompts()).length === 2);
  const model = { providerID: "local", modelID: "own" };
  // The second prompt repeats the first one, with its text and file. Only the id of the message,
  // which has to be there, and the chosen model may differ.
  expect((await prompts())[1]).toEqual({ ...Object(sent), messageID: expect.any(String), model });

  await hold(page, "/prompt_async", "No room");
  // Letting go at once, before anything is held, turns the hold into a plain refusal: from now on
  // each prompt gets "No room" without waiting.
  await page.evaluate("release()");
  await click(page, "Try again");
  await shows(page, "No room");
  expect([await message(page), await files(page)]).toEqual(["What does the plan say?", ["plan.txt"]]);
  // The message is back in the field with its file, so a button that sends it again from the
  // conversation would offer it twice.
  expect(await page.evaluate(`document.querySelector(".try-again")`)).toBe(null);
});

test("messages that follow the first at once belong to its conversation, unless the person has begun another", async () => {
  const { program, page } = await openServedPage();
  await hold(page, "/prompt_async");
  await ask(page, "First");
  await until(() => page.evaluate("globalThis.isHeld"));
  // "First" has not been accepted yet. The second message has to join the conversation that is
  // being created, instead of creating another.
  await ask(page, "Second");
  await page.evaluate("release()");
  await shows(page, "You wrote: Second");
  await click(page, "New conversation");
  await hold(page, "/prompt_async");
  await ask(page, "Third");
  await until(() => page.evaluate("globalThis.isHeld"));
  // The person leaves while "Third" is on its way. Its conversation still has to be created, but
  // it must not open itself over the new one.
  await click(page, "New conversation");
  await page.type("Something else");
  await page.evaluate("release()");
  await until("the third is listed", () =>
    page.evaluate(`document.querySelectorAll(".conversations .more").length === 2`),
  );
  // An empty id means that the new, unsent conversation is still the open one.
  expect(await page.evaluate("__tidewellControl.context().conversationId")).toBe("");
  expect(await message(page)).toBe("Something else");
  const { body } = await program.call("GET", `/workspace/${program.ids[0]}/opencode/session`);
  // "Second" is missing here because it went into the conversation of "First". The titles are
  // sorted, as their order is of no interest.
  expect(body.map(({ title }: { title: string }) => title).sort()).toEqual(["First", "Third"]);
});

test("a file may have a long name in any script; a folder is refused as what it is", async () => {
  const { program, page } = await openServedPage();
  // The word has 6 code points of 3 bytes each in UTF-8. Thirteen of them are 78 code points but
  // 234 bytes, and ".txt" makes it 238. A limit that counts bytes is thus much closer than the
  // length suggests.
  const name = `${"हिन्दी".repeat(13)}.txt`;
  const paths = [join(program.home, name), join(program.home, "Plans")];
  await writeFile(join(program.home, name), "Tulips");
  await mkdir(join(program.home, "Plans"));
  // The browser opens these paths itself. That brings in a real folder, which a `File` made by a
  // script could not stand for.
  const data = { items: [], files: paths, dragOperationsMask: 1 };
  // These follow each other as in a real drag, because a browser hands a drop only to a page that
  // has accepted the drag before it.
  for (const type of ["dragEnter", "dragOver", "drop"])
    await page.command("Input.dispatchDragEvent", { type, x: 400, y: 300, data });
  // After a quick movement, only this event tells whether the page accepts files.
  const isWelcome = await page.evaluate(`{
    const dataTransfer = new DataTransfer();
    dataTransfer.items.add(new File(["a"], "a.txt"));
    const options = { dataTransfer, bubbles: true, cancelable: true };
    !document.body.dispatchEvent(new DragEvent("dragenter", options));
  }`);
  // `dispatchEvent` returns false if a handler has called `preventDefault()`, which is how a page
  // accepts a drag. The negation makes that true.
  expect(isWelcome).toBe(true);
  await shows(page, `"Plans" can't be read`);
  await until("the file is there", () =>
    page.evaluate(`document.querySelector(".attachments li:not(:has(.working-dot))") !== null`),
  );
  // The folder was named in the message and left no entry among the files.
  expect(await files(page)).toEqual([name]);
});

test("a conversation that begins late leaves the keys where the person is by then", async () => {
  const { page } = await openServedPage();
  await ask(page, "Good morning");
  await shows(page, "You wrote: Good morning");
  await click(page, "New conversation");
  // The new conversation can't begin until the release, which leaves time to put the focus
  // elsewhere.
  await hold(page, "/prompt_async");
  await ask(page, "Tulips");
  await click(page, "More for Good morning");
  await click(page, "Rename");
  await page.evaluate("release()");
  await shows(page, "You wrote: Tulips");
  // The field for the title had the focus when "Tulips" began. Had the page moved it to the
  // message, the rest of the new title would be typed there.
  expect(await page.evaluate("document.activeElement.ariaLabel")).toBe("Title");
});

test("a message on its way stays out of the field of a tab that opens meanwhile", async () => {
  const { page } = await openServedPage();
  // The message stays in storage as one on its way for as long as this request is held. That is
  // the state that the second tab finds.
  await hold(page, "/session");
  await ask(page, "Tulips");
  await until(() => page.evaluate("globalThis.isHeld"));
  const expression = "void (globalThis.tab = open(location.origin))";
  // A browser blocks windows that a script opens by itself, so the call is marked as the person's
  // doing. `void` keeps the window from being the result.
  await page.command("Runtime.evaluate", { expression, userGesture: true });
  // Both tabs have the same origin. They therefore share their storage, and this page can look
  // into the other through `tab`.
  await until("the tab is ready", () => page.evaluate(`tab.__tidewellControl?.snapshot().phase === "ready"`));
  await page.evaluate("release()");
  await shows(page, "You wrote: Tulips");
  const inTab = await page.evaluate(`tab.document.querySelector(".composer textarea").value`);
  // The stored message looks like one that a killed page has left behind. The new tab must tell
  // the two apart, or the person would find a text that has been sent already.
  expect([await message(page), inTab]).toEqual(["", ""]);
});

test("the list keeps its place below an open menu when a conversation appears on top", async () => {
  const { program, page } = await openServedPage();
  const sessions = `/workspace/${program.ids[0]}/opencode/session`;
  // They are created one after the other, so number 0 is the oldest and stands at the bottom, with
  // 39 others above it.
  for (let index = 0; index < 40; index++)
    await program.call("POST", sessions, { body: { title: `Conversation ${index}` } });
  await shows(page, "Conversation 39");
  await hold(page, "/prompt_async");
  await ask(page, "Tulips");
  await click(page, "More for Conversation 0");
  await click(page, "Delete …");
  // Measures from the top of the window and not from the top of the list, so it tells what the
  // person sees move.
  const place = () =>
    page.evaluate(
      `document.querySelector("[aria-label='More for Conversation 0']").getBoundingClientRect().y`,
    );
  const before = await place();
  await page.evaluate("release()");
  await shows(page, "You wrote: Tulips");
  // The new conversation adds an entry above. The list has to make up for its height, or the
  // question about deleting would slip away under the pointer.
  expect(await place()).toBe(before);
});

test("a pasted text that is too long for a message goes along as a file", async () => {
  const { page } = await openServedPage();
  // A line has 18 characters, so this text has 18,000 and is left as text. The next one has
  // 1,800,000 and becomes a file. Both pass a text and its type to `items.add()` in place of a
  // `File`.
  await paste(page, '"A line of a table\\n".repeat(1_000), "text/plain"');
  expect(await files(page)).toEqual([]);
  await paste(page, '"A line of a table\\n".repeat(100_000), "text/plain"');
  await page.type("What is in it?");
  await page.press("Enter");
  // The file gets a name of its own, which shows at the end of its path in what was sent.
  await shows(page, "/Pasted text.txt");
});

test("whoever has chosen, stopped, renamed or deleted goes on writing; a double click deletes nothing", async () => {
  const { program, page } = await openServedPage();
  // The keys go to the message field exactly when it is the active element, so the test asks for
  // this after each action.
  const writes = () => page.evaluate(`document.activeElement.ariaLabel === "Message"`);
  const sessions = `/workspace/${program.ids[0]}/opencode/session`;
  const create = (title: string) => program.call("POST", sessions, { body: { title } });
  // This one is created alone and first. The 200 others are created all at once, in no certain
  // order, but all of them are newer.
  await create("The oldest");
  await Promise.all(Array.from({ length: 200 }, (_, index) => create(`Conversation ${index}`)));
  await click(page, "New conversation");
  expect(await writes()).toBe(true);
  await page.type("/slow 600000");
  await click(page, "Model: Echo");
  await click(page, "Echo\nDevelopment engine");
  expect(await writes()).toBe(true);
  await click(page, "Send");
  await click(page, "Stop");
  await until("the message has the keys", writes);

  // The list stands still only until a second after the pointer has moved, and a busy machine may click later than that.
  await until("the new conversation has its place", () =>
    page.evaluate(`document.querySelector(".conversations li").innerText === "/slow 600000"`),
  );
  // With so many conversations the oldest is not listed at first, so its menu can't be reached
  // before this.
  await click(page, "Show older conversations");
  const menu = "More for The oldest";
  await click(page, menu);
  // Keys go to whatever has the focus. Enter before the menu has it would act on something else.
  await until("the menu has the keys", () => page.evaluate(`document.activeElement.innerText === "Rename"`));
  await page.press("Enter");
  await until("the title has the keys", () => page.evaluate(`document.activeElement.ariaLabel === "Title"`));
  // Escape leaves the title as it was, so the menu can be found under the same name again.
  await page.press("Escape");
  await until("the message has the keys", writes);
  await click(page, menu);
  // The second click of a double click doesn't confirm.
  await stopClock(page);
  await click(page, "Delete …");
  // With the clock stopped, the time that the new button lets pass before it accepts a click can't
  // run out. This click has to have no effect, however slow the machine is.
  await clickElement(page, "the button in its place", `document.querySelector("button[data-unread]")`);
  await startClock(page);
  await click(page, "Delete for good");
  await until("the message has the keys", writes);
  // There were 201 created here and one that began with "/slow", which makes 202. One less leaves
  // 201, and the limit of 300 is high enough to count them all.
  await until(
    "it is gone",
    async () => (await program.call("GET", `${sessions}?limit=300`)).body.length === 201,
  );
});

test("however much waits for the person, the message and the way to stop stay in sight", async () => {
  const { program, page } = await openServedPage();
  await ask(page, "/slow 600000");
  await until("the agent works", () => page.evaluate("__tidewellControl.snapshot().isWorking"));
  const { conversationId: sessionID } = Object(await page.evaluate("__tidewellControl.context()"));
  // The requests have to name the conversation that is open, so its id is taken from the page
  // while the agent works.
  const request = { sessionID, permission: "bash", patterns: ["ls"], always: [] };
  for (let count = 0; count < 8; count++)
    await program.call("POST", `/workspace/${program.ids[0]}/opencode/__dev/permission`, { body: request });
  await until("all are there", () => page.evaluate(`document.querySelectorAll(".card").length === 8`));
  await page.type("Rather the other way");
  // The button is in sight if its lower edge is above the window's. Eight cards would push it out
  // if they took all the room they need.
  const isInSight = `document.querySelector("[aria-label=Stop]").getBoundingClientRect().bottom < innerHeight`;
  expect(await page.evaluate(isInSight)).toBe(true);
  await click(page, "Stop");
  await until("the agent has stopped", () => page.evaluate("!__tidewellControl.snapshot().isWorking"));
  // Stopping ends the agent's turn and leaves alone what the person is writing.
  expect(await message(page)).toBe("Rather the other way");
});

test("a low window shows that a model is missing, and the message field", async () => {
  const { page } = await openServedPage();
  const source = `{
    const { fetch } = globalThis;
    const none = () => Response.json({ providers: [], default: {} });
    globalThis.fetch = async (url, options) => (/\\/config\\/providers$/.test(url) ? none() : fetch(url, options));
  }`;
  await page.command("Page.enable", {});
  // The replaced answer has to be in place before the page asks for its models, hence the script
  // for new documents and the reload.
  await page.command("Page.addScriptToEvaluateOnNewDocument", { source });
  await page.reload();
  await shows(page, "no language model yet");
  const size = { width: 590, height: 410, deviceScaleFactor: 1, mobile: false };
  await page.command("Emulation.setDeviceMetricsOverride", size);
  // Each of the three has to end before the next one begins, and the field has to end inside the
  // window. Comparing edges also finds parts that overlap, which a search for their text would
  // not.
  await until("they stand below each other", () =>
    page.evaluate(`(() => {
      const [bar, missing, field] = ["main header", ".missing-model", ".composer"].map((one) =>
        document.querySelector(one).getBoundingClientRect());
      return bar.bottom <= missing.top && missing.bottom <= field.top && field.bottom < innerHeight;
    })()`),
  );
});

test("a double click sends once and stops nothing; what has not arrived when the page is left is there again", async () => {
  const { page } = await openServedPage();
  await page.type("/slow 600000");
  await click(page, "Send");
  await until("the agent works", () => page.evaluate("__tidewellControl.snapshot().isWorking"));
  // A double click must not end the turn. The agent has to be still at work after the reload
  // below.
  await click(page, "Stop", 2);
  await hold(page, "/prompt_async");
  await page.type("And then?");
  await page.press("Enter");
  await until(() => page.evaluate("globalThis.isHeld"));
  // The field is empty although the prompt has not arrived. If the page is left now, the text can
  // come only from what was stored when it was sent.
  expect(await message(page)).toBe("");
  await page.reload();
  await isReady(page);
  expect(await message(page)).toBe("And then?");
  // The new page learns of the turn only when it has asked the engine.
  await until("the agent works", () => page.evaluate("__tidewellControl.snapshot().isWorking"));
  // Only the first message is part of the conversation. The second is back in the field and must
  // not show as sent as well.
  expect(await page.evaluate(`document.querySelectorAll(".prompt").length`)).toBe(1);
});

test("an answer survives a look elsewhere, and Escape leaves its field before it stops the agent", async () => {
  const { page } = await openServedPage();
  await ask(page, "/ask Tulips or roses?");
  await fill(page, "Tulips or roses?", "Both");
  await click(page, "New conversation");
  await openFirst(page);
  await shows(page, "The agent has a question");
  // Filling in nothing puts the focus into the field and leaves "Both" there, as the answer at the
  // end shows.
  await fill(page, "Tulips or roses?", "");
  await page.press("Escape");
  // The first Escape only moves the focus to the message. The agent still waits for its answer,
  // which is why "Answer" works afterwards.
  expect(await page.evaluate("document.activeElement.ariaLabel")).toBe("Message");
  await click(page, "Answer");
  await until("the answer arrives", () =>
    page.evaluate(`document.querySelector(".answer .text")?.innerText.includes("Both")`),
  );
});

test("a half-written skill is there again", async () => {
  const { page } = await openServedPage();
  await click(page, "Settings");
  await click(page, "Skills");
  await click(page, "Write one");
  await fill(page, "Text", "Begin with the weather");
  await click(page, "Back");
  // Going back has closed the settings without a word about the skill, so the text has to be found
  // when they are opened again.
  await page.press("Ctrl+,");
  await click(page, "Skills");
  expect(await page.evaluate(`document.querySelector(".settings textarea").value`)).toBe(
    "Begin with the weather",
  );
  // Cancelling, unlike going back, gives the text up and returns to where a skill can be begun.
  await click(page, "Cancel");
  await shows(page, "Write one");
});

test("what others delete, add and remove shows, and takes no draft along", async () => {
  const folders = [await temporaryFolder(), await temporaryFolder()];
  const args = folders.flatMap((folder) => ["--workspace", folder]);
  const { program, page } = await openServedPage({ args });
  const { workspaceId } = Object(await page.evaluate("__tidewellControl.context()"));
  await ask(page, "Good morning");
  await shows(page, "You wrote: Good morning");
  // Holds each prompt until `letGo()`. After that the promise stays fulfilled, so later prompts
  // pass without a wait.
  await page.evaluate(`{
    const { fetch } = globalThis;
    const way = new Promise((resolve) => { globalThis.letGo = resolve; });
    globalThis.fetch = async (url, options) => {
      if (/prompt_async$/.test(url)) await way;
      return fetch(url, options);
    };
  }`);
  await ask(page, "On its way");
  await page.type("Half a thought");
  const { conversationId } = Object(await page.evaluate("__tidewellControl.context()"));
  // The conversation is deleted past the page, as another window would do it, while one message is
  // on its way and another is half written.
  await program.call("DELETE", `/workspace/${workspaceId}/opencode/session/${conversationId}`);
  await shows(page, "This conversation is gone.");
  expect(await message(page)).toBe("Half a thought");
  // Only now does the prompt reach the engine, which no longer has the conversation. The message
  // has to return above the draft that was kept.
  await page.evaluate("letGo()");
  await shows(page, "This conversation is not there any more.");
  expect(await message(page)).toBe("On its way\n\nHalf a thought");

  const count = `__tidewellControl.query({ id: "workspaces" }).result.length`;
  const body = { folderPath: await temporaryFolder() };
  await program.call("POST", "/workspaces/local", { as: "host", body });
  // The program started with two workspaces, and the page has to notice the third by itself.
  await until("the new workspace is listed", async () => (await page.evaluate(count)) === 3);
  // Another window has switched to the other workspace. Now this window has to connect again.
  const other = program.ids.find((id) => id !== workspaceId);
  // Windows share this entry. A page that read it when it connects again would jump to the
  // workspace chosen in another window.
  await page.evaluate(`localStorage.setItem("velmora:workspace", "${other}")`);
  // Without its engine the page loses its connection and has to make a new one, and this is the
  // moment at which it could take the wrong workspace.
  for (const { pid } of await program.engines()) process.kill(pid, "SIGKILL");
  await shows(page, "Trying again.");
  await isReady(page);
  expect(Object(await page.evaluate("__tidewellControl.context()")).workspaceId).toBe(workspaceId);

  // This time the open workspace itself goes away, so the page does have to change to the other
  // one and say why.
  await program.call("DELETE", `/workspaces/${workspaceId}`, { as: "host" });
  await shows(page, "was taken from the list.");
  await isReady(page);
  expect(Object(await page.evaluate("__tidewellControl.context()")).workspaceId).not.toBe(workspaceId);
});

test("what was written in a conversation goes with it, whoever deletes it", async () => {
  const { program, page } = await openServedPage();
  await ask(page, "Tulips for the garden");
  await shows(page, "You wrote: Tulips");
  await page.type("Half a thought");
  const { workspaceId, conversationId } = Object(await page.evaluate("__tidewellControl.context()"));
  await click(page, "New conversation");
  await page.type("Another one");
  // Takes the whole storage as one text, so the test doesn't depend on the names under which
  // drafts are kept.
  const kept = async () => JSON.stringify(await page.evaluate("({ ...localStorage })"));
  // Both texts have to be stored at first, in either order. Otherwise the wait below would succeed
  // without anything having been forgotten.
  expect(await kept()).toMatch(/Tulips.*Half a thought|Half a thought.*Tulips/);
  await program.call("DELETE", `/workspace/${workspaceId}/opencode/session/${conversationId}`);
  await until("the page has forgotten it", async () => !/Tulips|Half a thought/.test(await kept()));
  // The page cleans up after the deleted conversation only. The draft of the open one stays.
  expect(await message(page)).toBe("Another one");
});

test("a conversation that begins leaves alone what an input method is putting together", async () => {
  const { page } = await openServedPage();
  // Sets the unfinished text of an input method. A second call replaces that text as long as the
  // page has not interrupted it.
  const compose = (text: string) =>
    page.command("Input.imeSetComposition", { text, selectionStart: 1, selectionEnd: 1 });
  await hold(page, "/prompt_async");
  await ask(page, "Tulips");
  await until(() => page.evaluate("globalThis.isHeld"));
  await compose("ㅇ");
  await page.evaluate("release()");
  await shows(page, "You wrote: Tulips");
  await compose("오");
  // The second sign takes the place of the first. Had the page written to the field when the
  // conversation began, the first could have been left standing beside it.
  expect(await message(page)).toBe("오");
});
