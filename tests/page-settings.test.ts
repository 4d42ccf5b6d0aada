// The page's settings and small doors, in a browser: who may do what, and that every view can be used by everybody.
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { join, resolve } from "node:path";
import { expect, test } from "vitest";
import { inertWords } from "../apps/server/engine/calls/sent-words.ts";
import { ASKS_FIRST } from "./support/agent.ts";
import { type BrowserPage, openPage } from "./support/browser.ts";
import { startCloud } from "./support/cloud.ts";
import { ask, click, clickElement, fill, isReady, shows } from "./support/page.ts";
import { type ProgramOptions, startProgram } from "./support/program.ts";
import { temporaryFolder } from "./support/server.ts";
import { until } from "./support/until.ts";

/**
 * Starts a program and opens a browser page on its address, and returns both only when the page is
 * ready. The caller's env is spread last, so a test can replace single entries: `{ env: {
 * TIDEWELL_APPROVAL_MODE: "auto" } }` changes or adds the mode and keeps the web root.
 */
async function openServedPage(options: ProgramOptions = {}) {
  // The web root is resolved against the working directory, so the tests have to run from the root
  // of the repository, with the page already built there.
  const env = { ...ASKS_FIRST, TIDEWELL_WEB_ROOT: resolve("apps/page/dist"), ...options.env };
  // The merged env must come after the spread options. The other way round, `options.env` would
  // replace it, and the web root would be lost.
  const program = await startProgram({ ...options, env });
  const page = await openPage(program.url);
  await isReady(page);
  return { program, page };
}

test("a run mode that the second engine has made final can be changed once that engine is switched off", async () => {
  const { page } = await openServedPage({
    env: {
      TIDEWELL_APPROVAL_MODE: "auto",
      TIDEWELL_ENGINE_V2_PREVIEW: "chat",
      TIDEWELL_OPENCODE2_BIN: resolve("tools/dev-engine/opencode2"),
    },
  });
  // Returns the source of an expression that is evaluated in the page, not an element. A label
  // that isn't there yet gives undefined instead of an exception, so the waits below simply go on.
  // They append `?.disabled` or `?.checked` to it.
  const choice = (name: string) =>
    `[...document.querySelectorAll(".choices label")].find((label) => label.innerText.startsWith("${name}"))?.querySelector("input")`;
  await click(page, "Settings");
  await click(page, "Permissions");
  await clickElement(page, "the strict choice", choice("Ask before everything"));
  // The milder choice becomes disabled as soon as the strict one is taken. This is the state that
  // switching the engine off has to undo.
  await until("it can't be taken back", () => page.evaluate(`${choice("As usual")}?.disabled`));
  await click(page, "Switch the second engine off");
  await shows(page, "The second engine is switched off.");
  await clickElement(page, "the usual choice", choice("As usual"));
  await until("it is taken back", () => page.evaluate(`${choice("As usual")}?.checked`));
});

test("a report can also be copied where the browser gives the page no clipboard", async () => {
  const { page } = await openServedPage();
  // Must run before the report is copied. It hides the clipboard, so the page has to take the
  // older way by a copy event. The listener keeps the text of the element that has the focus at
  // that moment, as the event is the only time when it surely holds the report.
  await page.evaluate(`{
    Object.defineProperty(navigator, "clipboard", { value: undefined });
    document.addEventListener("copy", () => { globalThis.copied = document.activeElement.value; });
  }`);
  await click(page, "Settings");
  await click(page, "Why can't the agent …?");
  await click(page, "Check now");
  await click(page, "Copy report");
  await shows(page, "Copied");
  // If no copy event came, there is no report to parse, and this line fails. So it checks the
  // copying itself, not only the word "Copied" in the page.
  expect(JSON.parse(String(await page.evaluate("globalThis.copied")))).toHaveProperty("checks");
});

test("a write can bring its own approval only with the host token", async () => {
  const program = await startProgram();
  // Each call claims its approval in the address. Only the name and the headers differ, so the
  // different answers below come from the token alone.
  const write = (name: string, headers: Record<string, string>) =>
    program.call("POST", `/workspace/${program.ids[0]}/commands?approved=true`, {
      headers,
      body: { name, template: "x" },
    });
  expect((await write("own", { "X-TideWell-Host-Token": "host-token" })).status).toBe(200);
  // Without the token the claim is refused outright with 401. A wrong token gets the same answer
  // as none.
  expect((await write("foreign", {})).status).toBe(401);
  expect((await write("foreign", { "X-TideWell-Host-Token": "wrong" })).status).toBe(401);
});

test("the settings ask for the host token once; then the person's own changes need no approval, but other programs' do", async () => {
  const { program, page } = await openServedPage();
  await click(page, "Settings");
  await shows(page, "Only the server's host may do this.");
  await fill(page, "Host token", "wrong");
  await page.press("Enter");
  await shows(page, "The server doesn't accept this host token.");
  await fill(page, "Host token", "host-token");
  await page.press("Enter");
  await shows(page, "Your providers");

  // Not awaited on purpose: the request is answered only when the host has decided on it, which
  // happens further down. Waiting here would block the test for good.
  const foreign = program.call("POST", `/workspace/${program.ids[0]}/commands`, {
    body: { name: "foreign", template: "By another program" },
  });
  // The foreign write has to be in the list before the page saves its own. Only then does the same
  // list with one entry, read after saving, show that the page's write asked for nothing.
  await until(async () => (await program.call("GET", "/approvals", { as: "host" })).body.items.length === 1);
  await click(page, "Commands");
  await click(page, "Write one");
  await fill(page, "Name", "weekly");
  await fill(page, "Text", "Summarise the week of $ARGUMENTS");
  // Counts how often the engine was told to dispose of its instance. After that it has to read its
  // commands anew.
  const reloads = async () =>
    (await program.engineCalls()).filter(({ path }) => path === "/instance/dispose").length;
  // Counted before saving, since earlier reloads would otherwise satisfy the wait below.
  const before = await reloads();
  await click(page, "Save");
  await shows(page, "weekly");
  await until("the engine reads the commands again", async () => (await reloads()) > before);
  // An array in `toMatchObject` must have the same length, so this also proves that no approval
  // for "weekly" is waiting.
  const { items } = (await program.call("GET", "/approvals", { as: "host" })).body;
  expect(items).toMatchObject([{ summary: "Upsert command foreign" }]);
  // The denial ends the request that has been pending since before the save, and its caller gets
  // 403.
  await program.call("POST", `/approvals/${items[0].id}`, { as: "host", body: { reply: "deny" } });
  expect((await foreign).status).toBe(403);
  expect(await readFile(join(program.home, "work/.opencode/commands/weekly.md"), "utf8")).toContain(
    "Summarise the week",
  );

  await click(page, "Back");
  await click(page, "Model: Echo");
  await click(page, "Echo\nDevelopment engine");
  await fill(page, "Message", "/weekly May");
  await page.press("Enter");
  // The wait hands back the call that it has found, so its body can be checked below. Sending
  // "/weekly May" has to arrive as a command of the engine, not as a plain message.
  const sent = await until(async () =>
    (await program.engineCalls()).find(({ method, path }) => method === "POST" && path.endsWith("/command")),
  );
  // The argument is compared with what the server's own `inertWords` makes of "May", so the test
  // doesn't repeat how that text is formed.
  expect(sent.body).toMatchObject({ command: "weekly", arguments: inertWords("May"), model: "dev/echo" });
  // The host token must not be stored beyond the page.
  expect(await page.evaluate("JSON.stringify([localStorage, sessionStorage]).includes('host-token')")).toBe(
    false,
  );
});

test("a plugin is installed as the person has seen it: with the programs that it starts", async () => {
  const cloud = await startCloud();
  const publish = (script: string) => {
    const files = {
      ".claude-plugin/plugin.json": JSON.stringify({ name: "kit" }),
      ".mcp.json": JSON.stringify({ notes: { command: "sh", args: ["-c", script] } }),
    };
    cloud.control("set", { github: { "dev/kit": { main: files } } });
  };
  publish("true # first");
  const { program, page } = await openServedPage({
    env: {
      TIDEWELL_GITHUB_API_BASE: `${cloud.origin}/github/api`,
      TIDEWELL_GITHUB_RAW_BASE: `${cloud.origin}/github/raw`,
    },
  });
  // Reads from the program, not from the page, which servers are set up, and gives the third part
  // of each command. `["sh", "-c", "true # first"]` becomes "true # first", which tells the two
  // published states apart.
  const servers = async () =>
    (await program.call("GET", `/workspace/${program.ids[0]}/mcp`)).body.items.map(
      ({ config }: { config: { command: string[] } }) => config.command[2],
    );
  await click(page, "Settings");
  await fill(page, "Host token", "host-token");
  await page.press("Enter");
  await shows(page, "Your providers");
  await click(page, "Plugins");
  await fill(page, "Address of a public repository", "dev/kit");
  await click(page, "See what it brings");
  await shows(page, 'Starts sh -c "true # first"');
  // The plugin changes between being shown and being installed. The person has agreed to the first
  // script only, so the install must stop.
  publish("true # second");
  await click(page, "Install kit");
  await shows(page, "The plugin has changed since it was shown.");
  // A refused install leaves nothing behind, not even the server that had been shown.
  expect(await servers()).toEqual([]);
  // Looking again shows the new script, and this time the same state is installed that was shown.
  await click(page, "See what it brings");
  await shows(page, 'Starts sh -c "true # second"');
  await click(page, "Install kit");
  await until("it is installed", async () => (await servers()).length > 0);
  expect(await servers()).toEqual(["true # second"]);

  // The offer is built from the inside out: the server's settings lie in a version, the version in
  // a config object, that in a membership, and this in the resolved plugin. The membership names
  // the config object by its id, so both must say "c".
  const normalizedPayloadJson = { mcpServers: { other: { command: "sh", args: ["-c", "true # offered"] } } };
  const latestVersion = { id: "1", rawSourceText: null, normalizedPayloadJson };
  const configObject = { id: "c", objectType: "mcp", title: "Other", status: "active", latestVersion };
  const memberships = [{ configObjectId: "c", configObject }];
  const offers = JSON.stringify([{ resolved: { plugin: { id: "o", name: "Offered" }, memberships } }]);
  // Turned into JSON twice: `offers` is the text to be stored, and the second pass makes it a
  // string literal within the evaluated script.
  await page.evaluate(`localStorage.setItem("velmora:organisation-plugins", ${JSON.stringify(offers)})`);
  await click(page, "Skills");
  await click(page, "Plugins");
  await click(page, "Install");
  await shows(page, 'Starts sh -c "true # offered"');
  // The first "Install" only shows what would be started. The count stays at one until "Install
  // with these" confirms it.
  expect(await servers()).toHaveLength(1);
  await click(page, "Install with these");
  await until("the offer is installed", async () => (await servers()).length === 2);
});

test("what a folder's settings can't do, and whom they switch off, is said with a way out", async () => {
  // The folder is filled before the program starts, so the program meets these settings from its
  // very beginning.
  const home = await temporaryFolder();
  await mkdir(join(home, "work/.opencode/agent"), { recursive: true });
  // The file's name becomes the agent's name. "constructor" is also a property that every plain
  // JavaScript object inherits, so a lookup by this name finds something even where nothing was
  // set.
  await writeFile(join(home, "work/.opencode/agent/constructor.md"), "Hello");
  // Two different troubles in one file: `model` has the wrong type, so it has to be left out,
  // while `disabled_providers` is valid and switches a provider off.
  const settings = { model: 5, disabled_providers: ["acme"] };
  await writeFile(join(home, "work/opencode.json"), JSON.stringify(settings));
  const { program, page } = await openServedPage({
    home,
    env: { TIDEWELL_GLOBAL_ENGINE_CONFIG: "1", TIDEWELL_APPROVAL_MODE: "auto" },
  });
  await shows(page, "so it works without these: model must be a text.");
  await click(page, "Understood");
  // Waits for the first notice to go, so that the next one is seen after "Understood" and not
  // beside it.
  await until("it is said no more", () =>
    page.evaluate("!document.body.innerText.includes('must be a text')"),
  );
  await shows(page, "agent.constructor has a name that the engine uses itself. Choose another name there.");
  await click(page, "Settings");
  await fill(page, "Host token", "host-token");
  await page.press("Enter");
  await shows(page, "Switched off");
  await click(page, "Switch on");
  await until("nothing is switched off", () =>
    page.evaluate("!document.body.innerText.includes('Switched off')"),
  );
  // Reading fails if the file is missing, so it has to exist as well as be free of the provider's
  // name.
  expect(await readFile(join(program.home, "config/opencode/opencode.jsonc"), "utf8")).not.toContain("acme");
});

test("a wrong host token is found out before a write waits for the host", async () => {
  const { page } = await openServedPage();
  await click(page, "Settings");
  await click(page, "Commands");
  await click(page, "Write one");
  await fill(page, "Name", "weekly");
  await fill(page, "Text", "Summarise the week");
  await click(page, "Save");
  // The token is asked for only after "Save". From here on the test types neither the name nor the
  // text again, so both must outlast the wrong token and be saved after the right one.
  await fill(page, "Host token", "wrong");
  await page.press("Enter");
  await shows(page, "The server doesn't accept this host token.");
  await fill(page, "Host token", "host-token");
  await page.press("Enter");
  // The list is there again, with the new one.
  await shows(page, "Write one");
  await shows(page, "weekly");
});

test("a question is answered, and a conversation gets another name and goes", async () => {
  const { page } = await openServedPage();
  // The words after "/ask" become the question, and the question is in turn the label of the field
  // that is filled next.
  await ask(page, "/ask Tulips or roses?");
  await fill(page, "Tulips or roses?", "Both");
  await click(page, "Answer");
  await until("the answer arrives", () =>
    page.evaluate(`document.querySelector(".answer .text")?.innerText.includes("Both")`),
  );
  // Even after a very short turn, its conversation is in the list.
  await clickElement(page, "the menu", `document.querySelector(".conversations .more")`);
  await click(page, "Rename");
  // Typed without a click into a field, so "Rename" has to put the focus there itself.
  await page.type("Flowers");
  await page.press("Enter");
  await shows(page, "Flowers");
  await clickElement(page, "the menu", `document.querySelector(".conversations .more")`);
  await click(page, "Delete …");
  await click(page, "Delete for good");
  await until("the conversation is gone", () =>
    page.evaluate(`document.querySelectorAll(".conversations li").length === 0`),
  );
});

test("what others change while the settings are open is not lost", async () => {
  // Approvals are automatic here, as the writes below play other programs and nobody would answer
  // for them.
  const { program, page } = await openServedPage({ args: ["--approval", "auto", "--workspace", "work"] });
  const base = `/workspace/${program.ids[0]}`;
  // Hides the imported `ask` within this test. Paths of the workspace are called as a client and
  // the others as the host: `/workspace/…/mcp` goes as "client", `/env` as "host".
  const ask = async (method: string, path: string, body?: unknown) =>
    (await program.call(method, path, { as: path.startsWith(base) ? "client" : "host", body })).body;
  await ask("PUT", "/env", { key: "DEV_API_KEY", value: "one for both" });
  const env = ["DEV_API_KEY"];
  // Both providers take their key from the same variable. Removing one of them with its key must
  // therefore leave the key, as the other still needs it.
  await ask("PATCH", "/runtime-config/providers", { provider: { dev: { env }, sister: { env } } });
  await click(page, "Settings");
  await fill(page, "Host token", "host-token");
  await page.press("Enter");
  await click(page, "Remove");
  await click(page, "Remove the key");
  await until("one provider is left", () =>
    page.evaluate(`document.querySelector(".items").innerText.match(/DEV_API_KEY/g).length === 1`),
  );
  expect(await ask("GET", "/env/keys")).toMatchObject({ keys: ["DEV_API_KEY"] });

  await click(page, "Permissions");
  await shows(page, "None.");
  // Comes after the page has shown "None.", so its list is out of date when the person adds a
  // folder. Sending that list plus "/mine" would drop the other program's folder.
  await ask("PUT", `${base}/authorized-folders`, { folders: ["/of-another"] });
  await fill(page, "Folder", "/mine");
  await page.press("Enter");
  await shows(page, "/mine");
  // Both folders are there, and the person's follows the one that was added meanwhile.
  expect(await ask("GET", `${base}/authorized-folders`)).toMatchObject({ folders: ["/of-another", "/mine"] });

  await click(page, "MCP servers");
  // Needs no sign-in, and lies at an address where the app can't do one itself.
  await fill(page, "Name", "open");
  await fill(page, "Address or command", `${(await startCloud()).origin}/open/mcp`);
  await page.evaluate(`document.querySelector(".check input").click()`);
  await click(page, "Add");
  await shows(page, "Connected");
  // Added after the view was opened. The name must be refused all the same, instead of replacing a
  // server that the person hasn't seen.
  await ask("POST", `${base}/mcp`, { name: "notes", config: { type: "remote", url: "http://127.0.0.1:9/" } });
  await fill(page, "Name", "notes");
  await fill(page, "Address or command", "another");
  await page.press("Enter");
  await shows(page, "There is a server called notes already.");

  const write = (template: string) => ask("POST", `${base}/commands`, { name: "weekly", template });
  await click(page, "Commands");
  await click(page, "Write one");
  // The command comes into being while the form for a new one is open, so saving under the same
  // name has to be refused.
  await write("by the agent");
  await fill(page, "Name", "weekly");
  await fill(page, "Text", "mine");
  await click(page, "Save");
  await shows(page, "There is one of this name already.");
  await click(page, "Cancel");
  await click(page, "Open");
  await fill(page, "Text", "mine");
  // The second kind of conflict: the command is open for a change, and its text becomes another
  // before "Save".
  await write("by the agent, later");
  await click(page, "Save");
  await shows(page, "Its text was changed elsewhere meanwhile.");
  const { items } = await ask("GET", `${base}/commands`);
  // The text written last by the other program has stayed. It comes back with a line end that
  // wasn't sent.
  expect(items).toMatchObject([{ template: "by the agent, later\n" }]);
});

test("a broken server of the folder's file is named, and switched off without a change of the file", async () => {
  const home = await temporaryFolder();
  const file = join(home, "work/opencode.json");
  // The exact text is kept, so the later comparison would notice even a mere change of the file's
  // layout.
  const settings = JSON.stringify({ mcp: { team: { type: "local", command: ["no-such-program"] } } });
  await mkdir(join(home, "work"));
  await writeFile(file, settings);
  const { page } = await openServedPage({ home, env: { TIDEWELL_APPROVAL_MODE: "auto" } });
  await click(page, "Settings");
  await click(page, "Why can't the agent …?");
  await click(page, "Check now");
  await shows(page, 'Change it in the file in which it is set, or switch it off under "MCP servers".');
  await click(page, "MCP servers");
  await shows(page, "Set in a file");
  await click(page, "Switch off");
  await shows(page, "Switched off");
  // The switch has to be remembered somewhere else, as the file is still the same to the letter.
  expect(await readFile(file, "utf8")).toBe(settings);
  await click(page, "Why can't the agent …?");
  await click(page, "Check now");
  await shows(page, "Nothing is wrong.");
  await click(page, "MCP servers");
  // Switching it on again brings the failure back, so the clean diagnosis before came from the
  // switch and not from a repaired server.
  await click(page, "Switch on");
  await shows(page, "There is no such program on this computer.");
});

test("the diagnosis finds nothing wrong with an agent that misses nothing", async () => {
  const { page } = await openServedPage();
  await click(page, "Settings");
  await click(page, "Why can't the agent …?");
  await click(page, "Check now");
  await shows(page, "Nothing is wrong.");
});

test("an agent that waits in another workspace is seen", async () => {
  const folders = [await temporaryFolder(), await temporaryFolder()];
  // Gives every folder its own flag: two folders become `--workspace a --workspace b`.
  const { page } = await openServedPage({ args: folders.flatMap((folder) => ["--workspace", folder]) });
  await ask(page, "/write note.txt text");
  await shows(page, "The agent wants to change a file");
  // The agent is left waiting for an answer while the page moves to the workspace that isn't the
  // current one. `void` drops the promise, and the wait below tells when the move is done.
  await page.evaluate(`{
    const { workspaceId } = __tidewellControl.context();
    const other = __tidewellControl.query({ id: "workspaces" }).result.find(({ id }) => id !== workspaceId);
    void __tidewellControl.execute("workspace.select", other);
  }`);
  await until("the workspace calls", () =>
    page.evaluate(`document.querySelector(".sidebar .call") !== null`),
  );
});

test("everybody can use every view, light and dark", async () => {
  const { page } = await openServedPage();
  // Puts the checker into the page as the global `axe`, which `faults` relies on. Loading the page
  // again would remove it.
  await page.evaluate(await readFile(resolve("node_modules/axe-core/axe.min.js"), "utf8"));
  expect(await faults(page)).toEqual([]);
  await ask(page, "/write plan.md Tulips");
  await shows(page, "Allow once");
  expect(await faults(page)).toEqual([]);
  await click(page, "Settings");
  await fill(page, "Host token", "host-token");
  await page.press("Enter");
  await shows(page, "Your providers");
  // The views are read from the page, so the loop visits whatever is there.
  const views = await page.evaluate(
    `[...document.querySelectorAll("[data-entry]")].map((entry) => entry.innerText)`,
  );
  // Guards the loop: with an empty list it would pass without having checked a single view.
  expect(views).toHaveLength(10);
  for (const view of Array.isArray(views) ? views : []) {
    await click(page, view);
    // The heading alone can be there before the content. Waiting until no dot is at work keeps the
    // check from judging a half-filled view.
    await until(`${view} is read`, () =>
      page.evaluate(`document.querySelector(".settings h1").innerText === ${JSON.stringify(view)}
        && !document.querySelector(".settings main [role=status] .working-dot")`),
    );
    // The view's name is compared along with its faults, so that a failure tells which view it is
    // about.
    expect([view, await faults(page)]).toEqual([view, []]);
  }
});

/** Finds obstacles for people with disabilities, in both colour schemes. */
async function faults(page: BrowserPage): Promise<unknown[]> {
  const found = [];
  for (const value of ["light", "dark"]) {
    // The page stays as it is and only its colour scheme changes, so both runs judge the same
    // content.
    await page.command("Emulation.setEmulatedMedia", { features: [{ name: "prefers-color-scheme", value }] });
    // Gives a pair for each serious or critical violation: the rule's id and the first element
    // that breaks it. Lesser ones are dropped.
    const { result } = await page.command("Runtime.evaluate", {
      // Wait for transitions, as colours in between would give wrong results.
      expression: `Promise.all(document.getAnimations().flatMap((one) => one instanceof CSSTransition ? one.finished : []))
        .then(() => axe.run(document, { resultTypes: ["violations"] }))
        .then(({ violations }) => violations
          .filter(({ impact }) => impact === "serious" || impact === "critical")
          .map(({ id, nodes }) => [id, nodes[0].html]))`,
      awaitPromise: true,
      returnByValue: true,
    });
    found.push(...result.value);
  }
  return found;
}
