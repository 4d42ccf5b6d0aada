// The keys and the marked text stay where the person has put them.
import { mkdir } from "node:fs/promises";
import { join, resolve } from "node:path";
import { expect, test } from "vitest";
import { ASKS_FIRST } from "./support/agent.ts";
import { type BrowserPage, openPage } from "./support/browser.ts";
import { startDesktop } from "./support/desktop.ts";
import { ask, click, clickElement, fill, isReady, shows, startClock, stopClock } from "./support/page.ts";
import { startProgram } from "./support/program.ts";
import { temporaryFolder } from "./support/server.ts";
import { until } from "./support/until.ts";

/**
 * The web root is resolved against the working directory, so the page must have been built into
 * apps/page/dist and the tests must run from the folder above apps. The program is returned with
 * the page, so that a test can reach the engine behind the page's back or look at the calls it
 * got.
 */
async function openServedPage() {
  const program = await startProgram({
    env: { ...ASKS_FIRST, TIDEWELL_WEB_ROOT: resolve("apps/page/dist") },
  });
  const page = await openPage(program.url);
  await isReady(page);
  return { program, page };
}

const message = (page: BrowserPage) => page.evaluate(`document.querySelector(".composer textarea").value`);
/**
 * Reads the aria-label of the element that has the focus. It is null for an element without one,
 * so a button known only by its text can't be recognised this way.
 */
const focused = (page: BrowserPage) => page.evaluate("document.activeElement.ariaLabel");
/**
 * Waits instead of checking once, because the focus may come back a moment after the action. Where
 * a test must prove that no key is lost in between, it types at once and leaves this out.
 */
const writes = (page: BrowserPage) =>
  until("the message has the keys", async () => (await focused(page)) === "Message");

test("with the terminal open, whoever turns to another folder writes a message there, not a command", async () => {
  const folder = join(await temporaryFolder(), "garden");
  await mkdir(folder);
  const desktop = await startDesktop({
    answers: [{ kind: "open-dialog", answer: [folder] }],
    env: { SHELL: "/bin/sh" },
  });
  const page = await desktop.page();
  // Counts the terminals that are drawn. After the change of folder the count has to be exactly 1,
  // so the earlier folder's terminal may not remain beside the new one.
  const terminals = `document.querySelectorAll(".terminal-place .xterm-rows").length`;
  await isReady(page);
  await page.press("Ctrl+`");
  // The terminal must really hold the focus first. Otherwise the message would have the keys for
  // want of a rival, and the test would prove nothing.
  await until("the terminal has the keys", async () => (await focused(page)) === "Terminal input");
  await click(page, "Velmora Chat");
  await click(page, "Open a folder");
  await shows(page, "What shall we do in garden?");
  await isReady(page);
  // A terminal that starts could take the focus, so the message is written after it has appeared.
  await until("its terminal is there", async () => (await page.evaluate(terminals)) === 1);
  await ask(page, "Tulips");
  await shows(page, "You wrote: Tulips");
  const { items } = Object(await serverWorkspaces(page));
  expect(items[0].path).toBe(folder);
  await click(page, "garden");
  // The row without aria-current is a folder other than the open one, which leads back to where
  // the test began.
  await clickElement(
    page,
    "the first folder",
    `document.querySelector("#workspaces .menu-row:not(:has([aria-current])) button")`,
  );
  await shows(page, "Velmora Chat");
  // The screen can change before the server's list does, so the list is asked for again until its
  // first entry is the folder shown.
  await until("the server works in the folder on the screen", async () =>
    Object(await serverWorkspaces(page)).items[0].path.endsWith("Velmora Chat"),
  );
});

async function serverWorkspaces(page: BrowserPage) {
  // The request runs inside the page, where the desktop bridge hands out the address and the
  // token. Its result is left in a global and polled below. Clearing that global first matters
  // because this function is called repeatedly: without it, a later call could return the list of
  // an earlier one.
  await page.evaluate(`{
    globalThis.listed = undefined;
    __TIDEWELL_DESKTOP__.invokeDesktop("tidewellServerInfo").then(async ({ baseUrl, ownerToken }) => {
      const headers = { Authorization: "Bearer " + ownerToken };
      globalThis.listed = await (await fetch(baseUrl + "/workspaces", { headers })).json();
    });
  }`);
  return until(() => page.evaluate("globalThis.listed"));
}

test("after a new title, an answer or a click beside the text the next words are the message's", async () => {
  const { page } = await openServedPage();
  await ask(page, "/ask Tulips or roses?");
  await fill(page, "Tulips or roses?", "Both");
  await page.press("Enter");
  await writes(page);
  await click(page, "More for /ask Tulips or roses?");
  await click(page, "Rename");
  await until("the title has the keys", async () => (await focused(page)) === "Title");
  await page.type("Flowers");
  await page.press("Enter");
  await writes(page);
  // The Enter that ended the title must not carry the title, or a line break, over into the
  // message.
  expect(await message(page)).toBe("");
  await shows(page, "Flowers");
  await clickElement(page, "the free part of the message box", `document.querySelector(".composer-bar")`);
  await page.type("Roses");
  expect(await message(page)).toBe("Roses");
});

test("what is written right after an answer is the next message, however the answer was given", async () => {
  const { page } = await openServedPage();
  // Functions, not promises, so that each way of answering starts in its own round, after its
  // question has been asked.
  const ways = {
    "by mouse": () => click(page, "Answer"),
    "by Enter": () => page.press("Enter"),
    "by key": () => pressByKey(page, "Answer"),
  };
  for (const [way, answer] of Object.entries(ways)) {
    await ask(page, "/ask Tulips or roses?");
    await fill(page, "Tulips or roses?", "Both");
    await answer();
    // There is deliberately no wait between the answer and these keys. Waiting for the focus would
    // hide the gap in which the first letters could go astray.
    await page.type(`Written ${way}`);
    expect(await message(page)).toBe(`Written ${way}`);
    // Sending the text empties the message for the next round, whose check compares the whole
    // text.
    await page.press("Enter");
    await shows(page, `You wrote: Written ${way}`);
  }
});

test("words that were marked in an answer can be pasted at once", async () => {
  const { page } = await openServedPage();
  await ask(page, "/say Tulips");
  const answer = `document.querySelector(".answer .text")`;
  // CTRL and SHIFT are declared further down, which works because they are read when the test
  // runs, after the module has loaded. The const assertion keeps "v" and "Insert" as literal
  // types, as hold accepts no other strings than the names in KEYS.
  for (const [key, modifiers] of [
    ["v", CTRL],
    ["Insert", SHIFT],
  ] as const) {
    // Each round puts the click and the selection back into the answer, so the paste key is
    // pressed while the message isn't where the person last clicked.
    await clickElement(page, "the answer", answer);
    await page.evaluate(`getSelection().selectAllChildren(${answer})`);
    await page.press("Ctrl+C");
    await hold(page, key, 1, modifiers);
  }
  // Each of the two rounds adds one "Tulips". A paste that was lost would leave one, and one that
  // replaced the earlier text would too.
  await until("it is there twice", async () => (await message(page)) === "TulipsTulips");
});

test("an answer to the agent leaves the cursor in what is being written", async () => {
  const { page } = await openServedPage();
  await ask(page, "/write ../a.txt text");
  await shows(page, "The agent wants to work outside this folder");
  // Typed while the first question is open. The click on its button and the arrival of a second
  // question both fall between the two halves of the sentence.
  await page.type("And ");
  await click(page, "Allow once");
  await shows(page, "The agent wants to change a file");
  await page.type("then?");
  expect(await message(page)).toBe("And then?");
});

test("a clicked button takes no keys from what is being written", async () => {
  const { page } = await openServedPage();
  await ask(page, "/run echo Tulips");
  await click(page, "Allow once");
  await shows(page, "The tool answered: Tulips");
  const step = `document.querySelector(".transcript button[aria-expanded]")`;
  // With the file chooser intercepted, "Attach files" opens no dialog of the system, which the
  // test could not close.
  await page.command("Page.setInterceptFileChooserDialog", { enabled: true });
  await page.type("Roses");
  await clickElement(page, "the step", step);
  await click(page, "Attach files");
  // Enter tells where the keys are: on a focused button it would press that button again, and in
  // the message it sends "Roses".
  await page.press("Enter");
  await shows(page, "You wrote: Roses");

  await page.evaluate(`dispatchEvent(new KeyboardEvent("keydown", { key: "f", ctrlKey: true }))`);
  await until("the search has the keys", async () => /^Find/.test(String(await focused(page))));
  await page.type("Tulips");
  await click(page, "The one before");
  // A click within the search gives the keys back to the search field, not to the message,
  // although the message is where the other buttons leave them.
  expect(await focused(page)).toBe("Find in this conversation");
});

test("text that the person has marked stays marked while the answer goes on", async () => {
  const { page } = await openServedPage();
  // Each look at the engine finds a few more words.
  await page.evaluate(`{
    const { fetch } = globalThis;
    let words = 2;
    const goOn = (message) => {
      if (message.info?.role !== "assistant") return message;
      words += 3;
      const text = "The **first** _words_ in price_list, as 5 > 3, and " + "more words. ".repeat(words);
      return { ...message, parts: [{ id: "p", type: "text", text }] };
    };
    globalThis.fetch = async (url, options) => {
      const answer = await fetch(url, options);
      if (!/\\/message[?/]/.test(url)) return answer;
      const found = await answer.json();
      return Response.json(Array.isArray(found) ? found.map(goOn) : goOn(found));
    };
  }`);
  // From here on the wrapped fetch replaces the assistant's text in each answer about messages.
  // Each replacement adds three times "more words. ", which is 3 × 12 = 36 characters, so the text
  // grows although the agent itself says nothing new.
  await ask(page, "/slow 600000");
  const length = `document.querySelector(".answer .text")?.textContent.length ?? 0`;
  await until("the answer has begun", async () => Number(await page.evaluate(length)) > 0);
  await page.evaluate(`getSelection().selectAllChildren(document.querySelector(".answer strong"))`);
  const before = Number(await page.evaluate(length));
  // One more look adds 36 characters, so a growth of more than 60 takes at least two. The marked
  // text has then outlived more than one redraw.
  await until("it has gone on", async () => Number(await page.evaluate(length)) > before + 60);
  // The selection hangs on the nodes of the bold word. If the page built them anew for each longer
  // text, the selection would be lost or changed.
  expect(await page.evaluate("getSelection().toString()")).toBe("first");
  const said = `[...document.querySelectorAll("[role=log] p")].map((line) => line.textContent).join("")`;
  // The paragraphs of the log are joined without a separator, so a piece that was left out or said
  // twice would break the pattern. The Markdown signs have to be gone, while the underscore in
  // price_list and the sign in 5 > 3 belong to the text and stay.
  expect(await page.evaluate(said)).toMatch(
    /^The agent: The first words in price_list, as 5 > 3, and more words\. (more words\. )+$/,
  );
});

test("a question that has just come or moved doesn't take the click that was meant for another", async () => {
  const { page, program } = await openServedPage();
  // Sends the bare mouse events to a point, whatever is there. A press by a button's name would
  // follow the button, and here the point must stay while the questions change under it.
  const press = async (x: number, y: number) => {
    for (const type of ["mousePressed", "mouseReleased"]) {
      await page.command("Input.dispatchMouseEvent", { type, x, y, button: "left", clickCount: 1 });
    }
  };
  // Counts what has reached the engine, so a click that merely changes something on the screen
  // isn't taken for an answer.
  const answers = async () => (await program.engineCalls()).filter(({ path }) => path.endsWith("/reply"));
  // Gives a point 5 pixels inside the top left corner of the first button in the cards. The list
  // is built whole and indexed at the end, so that the index can be exchanged further down.
  const place = `[...document.querySelectorAll(".card button")].map((one) => one.getBoundingClientRect()).map(({ x, y }) => [x + 5, y + 5])[0]`;
  await ask(page, "/write ../a.txt text");
  await shows(page, "The agent wants to work outside this folder");
  await until("it takes an answer", () => page.evaluate(`!document.querySelector(".card[data-unread]")`));
  // The page's clock stands still from here, so that however long the test takes, the new question
  // doesn't come of age in the meantime.
  await stopClock(page);
  await click(page, "Allow once");
  await shows(page, "The agent wants to change a file");
  const [x = 0, y = 0] = Object(await page.evaluate(place));
  // The hand has moved a little.
  await page.point(x + 9, y);
  await press(x, y);
  // That nothing happens can't be waited for, so a wrong answer gets 300 milliseconds to arrive.
  // This timer is the test's own, not the page's.
  await new Promise((done) => setTimeout(done, 300));
  expect(await answers()).toHaveLength(1);
  await startClock(page);
  // Clicks count again after a while, even if the pointer hasn't moved.
  await until("the answer is taken", async () => {
    // The press is repeated on each try, as one that comes too early is ignored and would not be
    // made up for later.
    await press(x, y);
    return (await answers()).length === 2;
  });

  // Of two questions, the upper one moves down when the lower one is answered.
  await ask(page, "/slow 600000");
  // The engine withdraws questions of a turn that hasn't begun.
  await until("the agent works on it", async () => {
    const calls = await program.engineCalls();
    const place = calls.findLastIndex(({ body }) => JSON.stringify(body ?? "").includes("/slow 600000"));
    // Looks for a call about messages from the last mention of the prompt onwards. The check for
    // place >= 0 is needed because findLastIndex gives -1 when there is none, and slice(-1) would
    // then search the last call.
    return place >= 0 && calls.slice(place).some(({ path }) => path.includes("/message"));
  });
  const { conversationId: sessionID } = Object(await page.evaluate("__tidewellControl.context()"));
  const request = { sessionID, permission: "bash", patterns: ["ls"], always: [] };
  // Two equal questions are put to the engine directly, so that both cards have the same buttons
  // in the same places.
  for (let count = 0; count < 2; count++)
    await program.call("POST", `/workspace/${program.ids[0]}/opencode/__dev/permission`, { body: request });
  const isReadable = `document.querySelectorAll(".card:not([data-unread])").length === 2`;
  await until("both take an answer", () => page.evaluate(isReadable));
  await stopClock(page);
  // Exchanges the index for the third button from the end. With three buttons on each of two
  // cards, that is number 3 of 0 to 5, the first button of the lower card.
  const [left = 0, top = 0] = Object(await page.evaluate(place.replace("[0]", ".at(-3)")));
  await press(left, top);
  await until("one is left", () => page.evaluate(`document.querySelectorAll(".card").length === 1`));
  // The same point again: the upper question has moved down to it and must ignore this press. Two
  // answers from before and one for the lower question make the 3 expected below.
  await press(left, top);
  await new Promise((done) => setTimeout(done, 300));
  expect(await answers()).toHaveLength(3);
});

const KEYS = { Enter: 13, ArrowDown: 40, ArrowRight: 39, End: 35, Tab: 9, Insert: 45, v: 86 };
/**
 * Modifier keys are bits in the DevTools protocol, so Ctrl and Shift together would be 2 + 8 = 10.
 */
const CTRL = 2;
const SHIFT = 8;

/**
 * Imitates a key that is held down: several keyDown events, of which the first is no repeat, and a
 * single keyUp. With times = 5 the page gets one real press and four repeats.
 */
async function hold(page: BrowserPage, key: keyof typeof KEYS, times = 1, modifiers = 0) {
  // Enter needs its character for the browser to press a focused button. The other keys send none,
  // so "v" types no letter by itself.
  const text = key === "Enter" ? "\r" : undefined;
  const event = { key, code: key, windowsVirtualKeyCode: KEYS[key], text, modifiers };
  for (let time = 0; time < times; time++)
    await page.command("Input.dispatchKeyEvent", { type: "keyDown", autoRepeat: time > 0, ...event });
  await page.command("Input.dispatchKeyEvent", { type: "keyUp", ...event });
}

/**
 * Tries again until the named button really has the focus, since it may not be drawn yet. The
 * block's value is its last expression, which checks the active element after the attempt. The
 * name goes into the script as it is, so it must not contain a double quote.
 */
const focusOn = (page: BrowserPage, name: string) =>
  until(`"${name}" has the keys`, () =>
    page.evaluate(`{
      const isCalled = (one) => [one.ariaLabel, one.innerText].includes("${name}");
      [...document.querySelectorAll("button")].find(isCalled)?.focus();
      isCalled(document.activeElement);
    }`),
  );

test("a conversation keeps its place, its half-written title and its life under the keys", async () => {
  const { program, page } = await openServedPage();
  await ask(page, "Tulips");
  await shows(page, "You wrote: Tulips");
  await focusOn(page, "More for Tulips");
  // The first press opens the menu and moves the keys into it. The four repeats must not press
  // "Rename", the entry they land on.
  await hold(page, "Enter", 5);
  await until("the menu has the keys", () => page.evaluate(`document.activeElement.innerText === "Rename"`));
  await focusOn(page, "Delete …");
  // Here the repeats would fall on the confirmation. That "Delete for good" is still shown means
  // that they have not confirmed it.
  await hold(page, "Enter", 5);
  await shows(page, "Delete for good");

  await click(page, "Rename");
  await until("the title has the keys", async () => (await focused(page)) === "Title");
  await page.type("Flo");
  const engine = `/workspace/${program.ids[0]}/opencode/session`;
  const [{ id }] = (await program.call("GET", engine)).body;
  const parts = [{ type: "text", text: "/ask Which colour?" }];
  // The prompt goes to the engine past the page, so the conversation begins to need the person
  // while "Flo" is still in the title field. The rest of the title is typed after the card has
  // come.
  await program.call("POST", `${engine}/${id}/prompt_async`, { body: { parts } });
  await until("it needs the person", () => page.evaluate(`document.querySelector(".card") !== null`));
  await page.type("wers");
  await page.press("Enter");
  const needing = `document.querySelector(".needing")?.innerText.includes("Flowers")`;
  await until("it stands on top, by its new name", () => page.evaluate(needing));
});

test("a question is heard once, as one text, and in a low window its buttons come after what they allow", async () => {
  const { page } = await openServedPage();
  // Collects the text of the nodes added inside live regions, which is what a screen reader would
  // announce. It has to be in place before the question comes. The target can be something other
  // than an element, hence the step to its parent, and a region set to "off" is left out.
  await page.evaluate(`{
    globalThis.heard = [];
    const note = ({ target, addedNodes }) => {
      const live = (target.nodeType === 1 ? target : target.parentElement)?.closest("[aria-live], [role=status]");
      if (live && live.ariaLive !== "off") heard.push(...[...addedNodes].map(({ textContent }) => textContent));
    };
    new MutationObserver((changes) => changes.forEach(note)).observe(document, { subtree: true, childList: true });
  }`);
  // Twelve times 15 characters and 14 more make 194, so the text has to wrap. The dangerous part
  // stands at the very end, where a shortened text would hide it.
  const command = `${"echo Tulips && ".repeat(12)}rm -rf ./roses`;
  await ask(page, `/run ${command}`);
  const asked = "globalThis.heard.filter((text) => /rm -rf|Allow/.test(text))";
  await until("it is heard", async () => Object(await page.evaluate(asked)).length > 0);
  for (const [width, height] of [
    [640, 400],
    [400, 300],
    [267, 200],
  ]) {
    const size = { width, height, deviceScaleFactor: 1, mobile: false };
    await page.command("Emulation.setDeviceMetricsOverride", size);
    await until("the window has its size", () => page.evaluate(`innerHeight === ${height}`));
    // The command must fit its box without scrolling, the buttons must begin no higher than the
    // note ends, and the card must be at least 4 × 24 = 96 pixels high inside.
    const layout = await page.evaluate(`(() => {
      const card = document.querySelector(".requests .card");
      const [text, note, buttons] = ["pre", ".small", ".buttons"].map((one) => card.querySelector(one));
      const [above, below] = [note, buttons].map((one) => one.getBoundingClientRect());
      return {
        isWhole: text.scrollHeight <= text.clientHeight,
        isCovered: below.top < above.bottom,
        lines: Math.floor(card.clientHeight / 24) >= 4,
      };
    })()`);
    expect(layout).toEqual({ isWhole: true, isCovered: false, lines: true });
  }
  await page.evaluate(`document.querySelector(".composer textarea").focus()`);
  // Going back from the message leads to the last button of the card. Its lower edge must lie
  // within the card, so the focus has to have scrolled it into sight.
  await hold(page, "Tab", 1, SHIFT);
  const reached = `(() => {
    const { bottom } = document.activeElement.getBoundingClientRect();
    return [document.activeElement.innerText, bottom <= document.querySelector(".card").getBoundingClientRect().bottom];
  })()`;
  expect(await page.evaluate(reached)).toEqual(["Reject", true]);
  // The list has exactly one entry, so neither a second announcement nor one split into pieces
  // would pass.
  expect(await page.evaluate(asked)).toEqual([
    `The agent wants to run a command. ${command}. "Always allow" holds for echo *, rm *, in this workspace. Other conversations may ask again.`,
  ]);
});

/** Presses a button by its key, and has the page note whether the button is still there when the keys go elsewhere. */
async function pressByKey(page: BrowserPage, name: string) {
  // Unlike focusOn, this passes over buttons in a card that is still unread, where a press
  // wouldn't count. The button is kept in a global, because the listener below must ask about this
  // very element even after it has left the page.
  await until(`"${name}" can be pressed`, () =>
    page.evaluate(`{
      const isCalled = (one) => [one.ariaLabel, one.innerText.trim()].includes("${name}") && !one.closest("[data-unread]");
      globalThis.pressed = [...document.querySelectorAll("button")].find(isCalled);
      globalThis.pressed?.focus();
      document.activeElement === globalThis.pressed;
    }`),
  );
  // Set up after the button got the focus, so the next focusin is the one that leaves it. The
  // listener runs at that moment, and checkVisibility is false for an element that has already
  // been removed.
  await page.evaluate(`{
    const note = () => { globalThis.wasThere = globalThis.pressed.checkVisibility(); };
    addEventListener("focusin", note, { once: true });
  }`);
  await page.press("Enter");
}

test("the keys are back at the message before the pressed button goes away, or screen readers would miss it", async () => {
  const { page } = await openServedPage();
  const isBackAfter = async (name: string) => {
    await pressByKey(page, name);
    await writes(page);
    // Read after the keys have arrived at the message, when the listener has run. The name is
    // compared along with the result so that a failure tells which button it was.
    expect([name, await page.evaluate("globalThis.wasThere")]).toEqual([name, true]);
  };
  await ask(page, "/run echo Tulips");
  await isBackAfter("Allow once");
  await shows(page, "The tool answered: Tulips");
  await pressByKey(page, "Model: Echo");
  // The doubled backslash reaches the page as \n within its string, which matches the line break
  // in the button's text.
  await isBackAfter("Echo\\nDevelopment engine");
  await page.evaluate(`{
    const clipboardData = new DataTransfer();
    clipboardData.items.add(new File(["Tulips"], "list.txt", { type: "text/plain" }));
    document.activeElement.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true }));
  }`);
  await page.type("Roses");
  await shows(page, "list.txt");
  // The file is to go a moment later. No time passes until the message is sent, which must not take it along.
  await page.evaluate("{ globalThis.wait = setTimeout; setTimeout = () => 0; }");
  await isBackAfter("Remove list.txt");
  await page.evaluate("{ setTimeout = wait; }");
  await page.press("Enter");
  await shows(page, "You wrote: Roses");
  expect(await page.evaluate(`document.querySelector("main").innerText.includes("list.txt")`)).toBe(false);
  await pressByKey(page, "Settings");
  await isBackAfter("Back");
});

test("the conversations are one stop for Tab, and the arrow keys lead through them", async () => {
  const { program, page } = await openServedPage();
  const engine = `/workspace/${program.ids[0]}/opencode/session`;
  const titles = Array.from({ length: 40 }, (_, index) => `Flower ${index}`);
  // One after the other, so that the engine creates them in this order.
  for (const title of titles) await program.call("POST", engine, { body: { title } });
  await until("all are listed", async () =>
    page.evaluate(`document.querySelectorAll(".conversations [title^=Flower]").length === ${titles.length}`),
  );
  const at = () =>
    page.evaluate("document.activeElement.ariaLabel ?? document.activeElement.innerText.trim()");
  // The order is taken from the page, so the checks below hold however the list is sorted.
  const listed = (await page.evaluate(
    `[...document.querySelectorAll(".conversations [title]")].map((row) => row.title)`,
  )) as string[];
  await focusOn(page, "New conversation");
  await hold(page, "Tab");
  expect(await at()).toBe(listed[0]);
  await hold(page, "ArrowDown", 3);
  expect(await at()).toBe(listed[3]);
  await hold(page, "ArrowRight");
  expect(await at()).toBe(`More for ${listed[3]}`);
  // Tab goes from the row's menu straight to "Settings", past the rows that follow.
  await hold(page, "Tab");
  expect(await at()).toBe("Settings");
  await hold(page, "Tab", 1, SHIFT);
  // End also takes the list to its last row, so it is scrolled down when the new conversation
  // begins below.
  await hold(page, "End");
  expect(await at()).toBe(listed.at(-1));

  // A first message right after the keys were at the list: the new conversation has no place of its own yet.
  await focusOn(page, "New conversation");
  await page.press("Enter");
  await writes(page);
  await ask(page, "Tulips");
  await shows(page, "You wrote: Tulips");
  const place = `(() => {
    const row = document.querySelector(".conversations [aria-current]")?.parentElement;
    return row && [row.parentElement.firstElementChild === row, row.parentElement.scrollTop];
  })()`;
  // The pair becomes "true,0" when the current row is the first and the list is scrolled to its
  // start. While no row is current there is no pair, and the wait goes on.
  await until("it stands on top, in sight", async () => String(await page.evaluate(place)) === "true,0");
});

test("the conversations stand still under the moving hand, although one of them needs the person", async () => {
  const { program, page } = await openServedPage();
  const engine = `/workspace/${program.ids[0]}/opencode/session`;
  const ids = [];
  for (const title of ["Tulips", "Roses"])
    ids.push((await program.call("POST", engine, { body: { title } })).body.id);
  await shows(page, "Roses");
  const topOfRoses = `document.querySelector("[title=Roses]").getBoundingClientRect().top`;
  const top = Number(await page.evaluate(topOfRoses));
  await page.point(100, top + 10);
  const parts = [{ type: "text", text: "/ask Which colour?" }];
  // The question goes to Tulips while the pointer rests on Roses. If the list were sorted anew at
  // once, Roses could slip away under the pointer.
  await program.call("POST", `${engine}/${ids[0]}/prompt_async`, { body: { parts } });
  let x = 100;
  // Read both in one step: soon after the last movement, the list moves again.
  const place = await until("one of them needs the person", async () => {
    // The remainder by 9 keeps the pointer between 100 and 108 and gives a different place each
    // time, the first being 100 + 101 % 9 = 102. So each try is a real movement.
    await page.point(100 + (++x % 9), top + 10);
    return page.evaluate(`document.querySelector(".waiting-badge") && ${topOfRoses}`);
  });
  expect(place).toBe(top);
  // The pointer is no longer moved, so the list may now take its new order.
  await until("it goes to the top", () => page.evaluate(`document.querySelector(".needing") !== null`));
});

test("Escape on a button of the search ends the search, not the agent's work", async () => {
  const { page } = await openServedPage();
  await ask(page, "/slow 600000");
  await until("the agent works", () => page.evaluate("__tidewellControl.snapshot().isWorking"));
  await page.evaluate(`dispatchEvent(new KeyboardEvent("keydown", { key: "f", ctrlKey: true }))`);
  await focusOn(page, "The next one");
  await page.press("Escape");
  await writes(page);
  expect(await page.evaluate(`document.querySelector(".find-bar")`)).toBeNull();
  expect(await page.evaluate("__tidewellControl.snapshot().isWorking")).toBe(true);
  // With the search gone, the same key means the agent, which shows that the first Escape was used
  // up by the search.
  await page.press("Escape");
  await shows(page, "Stopped");
});

test("what is switched off for a moment or covered for a while gives the keys back", async () => {
  const desktop = await startDesktop();
  const page = await desktop.page();
  await isReady(page);
  await page.press("Ctrl+,");
  await click(page, "Permissions");
  await until("the page has the keys", () =>
    page.evaluate(`document.activeElement.matches("h1") && document.querySelector(".choices input:checked")`),
  );
  const chosen = `document.querySelector(".choices input:checked")?.closest("label").innerText`;
  await page.evaluate(`document.querySelector(".choices input:checked").focus()`);
  // Each step down chooses the next permission. The chosen field must be both enabled and focused
  // again before the next key, or that key would go nowhere.
  for (const name of ["Ask before everything", "Don't ask"]) {
    await hold(page, "ArrowDown");
    await until(`"${name}" is chosen and has the keys`, async () =>
      page.evaluate(`${chosen}?.startsWith("${name}") && document.activeElement.matches(":checked:enabled")`),
    );
  }
  // A list opens something above its end, where the pressed button is.
  await page.evaluate(`{
    const list = document.createElement("div");
    const [room, button] = [document.createElement("p"), document.createElement("button")];
    Object.assign(list.style, { height: "50px", overflow: "auto" });
    room.style.height = "900px";
    list.append(room, button);
    document.querySelector(".choices").after(list);
    button.focus();
    button.disabled = true;
    globalThis.showTop = () => {
      list.scrollTop = 0;
      button.disabled = false;
    };
    globalThis.whereIsList = () => document.activeElement === button && list.scrollTop;
  }`);
  // The browser takes the focus from a disabled button with some delay. Enabling it sooner would
  // leave nothing to give back.
  await until("the button has lost the keys", () =>
    page.evaluate("document.activeElement === document.body"),
  );
  await page.evaluate("showTop()");
  // The answer is false without the focus and otherwise the scroll position. That position should
  // be 0, so it is compared with false and not merely tested for being truthy.
  await until("it has them again", async () => (await page.evaluate("whereIsList()")) !== false);
  // The button lies below 900 pixels of room in a list 50 pixels high. Giving it the focus in the
  // ordinary way would scroll down to it, away from what the person is looking at.
  expect(await page.evaluate("whereIsList()")).toBe(0);
  await page.press("Escape");
  await writes(page);
  const narrow = { width: 700, height: 700, deviceScaleFactor: 1, mobile: false };
  await page.command("Emulation.setDeviceMetricsOverride", narrow);
  await until("the sidebar is away", () =>
    page.evaluate(`!document.querySelector("#sidebar").checkVisibility()`),
  );
  await click(page, "Show or hide the sidebar");
  await until("the sidebar has the keys", () =>
    page.evaluate(`document.querySelector("#sidebar").contains(document.activeElement)`),
  );
  await page.press("Escape");
  await writes(page);
});

test("a look at another program ends neither a title nor an address, and a dropped file is for what it fell on", async () => {
  const desktop = await startDesktop({ files: { "list.txt": "Tulips" } });
  const page = await desktop.page();
  await isReady(page);
  /** The field stays the active one, as when another program's window comes in front. */
  const lookAway = () =>
    page.evaluate(`{
      const field = document.activeElement;
      for (const type of ["blur", "focusout", "focus", "focusin"])
        field.dispatchEvent(new FocusEvent(type, { bubbles: type.length > 5 }));
    }`);
  await ask(page, "Tulips");
  await shows(page, "You wrote: Tulips");
  await click(page, "More for Tulips");
  await click(page, "Rename");
  await until("the title has the keys", async () => (await focused(page)) === "Title");
  await page.type("Budget for");
  // The events are made by hand, and the active element stays the same throughout. As in the
  // browser, blur and focus (4 and 5 letters) don't bubble, while focusin and focusout do.
  await lookAway();
  await page.type(" the garden");
  await page.press("Enter");
  await shows(page, "Budget for the garden");
  expect(await message(page)).toBe("");

  await click(page, "Browser");
  await until("the address has the keys", async () => (await focused(page)) === "Address");
  await page.type("localhost");
  await lookAway();
  await page.type(":1/a");
  expect(await page.evaluate("document.activeElement.value")).toBe("localhost:1/a");

  const attached = () => page.evaluate(`document.querySelectorAll(".attachments li").length`);
  const drop = async (selector: string) => {
    const place = `document.querySelector("${selector}")?.getBoundingClientRect()`;
    // An element that is missing or has no width yet fails the comparison, so the point is
    // measured once there is something to drop on.
    await until(`${selector} is there`, () => page.evaluate(`${place}?.width > 0`));
    const [x, y] = Object(await page.evaluate(`(({ x, y }) => [x + 20, y + 20])(${place})`));
    // The mask 1 allows copying. The file is named by its path in the desktop's home, where
    // startDesktop was asked to put it.
    const data = { items: [], files: [join(desktop.home, "list.txt")], dragOperationsMask: 1 };
    for (const type of ["dragEnter", "dragOver", "drop"])
      await page.command("Input.dispatchDragEvent", { type, x, y, data });
  };
  await page.press("Enter");
  await drop("tidewell-tab");
  // The website would take the key.
  await page.evaluate(`document.querySelector(".composer textarea").focus()`);
  await page.press("Ctrl+`");
  await drop(".terminal-place");
  await page.press("Ctrl+,");
  await drop(".settings main");
  await page.press("Escape");
  await drop(".transcript");
  await until("the last one is attached", async () => Number(await attached()) > 0);
  // Four drops were made, and the one on the conversation is for the message. Any file attached by
  // the three before it would raise the count above 1.
  expect(await attached()).toBe(1);
});
