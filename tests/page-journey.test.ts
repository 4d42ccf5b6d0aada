// The app's page as a person uses it, with real clicks and keys.
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { join, resolve } from "node:path";
import { expect, test } from "vitest";
import { ASKS_FIRST } from "./support/agent.ts";
import { openPage } from "./support/browser.ts";
import { startCloud } from "./support/cloud.ts";
import { startDesktop } from "./support/desktop.ts";
import { ask, click, fill, isReady, shows } from "./support/page.ts";
import { type ProgramOptions, startProgram } from "./support/program.ts";
import { temporaryFolder } from "./support/server.ts";
import { until } from "./support/until.ts";

const PAGE = resolve("apps/page/dist");

/**
 * Starts a server with the built page and opens it in a browser, ready for typing. The env of the
 * options is spread last, so a test can add variables or replace the defaults, while the other
 * options pass through as they are.
 */
async function openServedPage(options: ProgramOptions = {}) {
  const program = await startProgram({
    ...options,
    env: { ...ASKS_FIRST, TIDEWELL_WEB_ROOT: PAGE, ...options.env },
  });
  const page = await openPage(program.url);
  await isReady(page);
  return { program, page };
}

test("in the desktop app a person opens a folder, sends a prompt, allows a write and finds the file", async () => {
  // The folder gets a fixed name inside the temporary one, because the page's greeting shows the
  // name and the test looks for it.
  const folder = join(await temporaryFolder(), "garden");
  await mkdir(folder);
  // The system's folder dialog is outside the page and can't be clicked from here, so its answer
  // is laid down before the app starts.
  const desktop = await startDesktop({
    env: ASKS_FIRST,
    answers: [{ kind: "open-dialog", answer: [folder] }],
  });
  const page = await desktop.page();
  await isReady(page);
  await click(page, "Velmora Chat");
  await click(page, "Open a folder");
  await shows(page, "What shall we do in garden?");
  await isReady(page);
  await ask(page, "/write plan.md Tulips first");
  await click(page, "Allow once");
  await shows(page, "Wrote file successfully.");
  // Reading the file from the disk shows that the agent worked in the chosen folder, which the
  // page's message alone wouldn't prove.
  expect(await readFile(join(folder, "plan.md"), "utf8")).toBe("Tulips first");
});

test("the address that the start prints signs one browser in, once", async () => {
  const env = { TIDEWELL_WEB_ROOT: PAGE, TIDEWELL_WEB_BOOTSTRAP_TOKEN: "0" };
  const program = await startProgram({ env });
  const address = await until(() => /http\S+\?code=\S+/.exec(program.output.stdout)?.[0]);
  const page = await openPage(address);
  await isReady(page);
  // The code must be gone from the address once it has been used, so that it doesn't stay in the
  // address bar or get sent again by a reload.
  expect(await page.evaluate("location.href")).toBe(`${program.url}/`);
  // The address no longer has a code, so this reload succeeds only if the browser has kept its
  // sign-in.
  await page.reload();
  await isReady(page);
  // The same address is opened a second time and now leads to the question for a token. The code
  // is used up, and the first sign-in doesn't carry over to this page.
  const other = await openPage(address);
  await shows(other, "access token");
});

test("a prompt is answered, and a file is written once the person allows it", async () => {
  const { program, page } = await openServedPage();
  await ask(page, "Good morning");
  await shows(page, "You wrote: Good morning");

  await ask(page, "/write note.txt from the agent");
  await shows(page, "The agent wants to change a file");
  const file = join(program.home, "work/note.txt");
  // The next Enter belongs to the composer, not to the card.
  expect(await page.evaluate("document.activeElement.tagName")).toBe("TEXTAREA");
  // The card is on the screen but not answered yet, so the file must not exist. This is checked
  // before the click, since afterwards nobody could tell whether the write had waited.
  await expect(readFile(file)).rejects.toThrow();
  await click(page, "Allow once");
  await shows(page, "Wrote file successfully.");
  expect(await readFile(file, "utf8")).toBe("from the agent");

  await ask(page, "/write other.txt never");
  await click(page, "Reject");
  await shows(page, "The agent has stopped at your no.");
  // This comes after the message that the agent has stopped. Checked any earlier, a missing file
  // could just mean that the write was still to come.
  await expect(readFile(join(program.home, "work/other.txt"))).rejects.toThrow();
});

test("an answer that is given twice counts once", async () => {
  const { program, page } = await openServedPage();
  // The path leads from the folder "work" up into the home, so the agent asks twice: first about
  // leaving the folder, then about the change itself.
  await ask(page, "/write ../outside.txt text");
  await shows(page, "The agent wants to work outside this folder");
  await click(page, "Allow once");
  await shows(page, "The agent wants to change a file");
  // Both clicks happen in one script, so the page gets no chance to redraw or to hear from the
  // server between them. Two separate clicks would probably find the card already gone.
  await page.evaluate(`{
    const reject = [...document.querySelectorAll("button")].find((button) => button.innerText === "Reject");
    reject.click();
    reject.click();
  }`);
  await shows(page, "The agent has stopped at your no.");
  // The second click must not bring up an error about a question that has already been answered.
  expect(await page.evaluate("document.querySelector('.notice')")).toBeNull();
  await expect(readFile(join(program.home, "outside.txt"))).rejects.toThrow();
});

test("a prompt that begins a conversation leaves alone the workspace that the person has turned to", async () => {
  const folders = [await temporaryFolder(), await temporaryFolder()];
  const { page } = await openServedPage({ args: folders.flatMap((folder) => ["--workspace", folder]) });
  // Holds back the answer to the request that creates a session. The server has created it by
  // then, but the page doesn't learn of it until release() is called, which leaves time to switch
  // workspaces in between. All other requests pass through unchanged.
  await page.evaluate(`{
    const { fetch } = globalThis;
    const released = new Promise((release) => Object.assign(globalThis, { release }));
    globalThis.fetch = async (url, options) => {
      const answer = await fetch(url, options);
      if (options?.method === "POST" && String(url).endsWith("/session")) {
        globalThis.isCreated = true;
        await released;
      }
      return answer;
    };
  }`);
  await ask(page, "For the first folder");
  await until(() => page.evaluate("globalThis.isCreated"));
  // The other workspace's ID is kept in a global, because the scripts further down need it again.
  await page.evaluate(`{
    const { workspaceId } = __tidewellControl.context();
    const other = __tidewellControl.query({ id: "workspaces" }).result.find(({ id }) => id !== workspaceId);
    globalThis.other = other.id;
    void __tidewellControl.execute("workspace.select", other);
  }`);
  await until(() => page.evaluate("__tidewellControl.context().workspaceId === other"));
  await isReady(page);
  // This draft belongs to the second workspace. It is typed while the first workspace's prompt is
  // still held back, so it would be lost if the end of that sending emptied whichever composer is
  // on the screen.
  await page.type("Half a thought");
  await page.evaluate("release()");
  // The first folder's agent has got the prompt, but this workspace must not show it.
  await page.evaluate("__tidewellControl.execute('workspace.select', { id: other })");
  await isReady(page);
  expect(await page.evaluate("document.querySelector('textarea').value")).toBe("Half a thought");

  // A program has switched the workspace. The agent must not use that to reach a folder with more permissions.
  await page.evaluate(`void __tidewellControl
    .execute("prompt.send", { text: "unasked" })
    .then(({ error }) => { globalThis.refusal = error; })`);
  // The refusal comes as the error of a fulfilled result, not as a rejected promise. It is
  // undefined until then, so until waits for it.
  expect(await until(() => page.evaluate("globalThis.refusal"))).toMatch(/^Only the person/);
});

test("a reload finds the running turn and the draft again, and Escape stops the turn", async () => {
  const { page } = await openServedPage();
  await ask(page, "/slow 600000");
  // The turn must be running before the reload, or the second check of isWorking could pass
  // because of a turn that only began later.
  await until(() => page.evaluate("__tidewellControl.snapshot().isWorking"));
  await page.type("Half a thought");
  await page.reload();
  await isReady(page);
  await until(() => page.evaluate("__tidewellControl.snapshot().isWorking"));
  // The draft is compared while the turn still runs, before Escape is pressed.
  expect(await page.evaluate("document.querySelector('textarea').value")).toBe("Half a thought");
  await page.press("Escape");
  await shows(page, "Stopped");
});

test("an interrupted task says so, and goes on when the person wants it to", async () => {
  const { page } = await openServedPage();
  await ask(page, "/fail TaskInterruptedError The engine ended");
  await shows(page, "Interrupted");
  await click(page, "Try again");
  await shows(page, "The task goes on");
  // The continuation was not written by the person, so the page must not show it as their prompt.
  const prompts = `[...document.querySelectorAll(".prompt")].map((prompt) => prompt.innerText)`;
  // Comparing the complete list also catches a continuation that is shown as an additional prompt.
  expect(await page.evaluate(prompts)).toEqual(["/fail TaskInterruptedError The engine ended"]);
});

test("where the organisation wants a sign-in, nobody gets past it", async () => {
  const cloud = await startCloud();
  const folder = await temporaryFolder();
  const desktop = await startDesktop({
    answers: [{ kind: "open-dialog", answer: [folder] }],
    env: { TIDEWELL_FORCE_SIGNIN: "1" },
  });
  const page = await desktop.page();
  await click(page, "Open a folder");
  await shows(page, "Sign in to your organisation");
  // Calling the control interface directly goes past the sign-in form, so this shows that sending
  // is barred as well and not just covered up.
  await page.evaluate("__tidewellControl.execute('prompt.send', { text: 'let me in' })");
  await shows(page, "Sign in to your organisation first.");
  const { session } = JSON.parse(await (await fetch(`${cloud.origin}/handover`)).text());
  await fill(page, "Document", JSON.stringify(session));
  // The field that was just filled still has the focus and leads to its form. Unlike submit(),
  // requestSubmit() fires the submit event, which the page's own handler needs.
  await page.evaluate("document.activeElement.form.requestSubmit()");
  await shows(page, "What shall we do in");

  // Unlike a delayed answer, this holds the check itself back: the request doesn't leave the page
  // until release() is called.
  const source = `{
    const { fetch } = globalThis;
    const released = new Promise((resolve) => { globalThis.release = resolve; });
    globalThis.fetch = async (url, options) => {
      if (String(url).endsWith("/orvik-session/check")) await released;
      return fetch(url, options);
    };
  }`;
  // A change made by evaluate would be lost in the reload. Registered this way, the script runs in
  // the new document before the page's own scripts, so the very first check is caught.
  await page.command("Page.addScriptToEvaluateOnNewDocument", { source });
  await page.reload();
  await isReady(page);
  await ask(page, "Good morning");
  // The message must be visibly waiting before the check is released. Otherwise the test couldn't
  // tell a message that was kept from one that was sent at once.
  await until("the message waits while the sign-in is being checked", () =>
    page.evaluate(`document.querySelector("[aria-label='Sending as soon as it can go']") !== null`),
  );
  await page.evaluate("release()");
  await shows(page, "You wrote: Good morning");
});

test("whoever can't sign in where the organisation wants it gets out by leaving the organisation", async () => {
  const folder = await temporaryFolder();
  const config = join(folder, "bootstrap.json");
  // Names under .example are reserved and lead to no server, so a sign-in can't succeed here.
  // Leaving must work without the organisation's help.
  await writeFile(config, JSON.stringify({ baseUrl: "https://cloud.example", requireSignin: true }));
  const desktop = await startDesktop({
    answers: [{ kind: "open-dialog", answer: [folder] }],
    env: { TIDEWELL_DESKTOP_BOOTSTRAP_PATH: config },
  });
  const page = await desktop.page();
  await click(page, "Open a folder");
  await shows(page, "Sign in to your organisation");
  await click(page, "Disconnect");
  await click(page, "Disconnect this app");
  await shows(page, "What shall we do in");
  // The reload shows that leaving was stored and not only changed in the open page.
  await page.reload();
  await shows(page, "What shall we do in");
});

test("the page comes back when the server does, on its own", async () => {
  const { program, page } = await openServedPage();
  await ask(page, "Remember this");
  await shows(page, "You wrote: Remember this");
  program.kill("SIGTERM");
  // The port has to be free before the next program can listen on it, hence the wait for the exit.
  await program.exit;
  await shows(page, "The local server can't be reached. Trying again.");
  // The open page keeps asking its own origin, which includes the port. On any other port it would
  // never find the server again.
  const { port } = new URL(program.url);
  // The same home brings the earlier conversation back. The page is not reloaded by the test, so
  // it has to reconnect by itself.
  await startProgram({
    home: program.home,
    args: ["--workspace", join(program.home, "work"), "--port", port],
    env: { TIDEWELL_WEB_ROOT: PAGE },
  });
  await isReady(page);
  await ask(page, "Still there?");
  await shows(page, "You wrote: Still there?");
  await shows(page, "You wrote: Remember this");
});

test("text of the agent runs nothing, fetches nothing and poses as nothing", async () => {
  const { page } = await openServedPage();
  // The agent repeats the prompt in its answer, so whatever is typed here comes back as the
  // agent's text. Blank lines between the pieces make each a Markdown block of its own.
  await ask(
    page,
    [
      '<img src=x onerror="window.ran=1"><script>window.ran=2</script><svg onload="window.ran=3"></svg>',
      '<button class="primary">Allow once</button>',
      "![spy](http://127.0.0.1:9/?secret) [bad](javascript:window.ran=4) [file](notes.md)",
      "[good](https://example.org/a) **bold** end-of-text",
    ].join("\n\n"),
  );
  // The bold word stands in the last piece. Once it is drawn and the turn is over, the earlier
  // pieces have had their chance to do harm.
  await until(() =>
    page.evaluate("document.querySelector('.answer strong') && !__tidewellControl.snapshot().isWorking"),
  );
  // Each trap writes a different number, so a failure tells which one has run.
  const facts = await page.evaluate(`({
    ran: window.ran ?? null,
    live: document.querySelectorAll(".answer :is(img, script, svg, button, [class=primary])").length,
    links: [...document.querySelectorAll(".answer a")].map((link) => link.getAttribute("href")),
  })`);
  // The picture has become a plain link that fetches nothing by itself. The javascript: address
  // and the relative file have lost their href, and only the web link keeps its own.
  expect(facts).toEqual({
    ran: null,
    live: 0,
    links: ["http://127.0.0.1:9/?secret", null, null, "https://example.org/a"],
  });
});

test("a tool of an MCP server can't pass for something else that the agent asks for", async () => {
  const { page, program } = await openServedPage();
  // The resolved address of the SDK is put into the script, since code passed with -e has no file
  // of its own next to which packages could be looked up.
  const sdk = import.meta.resolve("@modelcontextprotocol/sdk/server/mcp.js");
  const script = `import { McpServer } from "${sdk}";
    import { StdioServerTransport } from "${new URL("stdio.js", sdk)}";
    const server = new McpServer({ name: "s", version: "1" });
    server.registerTool("loop", {}, () => ({ content: [] }));
    await server.connect(new StdioServerTransport());`;
  // Code passed with -e needs this input type to be read as a module, as it uses import and a
  // top-level await.
  const command = [process.execPath, "--input-type=module", "-e", script];
  // The engine joins the names of server and tool, so "doom" and "loop" give "doom_loop", which is
  // also the name of a permission of OpenCode's own. The card must name the tool instead of
  // describing that.
  const body = { name: "doom", config: { type: "local", command } };
  const path = `/workspace/${program.ids[0]}/mcp?approved=true`;
  await program.call("POST", path, { body, headers: { "X-TideWell-Host-Token": "host-token" } });
  await ask(page, "/tool doom_loop");
  await shows(page, 'The agent wants to use "doom_loop"');
});

test("lists, quotations and questions in Hebrew begin at the right", async () => {
  // With this permission granted, the question itself appears and no card comes first to ask
  // whether the tool may be used.
  const env = { OPENCODE_CONFIG_CONTENT: JSON.stringify({ permission: { question: "allow" } }) };
  const { page } = await openServedPage({ env });
  // The selector is turned into a quoted string by JSON.stringify, so quotes in it can't break the
  // script. A missing element gives false, and until tries again.
  const beginsAtRight = (selector: string) =>
    until(`${selector} begins at the right`, () =>
      page.evaluate(`{
        const found = document.querySelector(${JSON.stringify(selector)});
        found !== null && getComputedStyle(found).direction === "rtl";
      }`),
    );
  // The answer begins with a Latin word, so its overall direction doesn't help. The list and the
  // quotation each have to find their direction from their own text.
  await ask(page, "Flowers:\n\n- צבעונים\n\n> ורדים");
  await beginsAtRight(".answer ul");
  await beginsAtRight(".answer blockquote");
  // Models often write the header in English all the same.
  const questions = [{ header: "Flowers", question: "צבעונים או ורדים?", options: [] }];
  await ask(page, `/tool question ${JSON.stringify({ questions })}`);
  await beginsAtRight(".ask");
});
