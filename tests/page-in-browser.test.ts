// The app's page in a web browser, whose tabs share one server.
import { execFile } from "node:child_process";
import { mkdir, writeFile } from "node:fs/promises";
import { join, resolve } from "node:path";
import { promisify } from "node:util";
import { expect, test } from "vitest";
import { openPage } from "./support/browser.ts";
import { ask, click, clickElement, isReady, shows } from "./support/page.ts";
import { startProgram } from "./support/program.ts";
import { temporaryFolder } from "./support/server.ts";
import { until } from "./support/until.ts";

/**
 * The path starts from the working directory, so the tests have to run from the folder that holds
 * apps/page/dist, with the page already built. The constant has the name of the environment
 * variable, so env can take it in short form.
 */
const TIDEWELL_WEB_ROOT = resolve("apps/page/dist");

test("the printed address signs in the whole browser, and its tabs don't hold each other up", async () => {
  const program = await startProgram({ env: { TIDEWELL_WEB_ROOT, TIDEWELL_WEB_BOOTSTRAP_TOKEN: "0" } });
  // The program prints the address in its own time. Until then exec returns null, which the
  // optional chaining turns into undefined, and until keeps asking.
  const address = await until(() => /http\S+\?code=\S+/.exec(program.output.stdout)?.[0]);
  const page = await openPage(address);
  await isReady(page);
  // The first page keeps the handles of the tabs it opens in a global, because each evaluation
  // below is a script of its own and shares no local variables with the others.
  await page.evaluate("globalThis.tabs = []");
  for (let count = 1; count <= 8; count++) {
    // The tabs open the bare origin, without the code, so they only get ready if the first page's
    // sign-in holds for the whole browser. Having the same origin also lets the first page read
    // their __tidewellControl.
    const expression = `void tabs.push(open(location.origin))`;
    // Without a user gesture the browser's popup blocker would stop open(), and the array would
    // get null instead of a window.
    await page.command("Runtime.evaluate", { expression, userGesture: true });
    // Earlier tabs stay open while the next one loads. Chromium allows six HTTP/1.1 connections to
    // a host at a time, so if every tab kept one busy for itself, the seventh would never become
    // ready. Eight tabs go past that limit.
    await until(`tab ${count} is ready`, () =>
      page.evaluate(`tabs.at(-1)?.__tidewellControl?.snapshot().phase === "ready"`),
    );
  }
  // Returning to the tab shows the conversation's present state.
  await page.command("Page.bringToFront", {});
  await ask(page, "Still there?");
  await shows(page, "You wrote: Still there?");
});

// Only root can send requests as another user.
test.runIf(process.getuid?.() === 0)(
  "other users of the computer don't get the token with the page",
  async () => {
    const program = await startProgram({ env: { TIDEWELL_WEB_ROOT } });
    // This runs in a Node process of its own, because the user ID belongs to a whole process and
    // can't be changed for a single request.
    const script = `fetch("${program.url}").then((page) => page.text()).then((text) => process.stdout.write(text))`;
    // The working directory is "/" because another user may have no right to enter the folder in
    // which the tests run.
    const readAs = async (uid: number) =>
      (await promisify(execFile)(process.execPath, ["-e", script], { uid, cwd: "/" })).stdout;
    expect(await readAs(0)).toContain("__TIDEWELL_BOOTSTRAP__ =");
    const page = await readAs(65_534);
    // The first value shows that a whole page arrived. Without it, an error or an empty answer
    // would also lack the token and the test would pass for the wrong reason.
    expect([page.includes("</html>"), page.includes("__TIDEWELL_BOOTSTRAP__ =")]).toEqual([true, false]);
  },
);

test("'Back' leads to the conversation before", async () => {
  const program = await startProgram({ env: { TIDEWELL_WEB_ROOT } });
  const page = await openPage(program.url);
  await isReady(page);
  await ask(page, "First");
  await shows(page, "You wrote: First");
  await click(page, "New conversation");
  await ask(page, "Second");
  await shows(page, "You wrote: Second");
  await page.evaluate("history.back()");
  await shows(page, "You wrote: First");
  await page.evaluate("history.forward()");
  await shows(page, "You wrote: Second");
  // Going through the history must also leave the keyboard in the message field, so that the
  // person can type at once.
  expect(await page.evaluate("document.activeElement.ariaLabel")).toBe("Message");
});

test("'Back' leads out of the settings, past what was deleted and through all workspaces", async () => {
  const folders = [await temporaryFolder(), await temporaryFolder()];
  // The flatMap puts the option before each folder, so folders a and b become --workspace a
  // --workspace b.
  const program = await startProgram({
    args: folders.flatMap((folder) => ["--workspace", folder]),
    env: { TIDEWELL_WEB_ROOT },
  });
  const page = await openPage(program.url);
  await isReady(page);
  // This is source text for the page, not a value. It is evaluated anew at each use and is also
  // inserted into the longer script below.
  const place = `__tidewellControl.context().workspaceId`;
  const home = await page.evaluate(place);
  await ask(page, "First");
  await shows(page, "You wrote: First");
  await click(page, "New conversation");
  await ask(page, "Second");
  await shows(page, "You wrote: Second");
  await click(page, "More for Second");
  await click(page, "Delete …");
  await click(page, "Delete for good");
  await until("it is gone", () =>
    page.evaluate(`document.querySelectorAll(".conversations li").length === 1`),
  );
  // The braces keep the constant local to this script. The void drops the promise, so the
  // evaluation doesn't wait for the switch, and the until below does that instead.
  await page.evaluate(`{
    const other = __tidewellControl.query({ id: "workspaces" }).result.find(({ id }) => id !== ${place});
    void __tidewellControl.execute("workspace.select", other);
  }`);
  await until("the other workspace is open", async () => (await page.evaluate(place)) !== home);
  await isReady(page);
  await click(page, "Settings");
  await shows(page, "Why can't the agent");

  await page.evaluate("history.back()");
  await until("the settings are closed", () => page.evaluate(`document.querySelector(".settings") === null`));
  // One step back closes the settings and nothing more. The workspace that was chosen before they
  // were opened must still be the current one.
  expect(await page.evaluate(place)).not.toBe(home);
  // Go back to the empty conversation there, past the deleted one, and to the first.
  for (let step = 0; step < 3; step++) {
    await page.evaluate("history.back()");
    // The first step crosses from the second workspace to the first, and the later ones must stay
    // there. Waiting for readiness after each step keeps the next one from overtaking it.
    await until("the first workspace is open", async () => (await page.evaluate(place)) === home);
    await isReady(page);
  }
  await shows(page, "You wrote: First");
});

test("other programs drive the page by way of the server", async () => {
  const program = await startProgram({ env: { TIDEWELL_WEB_ROOT } });
  const request = async (kind: string, input?: unknown) =>
    (await program.call("POST", "/ui-control/requests", { body: { kind, input } })).body;
  // No page is open yet, so there is nobody to answer. The server must say so in its reply instead
  // of leaving the caller waiting.
  expect(await request("snapshot")).toMatchObject({
    ok: false,
    error: expect.stringContaining("No Velmora window"),
  });
  const page = await openPage(program.url);
  await isReady(page);
  // A page that is ready need not have reached the server with its first question yet, so the
  // request is repeated until one is answered.
  await until("the page asks", async () => (await request("snapshot")).ok);
  expect((await request("actions")).actions).toContainEqual(expect.objectContaining({ id: "prompt.send" }));
  expect(await request("command", { id: "prompt.send", args: { text: "From afar" } })).toEqual({ ok: true });
  await shows(page, "You wrote: From afar");
  expect(await request("dance")).toEqual({ ok: false, error: "Unknown Velmora control command: dance" });
});

test("through a reload of the engine an answer goes on word by word, and other folders stay unopened", async () => {
  const folders = [await temporaryFolder(), await temporaryFolder()];
  const program = await startProgram({
    args: folders.flatMap((folder) => ["--workspace", folder]),
    env: { TIDEWELL_WEB_ROOT, TIDEWELL_APPROVAL_MODE: "auto" },
  });
  const page = await openPage(program.url);
  await isReady(page);
  await ask(page, "/talk 600000");
  // This is the length of the answer's visible text, or 0 while there is no answer, so the
  // comparisons below always get a number.
  const written = async () =>
    Number(await page.evaluate("document.querySelector('.answer')?.innerText.length ?? 0"));
  await until("the agent writes", async () => (await written()) > 50);
  expect(
    (await program.call("POST", `/workspace/${program.ids[0]}/engine/reload`, { body: {} })).status,
  ).toBe(200);
  // The starting length is taken after the reload has been confirmed, so the 200 further
  // characters are counted from there and not from before the reload.
  const before = await written();
  await until("it goes on", async () => (await written()) > before + 200);
  expect(await program.engines()).toHaveLength(2);
  // Searching all calls as one text finds the second folder's path without having to know which
  // field would carry it.
  expect(JSON.stringify(await program.engineCalls())).not.toContain(folders[1]);
});

test("the agent, who can have the page send a message, can't use a slash command that way", async () => {
  const home = await temporaryFolder();
  const commands = join(home, "work/.opencode/commands");
  await mkdir(commands, { recursive: true });
  // In an OpenCode command file, an exclamation mark before backquotes runs the text between them
  // in a shell. Sending "/note a" as a command would therefore run a program without asking, which
  // makes it a good probe. The file is written before the program starts.
  await writeFile(join(commands, "note.md"), "Now: !`date`");
  const program = await startProgram({ home, env: { TIDEWELL_WEB_ROOT } });
  const page = await openPage(program.url);
  await isReady(page);
  await page.evaluate(`void __tidewellControl.command({ id: "prompt.send", args: { text: "/note a" } })`);
  await shows(page, "You wrote: /note a");
  // The pattern wants something after "/session/", so the call that creates the session, which has
  // no such part, isn't counted.
  const sent = (await program.engineCalls()).filter(
    ({ method, path }) => method === "POST" && /^\/session\/./.test(path),
  );
  // Comparing the whole list shows two things: the text went out as an ordinary prompt, and no
  // other call was posted to the session beside it.
  expect(sent.map(({ path }) => path.split("/").at(-1))).toEqual(["prompt_async"]);
});

test("the agent can't have the page go on with a conversation in which the person has allowed things for always", async () => {
  const program = await startProgram({ env: { TIDEWELL_WEB_ROOT } });
  const page = await openPage(program.url);
  await isReady(page);
  // The old outcome is cleared first, or until would return the previous message's result at once.
  // The text goes between double quotes in the script, so it must contain none itself.
  const send = async (text: string) => {
    await page.evaluate(`{
      globalThis.outcome = undefined;
      void __tidewellControl.command({ id: "prompt.send", args: { text: "${text}" } })
        .then((outcome) => { globalThis.outcome = outcome; });
    }`);
    return until("the page has answered", () => page.evaluate("globalThis.outcome"));
  };
  await ask(page, "Mine");
  await shows(page, "You wrote: Mine");
  // The person typed the first prompt with real keys, which is enough here to make the
  // conversation theirs. A command that comes from the control interface is then refused.
  expect(await send("Not mine")).toMatchObject({
    ok: false,
    error: expect.stringMatching(/^Only the person/),
  });
  await page.evaluate("void __tidewellControl.command({ id: 'conversation.new' })");
  // The first message begins a conversation and the second continues it. Both are accepted because
  // the person has written nothing in this one.
  expect([await send("One"), await send("Two")]).toEqual([{ ok: true }, { ok: true }]);
  await shows(page, "You wrote: Two");
  // The refusal must come before anything is sent, so the engine may not have seen the text in any
  // call.
  expect(JSON.stringify(await program.engineCalls())).not.toContain("Not mine");
});

test("in a window that has become narrow, the list makes way for the conversation that is chosen", async () => {
  const program = await startProgram({ env: { TIDEWELL_WEB_ROOT } });
  const page = await openPage(program.url);
  await isReady(page);
  await ask(page, "First");
  await shows(page, "You wrote: First");
  // A scale factor of 0 leaves the device's own in force, so only the size of the window changes.
  const size = { width: 600, height: 600, deviceScaleFactor: 0, mobile: false };
  await page.command("Emulation.setDeviceMetricsOverride", size);
  const isListShown = () => page.evaluate(`document.querySelector(".sidebar").checkVisibility()`);
  await until("the list is hidden", async () => !(await isListShown()));
  await clickElement(page, "the list's button", `document.querySelector("main header button")`);
  await until("the list is shown", isListShown);
  // The only conversation is already open, yet choosing it must still close the list.
  await clickElement(page, "the conversation", `document.querySelector(".conversations button")`);
  await until("the list is hidden again", async () => !(await isListShown()));
});
