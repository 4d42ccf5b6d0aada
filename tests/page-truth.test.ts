// Tests that the page shows the engine's state of a conversation, even if messages between them get lost.
import { writeFile } from "node:fs/promises";
import { join, resolve } from "node:path";
import { expect, test } from "vitest";
import { ASKS_FIRST } from "./support/agent.ts";
import { type BrowserPage, openPage } from "./support/browser.ts";
import { ask, click, isReady, shows } from "./support/page.ts";
import { startProgram } from "./support/program.ts";
import { temporaryFolder } from "./support/server.ts";
import { until } from "./support/until.ts";

/**
 * Like its namesake in the settings tests, but here the web root comes last and can't be replaced.
 * `control` reaches the engine's development doors through the program, to hold, fail or release
 * chosen requests.
 */
async function openServedPage(env = {}, args?: string[]) {
  const program = await startProgram({ args, env: { ...env, TIDEWELL_WEB_ROOT: resolve("apps/page/dist") } });
  const page = await openPage(program.url);
  await isReady(page);
  const engine = `/workspace/${program.ids[0]}/opencode`;
  const control = (verb: string, body: object) => program.call("POST", `${engine}/__dev/${verb}`, { body });
  return { program, page, engine, control };
}

const works = (page: BrowserPage) =>
  until("the agent works", () => page.evaluate("__tidewellControl.snapshot().isWorking"));
/**
 * Counts the steps that the page shows as still running, whichever turn they belong to.
 */
const openSteps = (page: BrowserPage) =>
  page.evaluate(`document.querySelectorAll(".step .working-dot").length`);

test("a task whose engine was killed is interrupted, and stays so when the next one begins", async () => {
  const { program, page } = await openServedPage();
  await ask(page, "/task 600000");
  await until("a step is at work", async () => (await openSteps(page)) === 1);
  // SIGKILL can't be caught, so the engine has no chance to report the end of its task. The page
  // has to find out without such a message.
  for (const { pid } of await program.engines()) process.kill(pid, "SIGKILL");
  await shows(page, "Interrupted");
  expect(await openSteps(page)).toBe(0);
  await click(page, "Try again");
  await shows(page, "You wrote: Continue");
  // A new turn is at work from here on. The old step must not come to life again with it, so the
  // count of running steps stays at zero.
  await ask(page, "/slow 600000");
  await works(page);
  await shows(page, "Interrupted");
  expect(await openSteps(page)).toBe(0);
});

test("what to do about a failure is said until the conversation goes on", async () => {
  const { page } = await openServedPage();
  await ask(page, "/fail ProviderAuthError No such key");
  await shows(page, "refuses its key. Renew it");
  await ask(page, "Good morning");
  await shows(page, "You wrote: Good morning");
  // The reason stays in the old answer, but the advice to renew the key has gone. The exact
  // comparison would fail if it were still there.
  const first = await page.evaluate("document.querySelector('.answer').innerText");
  expect(first).toBe("The provider of this model refuses its key.");
});

test("an engine that lets the page wait is starting, and one that refuses is in trouble", async () => {
  const folders = [await temporaryFolder(), await temporaryFolder()];
  const { program, page } = await openServedPage(
    {},
    folders.flatMap((folder) => ["--workspace", folder]),
  );
  // Records every text of the notices, as the first may be gone before a wait could see it. Only
  // addresses that end in `/event` are caught: the first such request waits 4500 ms, later ones
  // don't, and all are answered with 502. The workspace is selected last, when observer and
  // `fetch` are in place.
  await page.evaluate(`{
    globalThis.told = [];
    const notices = document.querySelector(".notices");
    const look = () => told.push(notices.innerText);
    new MutationObserver(look).observe(notices, { subtree: true, childList: true, characterData: true });
    const { fetch } = globalThis;
    let pause = 4500;
    globalThis.fetch = async (url, options) => {
      if (!/\\/event$/.test(url)) return fetch(url, options);
      await new Promise((resolve) => setTimeout(resolve, pause));
      pause = 0;
      return Response.json({ code: "opencode_unreachable" }, { status: 502 });
    };
    void __tidewellControl.execute("workspace.select", { id: "${program.ids[1]}" });
  }`);
  await shows(page, "Trying again.");
  // The flag `s` lets the dots run across line ends. The pattern also fixes the order: starting
  // first, then not answering.
  expect(await page.evaluate("told.join()")).toMatch(/The engine is starting.*The engine doesn't answer/s);
});

test("each conversation that waits for an answer is announced, in a narrow window, too", async () => {
  const { page } = await openServedPage();
  // Counts the announcements that are in the live regions. They all have the same words, so only
  // their number shows that the second conversation was announced as well.
  const told = `[...document.querySelectorAll("[aria-live] p")].map((one) => one.textContent)
    .filter((text) => text === "Another conversation needs you").length`;
  const marks = `document.querySelectorAll(".conversations .waiting-badge").length`;
  for (const count of [1, 2]) {
    await ask(page, "/ask Which one?");
    await until("the list tells", async () => (await page.evaluate(marks)) === count);
    // Leaving the conversation makes it "another" one, and only then is it announced.
    await click(page, "New conversation");
    await until("it is told", async () => (await page.evaluate(told)) === count);
  }
  const size = { width: 600, height: 600, deviceScaleFactor: 0, mobile: false };
  await page.command("Emulation.setDeviceMetricsOverride", size);
  await until("the button calls", () =>
    page.evaluate(`document.querySelector("main header").innerText.includes("Needs you")`),
  );
  await click(page, "Another conversation needs you. Show the sidebar");
  await until("the list is there", () =>
    page.evaluate(`document.querySelector(".conversations.needing").checkVisibility()`),
  );
});

test("an answer appears although the reads at its end have failed", async () => {
  const { page, control } = await openServedPage();
  await ask(page, "/slow 1000");
  await works(page);
  // Set while the agent still works, so the failures hit the reads that fetch the finished answer.
  // The answer has to appear although five of them fail.
  await control("fail", { path: "/session/*/message", times: 5 });
  await shows(page, "Stayed busy: 1000");
});

test("an answer is read to its end, however many messages wait behind it", async () => {
  const { page } = await openServedPage();
  await ask(page, "/slow 3000");
  await works(page);
  // All twelve are sent while the first turn is still busy, so they queue up behind it.
  for (let count = 1; count <= 12; count++) await ask(page, `Number ${count}`);
  await until("the last one is answered", () =>
    page.evaluate(`[...document.querySelectorAll(".answer")].at(-1)?.textContent.includes("Number 12")`),
  );
  // The first answer must hold its end as well, not just what had arrived when the next message
  // took over. The log is checked for the same text.
  expect(await page.evaluate(`document.querySelector(".answer").textContent`)).toMatch(/busy: 3000/);
  expect(await page.evaluate(`document.querySelector("[role=log]").textContent`)).toMatch(/busy: 3000/);
});

test("a message that is accepted late is sent, once", async () => {
  const { program, page, control } = await openServedPage();
  // Makes the page's time limits run twenty times as fast. The 4000 ms of the hold then outlast
  // any limit of less than 80 seconds, since 80000 / 20 = 4000.
  await page.evaluate(`{
    const { timeout } = AbortSignal;
    AbortSignal.timeout = (ms) => timeout(ms / 20);
  }`);
  await control("hold", { path: "/session/*/prompt_async", ms: 4000 });
  await ask(page, "Good morning");
  await shows(page, "You wrote: Good morning");
  expect(await page.evaluate(`document.querySelector(".composer textarea").value`)).toBe("");
  const calls = await program.engineCalls();
  // Running into the limit must not send the message again, as the engine has it already and would
  // answer twice.
  expect(calls.filter(({ path }) => path.endsWith("/prompt_async"))).toHaveLength(1);
});

test.each([
  ["that begins the conversation", []],
  ["behind another one", ["/slow 600000"]],
])("a stop reaches a message on its way, %s", async (_, before) => {
  const { page, control } = await openServedPage();
  for (const text of before) {
    await ask(page, text);
    await works(page);
  }
  // Held without a time, so the message stays on its way until the release below, however long the
  // steps between take.
  await control("hold", { path: "/session/*/prompt_async" });
  // The number differs from the one of the message before, so the wait below can't mistake the
  // earlier prompt for this one.
  await ask(page, "/slow 599999");
  await until("it is on its way", () =>
    page.evaluate(`[...document.querySelectorAll(".prompt")].at(-1)?.innerText === "/slow 599999"`),
  );
  await click(page, "Stop");
  // Released only after "Stop", so the engine accepts a message that has been stopped already.
  await control("release", {});
  const stopped = `[...document.querySelectorAll(".answer")].filter((one) => one.innerText === "Stopped").length`;
  // One "Stopped" for each message: one in the first case, two when another turn was running
  // before it.
  await until("all are stopped", async () => (await page.evaluate(stopped)) === before.length + 1);
  await until("nobody works", () => page.evaluate("!__tidewellControl.snapshot().isWorking"));
});

test("an answer to the agent that didn't arrive can be given again", async () => {
  const { page, control } = await openServedPage(ASKS_FIRST);
  await ask(page, "/write note.txt text");
  await shows(page, "The agent wants to change a file");
  await control("fail", { method: "POST", path: "/permission/*/reply", status: 500 });
  await click(page, "Allow once");
  // The second click has to wait for the notice. Otherwise it could come before the first answer
  // has failed.
  await until("the failure is told", () => page.evaluate(`document.querySelector(".notice-error") !== null`));
  await click(page, "Allow once");
  await shows(page, "The tool answered:");
});

test("the agent goes on when its question is skipped, or when the person writes a message instead", async () => {
  const { page } = await openServedPage();
  await ask(page, "/ask Which one?");
  await click(page, "Skip");
  // A skipped question isn't left open: the agent gets "Unanswered" as its answer and can go on.
  await shows(page, '"Which one?"="Unanswered"');
  await ask(page, "/ask And now?");
  // The card has to be there before the message is written, or there would be no open question to
  // pass over.
  await shows(page, "Skip");
  await ask(page, "The blue one");
  await shows(page, "You wrote: The blue one");
  await until("the question is gone", () =>
    page.evaluate(`document.querySelector(".requests .card") === null`),
  );
});

test("a card shows the first line that would change, and all that there is room for", async () => {
  const { page, program } = await openServedPage(ASKS_FIRST);
  const lines = Array.from({ length: 90 }, (_, index) => `Line ${index}`);
  await writeFile(join(program.home, "work/list.txt"), lines.join("\n"));
  const sizeTo = (width: number, height: number) =>
    page.command("Emulation.setDeviceMetricsOverride", {
      width,
      height,
      deviceScaleFactor: 1,
      mobile: false,
    });
  /** Returns the first visible line among those that would change, and the number of visible ones. */
  const inSight = () =>
    page.evaluate(`(() => {
      const box = document.querySelector(".diff").getBoundingClientRect();
      const card = document.querySelector(".requests .buttons").getBoundingClientRect();
      const [first] = document.querySelectorAll(".diff :is(.added, .removed)");
      const { top } = first.getBoundingClientRect();
      const lineHeight = parseFloat(getComputedStyle(first).lineHeight);
      return { isFirst: Math.abs(top - box.top) < lineHeight, lines: Math.floor((Math.min(box.bottom, card.top) - top) / lineHeight) };
    })()`);
  const changed = lines.map((line, index) => (index < 20 || index > 60 ? line : `Row ${index}`));
  // The agent replaces only what it has read.
  await ask(page, "/read list.txt");
  await shows(page, "Line 89");
  await isReady(page);
  await ask(page, `/write list.txt ${changed.join("\n")}`);
  await shows(page, "The agent wants to change a file");
  await sizeTo(1180, 820);
  await until("the card has grown", async () => Object(await inSight()).lines >= 15);
  // Half as wide and half as high. With less room, the first changed line has to stay in sight
  // rather than the number of lines.
  await sizeTo(590, 410);
  await until("the first one is in sight", async () => Object(await inSight()).isFirst);
});

test("numbers, marks and tables can be read, whatever their size", async () => {
  const { page } = await openServedPage();
  const cell = "Small repairs are for the tenant to pay";
  const row = `| ${Array.from({ length: 9 }, () => cell).join(" | ")} |`;
  // Nine columns: the header, the line of dashes that makes it a table, and one row of content.
  const table = `${row}\n|${"---|".repeat(9)}\n${row}`;
  // The list begins at 1301, so its numbers are four digits wide and need more room than usual.
  await ask(page, `/say 1301. one\n1302. two\n\n- [ ] open\n- plain\n\n${table}`);
  await until("the table is there", () => page.evaluate(`document.querySelector(".answer td") !== null`));
  // Measures with the list's own font. The indent must hold "1302.", the item with a checkbox has
  // no bullet beside it while the plain one keeps its own, and a cell is wide enough for "repairs
  // " twice.
  const facts = await page.evaluate(`(() => {
    const [list, cell] = ["ol", "td"].map((name) => getComputedStyle(document.querySelector(".answer " + name)));
    const pen = document.createElement("canvas").getContext("2d");
    pen.font = list.font;
    return {
      hasRoom: parseFloat(list.paddingInlineStart) >= pen.measureText("1302.").width,
      marks: [...document.querySelectorAll(".answer ul li")].map((item) => getComputedStyle(item).listStyleType),
      words: Math.floor(parseFloat(cell.width) / pen.measureText("repairs ").width),
    };
  })()`);
  expect(facts).toEqual({
    hasRoom: true,
    marks: ["none", "disc"],
    words: expect.toSatisfy((count) => count >= 2),
  });
});

test("earlier messages come piece by piece", async () => {
  const { program, page, engine } = await openServedPage();
  const { body: session } = await program.call("POST", `${engine}/session`, { body: { title: "Long" } });
  // Sent straight to the engine and one after the other, so their order is certain and the page
  // knows nothing of them until it opens the conversation.
  for (let count = 1; count <= 60; count++) {
    const parts = [{ type: "text", text: `Number ${count}.` }];
    await program.call("POST", `${engine}/session/${session.id}/message`, { body: { parts } });
  }
  await page.evaluate(`void __tidewellControl.execute("conversation.open", { id: "${session.id}" })`);
  const count = async () => page.evaluate(`document.querySelectorAll(".prompt").length`);
  // Click by script: the conversation is still scrolling to its end, so a click at a place would miss.
  const showEarlier = () => page.evaluate(`document.querySelector(".earlier").click()`);
  // Each step adds twenty prompts: 20, 40, 60. After the last one the button for earlier messages
  // is gone.
  await until(async () => (await count()) === 20);
  await showEarlier();
  await until(async () => (await count()) === 40);
  await showEarlier();
  await until(async () => (await count()) === 60);
  expect(await page.evaluate(`document.querySelector(".earlier")`)).toBeNull();
  const texts = `[...document.querySelectorAll(".prompt")].map((prompt) => prompt.textContent)`;
  // All sixty are there, in order and without doubles where the pieces meet.
  expect(await page.evaluate(texts)).toEqual(
    Array.from({ length: 60 }, (_, index) => `Number ${index + 1}.`),
  );
  const reads = (await program.engineCalls()).filter(({ path }) => path === `/session/${session.id}/message`);
  const limits = reads.flatMap(({ method, query }) =>
    method === "GET" ? Object(Object.fromEntries(query)).limit : [],
  );
  // No read asked for more than 40 messages at once. A read without a limit would become NaN here
  // and fail the test, too.
  expect(Math.max(...limits.map(Number))).toBe(40);
});

test("a message that the engine got while the page was left is no draft any more", async () => {
  const { program, page, control } = await openServedPage();
  await ask(page, "Good morning");
  await shows(page, "You wrote: Good morning");
  await control("hold", { path: "/session/*/prompt_async", ms: 1500 });
  await ask(page, "Good evening");
  // The engine must have the message before the page is left, as reloading could otherwise cancel
  // the request.
  await until("it is on its way", async () =>
    (await program.engineCalls()).some(({ body }) => JSON.stringify(body).includes("Good evening")),
  );
  await page.reload();
  await shows(page, "You wrote: Good evening");
  // While the composer isn't there yet, the value is undefined and not empty, so the wait can't
  // end too early.
  await until("the draft is empty", () =>
    page.evaluate(`document.querySelector(".composer textarea")?.value === ""`),
  );
});
