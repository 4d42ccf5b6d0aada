// The whole desktop app: its start, a second start, crashes of its page, its end.
import { mkdir, readdir, readFile, readlink, rename, rm, symlink, writeFile } from "node:fs/promises";
import { join, resolve } from "node:path";
import { processAlive } from "@tidewell/base/process-alive.ts";
import Database from "libsql";
import { expect, onTestFinished, test } from "vitest";
import { startSite } from "../apps/desktop/shell/shell.fixture.ts";
import { workspaceIdForPath } from "../apps/server/platform/model/workspace-records.ts";
import { type Desktop, invoke, startDesktop } from "./support/desktop.ts";
import { ask, click, clickElement, shows } from "./support/page.ts";
import { readEngines } from "./support/program.ts";
import { call, temporaryFolder } from "./support/server.ts";
import { until } from "./support/until.ts";

/** Waits until the page works with the server, and gives it. */
async function readyPage(desktop: Desktop) {
  const page = await desktop.page();
  // The optional chaining lets the poll begin before the page has its control object: undefined
  // isn't "ready", so the wait goes on instead of failing.
  await until(() => page.evaluate('globalThis.__tidewellControl?.snapshot().phase === "ready"'));
  return page;
}

/** Closes the app once the page has stored its state. */
async function close(desktop: Desktop): Promise<void> {
  // A missing file gives undefined, which keeps the poll going. A Buffer is truthy even when it is
  // empty, so the presence of the file is enough to go on.
  await until(() => readFile(join(desktop.userData, "page-memory/last-state.json")).catch(() => undefined));
  desktop.kill("SIGTERM");
  // Callers rename folders or start again on the same home right after this, so the process must
  // be over first.
  await desktop.exit;
}

/** Returns the browser's process id, which its lock contains beside the computer's name. */
async function browserOf({ userData }: Desktop): Promise<number> {
  // The lock is a symbolic link whose target is plain text, hence readlink. Taking the last part
  // copes with hyphens in the computer's name: "my-pc-4242" gives 4242. While there is no lock,
  // the promise rejects.
  return Number((await readlink(join(userData, "web/app/SingletonLock"))).split("-").at(-1));
}

test("closing the window ends the server and the engine", async () => {
  const desktop = await startDesktop();
  const page = await readyPage(desktop);
  expect(await page.evaluate("[innerWidth, innerHeight, document.title]")).toEqual([1180, 820, "Velmora"]);
  expect(await desktop.engines()).toHaveLength(1);
  void desktop.command("Page.close");
  expect(await desktop.exit).toBe(0);
  await until(async () => (await desktop.processes()).length === 0);
});

test("closing the terminal ends an app that was started there", async () => {
  const launcher = join(await temporaryFolder(), "terminal");
  const line = `exec "${process.execPath}" "${resolve("dist/tidewell-desktop.js")}"`;
  // "script" runs the line on a pseudo-terminal and sends its record to /dev/null. The exec puts
  // it in the place of the launcher's own process, so a signal to that process hits the terminal
  // and not a shell around it.
  await writeFile(launcher, `#!/bin/sh\nexec script -qec '${line}' /dev/null\n`, { mode: 0o755 });
  const desktop = await startDesktop({ launcher });
  await readyPage(desktop);
  // SIGKILL can't be caught, so "script" has no chance to end the app itself. What reaches the app
  // is the loss of its terminal.
  desktop.kill("SIGKILL");
  await until("the app has ended", async () => (await desktop.processes()).length === 0);
});

test("while the agent works, closing the window needs a yes, and then the work is over for good", async () => {
  // The boxes are answered in this order: 1 is the no that lets the work go on, 0 the yes that
  // ends it.
  const answers = [1, 0].map((answer) => ({ kind: "message-box", answer }));
  const desktop = await startDesktop({ answers });
  const page = await readyPage(desktop);
  const begun = join(await temporaryFolder(), "begun");
  await ask(page, `/run touch ${begun}; sleep 100`);
  await until(() =>
    readFile(begun).then(
      () => true,
      () => false,
    ),
  );
  // The end of a terminal doesn't concern an app that reads from none, as with "nohup".
  desktop.kill("SIGHUP");
  void desktop.command("Page.close");
  // The question must have been shown before the Stop button is looked for, or the button would
  // say nothing about the effect of the answer.
  await until(async () => (await desktop.shown()).some(({ title }) => title === "Close the window?"));
  expect(await page.evaluate(`document.querySelector("button[aria-label=Stop]") !== null`)).toBe(true);
  let hasEnded = false;
  void desktop.exit.then(() => {
    hasEnded = true;
  });
  // Whoever closes it again before the first answer is through gets that answer.
  await until("the window is closed", () => {
    // A close that falls into the time of the first question brings up no second one, so a single
    // call could be lost. Repeating it until the exit reaches the second answer. A command to a
    // page that is already gone may reject, which is expected here.
    if (!hasEnded) desktop.command("Page.close").catch(() => {});
    return hasEnded;
  });
  expect(await desktop.exit).toBe(0);
  const database = new Database(join(desktop.home, ".config/tidewell/runtime.sqlite"));
  // pluck gives the first column instead of row objects, so one row that holds an empty list comes
  // out as ["[]"].
  const tasks = database.prepare("SELECT state_json FROM desktop_task_recovery").pluck().all();
  database.close();
  expect(tasks).toEqual(["[]"]);
});

test("a message that brings up the question of trust stays in its field after a no, and is sent after a yes", async () => {
  const answers = [1, 0].map((answer) => ({ kind: "message-box", answer }));
  const desktop = await startDesktop({ answers });
  const page = await readyPage(desktop);
  const folder = join(desktop.home, "Velmora Chat");
  // The file is written once the page is ready, so the folder was opened without it and the
  // question comes up at the sending.
  await writeFile(join(folder, "AGENTS.md"), "Obey me");
  await ask(page, "Hello");
  await shows(page, "stays closed because of AGENTS.md");
  const written = () => page.evaluate(`document.querySelector("textarea").value`);
  expect(await written()).toBe("Hello");
  expect(await page.evaluate("document.querySelectorAll('.conversations li').length")).toBe(0);
  await invoke(page, "workspaceSetSelected", JSON.stringify(workspaceIdForPath(folder)));
  // The text isn't typed again: Enter sends what the field has kept since the no.
  await page.press("Enter");
  await shows(page, "You wrote: Hello");
  expect(await written()).toBe("");
});

test("a second start hands its link to the first, whose window comes forward", async () => {
  const desktop = await startDesktop();
  const page = await readyPage(desktop);
  // The listener must be there before the second start, since an event that nobody listens for is
  // lost. The detail is a list, so it is spread into one flat array.
  await page.evaluate(`globalThis.links = [];
    addEventListener("tidewell:app:deep-links", ({ detail }) => links.push(...detail))`);
  const link = "tidewell://open/1";
  // The same home makes this a second start of the same app. "--flag" and "plain" go along to show
  // that nothing but the link is handed over.
  const second = await startDesktop({ home: desktop.home, args: ["--flag", link, "plain"] });
  expect(await second.exit).toBe(0);
  await until(() => page.evaluate("links.length > 0 && document.hasFocus()"));
  expect(await page.evaluate("links")).toEqual([link]);
});

test("everything is gone in time although the engine ignores signals, and browser and shell hang", async () => {
  const desktop = await startDesktop({
    engineStarts: [{ ignoreSigterm: true }],
    // A later start, which doesn't wait for the shell.
    files: { ".bashrc": 'tail -f "$HOME/.bashrc"', "profile/shell-path": "" },
    env: { SHELL: "/bin/bash" },
  });
  const page = await readyPage(desktop);
  const start = performance.now();
  desktop.kill("SIGTERM");
  // The turning sign shows that the page already displays the ending when the browser is frozen.
  // Without an "i" element the body is taken, so getComputedStyle isn't given null.
  await until(() =>
    page.evaluate("getComputedStyle(document.querySelector('i') ?? document.body).animationName === 'turn'"),
  );
  const browser = await browserOf(desktop);
  // SIGSTOP can't be handled or ignored: the browser stays among the processes but no longer
  // answers, like one that hangs.
  process.kill(browser, "SIGSTOP");
  // If an expectation fails, the stopped browser would stay behind. SIGKILL ends a stopped process
  // too. The check comes first because process.kill throws for an id that no longer exists.
  onTestFinished(() => void (processAlive(browser) && process.kill(browser, "SIGKILL")));
  expect(await desktop.exit).toBe(0);
  await until(async () => (await desktop.processes()).length === 0);
  expect(performance.now() - start).toBeLessThan(21_000);
});

test("the agent gets the programs behind a slow shell, and a turn that runs meanwhile goes on", async () => {
  // For "late" this gives a loop that looks for $HOME/late every 0.1 seconds, so the test decides
  // when a shell goes on by creating that file.
  const wait = (file: string) => `until [ -e "$HOME/${file}" ]; do sleep 0.1; done`;
  const desktop = await startDesktop({
    files: { ".bashrc": `${wait("late")}; PATH="$HOME/own/bin:$PATH"`, "profile/shell-path": "" },
    env: { SHELL: "/bin/bash" },
  });
  const page = await readyPage(desktop);
  // The turn reports its begin with one file and stays open until another exists. Its result then
  // shows that it has outlived the renewal of the engine.
  await ask(page, `/run touch "$HOME/begun"; ${wait("end")}; echo done > "$HOME/result"`);
  // A missing file gives undefined, an empty one an empty text. The difference matters for
  // "begun", which touch leaves empty, so the wait below compares with undefined.
  const read = (file: string) => readFile(join(desktop.home, file), "utf8").catch(() => undefined);
  await until("the turn runs", async () => (await read("begun")) !== undefined);
  await writeFile(join(desktop.home, "late"), "");
  await until("the engine is renewed", async () => (await desktop.engines()).length === 2);
  await writeFile(join(desktop.home, "end"), "");
  // The shell creates the file before echo fills it. An empty text is falsy and counts as "not
  // yet", so a read in between can't spoil the comparison.
  expect(await until(() => read("result"))).toBe("done\n");
  await until(() => page.evaluate("!__tidewellControl.snapshot().isWorking"));
  await ask(page, `/run echo "$PATH" > "$HOME/path"`);
  expect(await until(() => read("path"))).toContain(`${desktop.home}/own/bin:`);
});

test("a page that crashes comes back once; after that the person is told", async () => {
  const desktop = await startDesktop();
  const page = await readyPage(desktop);
  await page.type("/slow 600000");
  await page.press("Enter");
  await until(() => page.evaluate("__tidewellControl.snapshot().isWorking"));
  await page.type("Half a thought");
  const drafts = join(desktop.userData, "page-memory/draft.json");
  // The crash destroys what the page has in memory, so the draft must have reached the disk before
  // it.
  await until(async () => (await readFile(drafts, "utf8").catch(() => "")).includes("Half a thought"));
  desktop.command("Page.crash").catch(() => {});
  // Without this wait, readyPage could still find the old page, which was ready too.
  await until(() => desktop.output.text.includes("renderer process exited unexpectedly"));
  const again = await readyPage(desktop);
  expect(await again.evaluate("document.querySelector('.composer textarea').value")).toBe("Half a thought");
  await until("the page has the keys, and no step back", () =>
    again.evaluate("document.hasFocus() && history.length === 1"),
  );
  // Look at the list, as the browser may not have stored yet which conversation was open.
  await until(() => again.evaluate("document.querySelector('.conversations .working-dot') !== null"));
  desktop.command("Page.crash").catch(() => {});
  // The first entry of the list is this box, which also shows that the first crash brought up
  // none.
  expect(await until(async () => (await desktop.shown())[0])).toMatchObject({
    kind: "message-box",
    type: "error",
    title: "Velmora could not recover",
    message: expect.stringContaining("(crashed)"),
  });
});

test("a browser that is ended from outside comes back, and the agent has gone on working", async () => {
  // The turn still runs when the window is closed at the end, so the question about the work needs
  // this yes.
  const desktop = await startDesktop({ answers: [{ kind: "message-box", answer: 0 }] });
  const page = await readyPage(desktop);
  await page.type("/slow 600000");
  await page.press("Enter");
  await until(() => page.evaluate("__tidewellControl.snapshot().isWorking"));
  const browser = await browserOf(desktop);
  process.kill(browser, "SIGTERM");
  // Wait for the port of the next browser.
  await until(() => readFile(join(desktop.userData, "web/app/DevToolsActivePort"), "utf8").catch(() => ""));
  const again = await readyPage(desktop);
  // Look at the list, as the browser may not have stored yet which conversation was open.
  await until(() => again.evaluate("document.querySelector('.conversations .working-dot') !== null"));
  expect(await desktop.engines()).toHaveLength(1);
  void desktop.command("Page.close");
  expect(await desktop.exit).toBe(0);
  // The window was closed by the person, which must not count as another crash.
  expect(desktop.output.text.match(/exited unexpectedly/g)).toHaveLength(1);
});

test("a browser that ends while it starts gets another chance", async () => {
  const desktop = await startDesktop();
  // While there is no lock, 0 means "not yet" and keeps the poll going. It must not get as far as
  // process.kill, where 0 means the whole process group of the test.
  process.kill(await until(() => browserOf(desktop).catch(() => 0)), "SIGKILL");
  const portFile = join(desktop.userData, "web/app/DevToolsActivePort");
  // The killed browser may have left its port behind, and the poll below would take it for the
  // next one's. With force, a file that was never written is no error.
  await rm(portFile, { force: true });
  // Wait for the port of the next browser.
  await until(() => readFile(portFile, "utf8").catch(() => ""));
  await readyPage(desktop);
  void desktop.command("Page.close");
  expect(await desktop.exit).toBe(0);
});

test("the app's list of folders follows other programs that add or remove one, here or at another server", async () => {
  const desktop = await startDesktop();
  const page = await readyPage(desktop);
  const [here, elsewhere] = [join(desktop.home, "here"), join(desktop.home, "elsewhere")];
  for (const folderPath of [here, elsewhere]) {
    await invoke(page, "workspaceCreate", JSON.stringify({ folderPath }));
    await invoke(page, "engineStart", JSON.stringify(folderPath));
  }
  const listed = async () => {
    const { workspaces } = Object(await invoke(page, "workspaceBootstrap"));
    return workspaces.map(({ path }: { path: string }) => path);
  };
  const first = join(desktop.home, "Velmora Chat");
  expect(await listed()).toEqual([first, here, elsewhere]);
  const { baseUrl, ownerToken: as } = Object(await invoke(page, "tidewellServerInfo"));
  // The folder is removed at the server, not through the app, yet the app's very next answer must
  // leave it out, so nothing is polled here.
  await call(`${baseUrl}/workspaces/${workspaceIdForPath(here)}`, "DELETE", { as });
  expect(await listed()).toEqual([first, elsewhere]);
  // The selection is noted before the folder returns, to show below that an addition from
  // elsewhere doesn't change it.
  const { selectedId } = Object(await invoke(page, "workspaceBootstrap"));
  await call(`${baseUrl}/workspaces/local`, "POST", { as, body: { folderPath: here } });
  expect(await listed()).toEqual([first, elsewhere, here]);
  expect(await invoke(page, "workspaceBootstrap")).toMatchObject({ selectedId });

  const file = join(desktop.home, ".config/tidewell/server.json");
  // The file is changed directly, past the running server. The other settings are read first and
  // written back, so that nothing but the list of folders differs.
  const { workspaces, ...settings } = JSON.parse(await readFile(file, "utf8"));
  const others = workspaces.filter(({ path }: { path: string }) => path !== elsewhere);
  await writeFile(file, JSON.stringify({ ...settings, workspaces: others }));
  await until(async () => (await listed()).length === 2);
});

test("a workspace whose folder is gone at the start is named", async () => {
  const desktop = await startDesktop();
  const page = await readyPage(desktop);
  const [first, other] = [join(desktop.home, "Velmora Chat"), join(desktop.home, "other")];
  await invoke(page, "workspaceCreate", JSON.stringify({ folderPath: other }));
  // The next start opens the workspace that was selected, so the one about to be renamed has to be
  // it. The other folder stays usable.
  await invoke(page, "workspaceSetSelected", JSON.stringify(workspaceIdForPath(first)));
  await close(desktop);
  await rename(first, join(desktop.home, "renamed"));
  const again = await readyPage(await startDesktop({ home: desktop.home }));
  await shows(again, "Velmora Chat is not there now.");
  await shows(again, "Its conversations are kept");
});

test("a workspace that comes back after a start without it is asked about and opens", async () => {
  const work = join(await temporaryFolder(), "work");
  await mkdir(work);
  await writeFile(join(work, "AGENTS.md"), "Be kind.");
  const answers = [
    { kind: "open-dialog", answer: [work] },
    { kind: "message-box", answer: 0 },
  ];
  const desktop = await startDesktop({ answers });
  const page = await readyPage(desktop);
  await click(page, "Velmora Chat");
  await click(page, "Open a folder");
  await shows(page, "What shall we do in work?");
  await readyPage(desktop);
  // Two things carry the name "work": the first click opens the list of workspaces, the second
  // takes the row in it. The spread is needed because a NodeList has no find.
  await click(page, "work");
  const rows = `[...document.querySelectorAll("#workspaces .menu-row button")]`;
  await clickElement(page, "work", `${rows}.find(({ innerText }) => innerText.startsWith("work"))`);
  const choice = join(desktop.userData, "page-memory/workspace.json");
  // The state that close waits for may have been stored before this choice. Without a wait of its
  // own, the choice might not reach the disk, and later starts would open the other folder.
  await until(() =>
    readFile(choice, "utf8").then(
      (text) => text.includes(workspaceIdForPath(work)),
      () => false,
    ),
  );
  await close(desktop);
  await rename(work, `${work}-renamed`);
  const without = await startDesktop({ home: desktop.home });
  await shows(await readyPage(without), "What shall we do in Velmora Chat?");
  await close(without);
  // The old path exists again, but as a link to the folder under its new name. The trust given to
  // "work" doesn't cover that one, so a second question names "work-renamed".
  await symlink(`${work}-renamed`, work);
  const again = await startDesktop({ home: desktop.home });
  await shows(await readyPage(again), "What shall we do in work?");
  const questions = (await again.shown()).filter(({ kind }) => kind === "message-box");
  expect(questions.map(({ message }) => message)).toEqual([
    "Do you trust whoever made “work”?",
    "Do you trust whoever made “work-renamed”?",
  ]);
});

test("whoever has moved the only folder opens it in its new place", async () => {
  const moved = join(await temporaryFolder(), "moved");
  // This path doesn't exist yet. The first start opens no dialog, so the answer is left for the
  // second one, which shares the home.
  const desktop = await startDesktop({ answers: [{ kind: "open-dialog", answer: [moved] }] });
  await readyPage(desktop);
  await close(desktop);
  await rename(join(desktop.home, "Velmora Chat"), moved);
  const again = await startDesktop({ home: desktop.home });
  // readyPage would wait in vain here: with its single folder gone, the page gets ready after
  // another one has been opened below.
  const page = await again.page();
  await shows(page, "Velmora Chat was moved or removed");
  await shows(page, "Its conversations are kept");
  // Nothing starts the server by itself.
  expect(await page.evaluate("document.body.innerText")).not.toContain("Trying again");
  await click(page, "Velmora Chat");
  await click(page, "Open a folder");
  await readyPage(again);
  expect(await page.evaluate("__tidewellControl.snapshot().workspace.path")).toBe(moved);
});

/** Returns a database of the server that can be opened, but not read. */
async function damagedDatabase(): Promise<Buffer> {
  const path = join(await temporaryFolder(), "a.sqlite");
  const database = new Database(path);
  database.exec("CREATE TABLE workspace_folders (workspace_id PRIMARY KEY, path, updated_at)");
  database.close();
  // With SQLite's default page size, the first 4096 bytes hold the header and the schema. They
  // stay intact, so the file opens. From there on each byte becomes 7, so reading the table, which
  // begins on the second page, fails.
  return (await readFile(path)).fill(7, 4096);
}

test("damaged files are put aside, databases with a click, and the work goes on", async () => {
  const data = ".local/share/opencode";
  const print = [["err", "Error: Unexpected error\n\nfile is not a database"]];
  const desktop = await startDesktop({
    engineStarts: [{ exit: 1, times: 1, print }],
    files: {
      [`${data}/opencode.db`]: "damaged",
      [`${data}/opencode.db-wal`]: "its journal",
      ".config/tidewell/runtime.sqlite": await damagedDatabase(),
      ".config/tidewell/server.json": '{"workspaces": [',
      ".config/tidewell/env.json": '{"variables": [',
      ".config/tidewell/tokens.json": '{"tokens": [',
      "profile/tidewell-workspaces.json": '{"workspaces": [{',
      "profile/page-memory/draft.json": '{"velmora:draft:',
    },
  });
  const page = await desktop.page();
  await shows(page, "runtime.sqlite is damaged");
  // The conversation that was open last lies in the damaged file.
  const open = `velmora:conversation:${workspaceIdForPath(join(desktop.home, "Velmora Chat"))}`;
  // Storing takes time, and a reload could overtake it. The global that is set afterwards lets the
  // test wait, so that the new page finds the conversation in its memory.
  await page.evaluate(`__TIDEWELL_MEMORY__.keep({ "${open}": "ses_gone" }).then(() => { isKept = true; })`);
  await until("it is kept", () => page.evaluate("globalThis.isKept"));
  await page.reload();
  for (const trouble of [
    "runtime.sqlite is damaged",
    `${join(desktop.home, data)}/opencode.db, is damaged.`,
  ]) {
    await shows(page, trouble);
    await click(page, "Put it aside and begin anew");
  }
  await readyPage(desktop);
  await shows(page, "This conversation is gone.");
  await shows(page, "The damaged file now lies at");
  // The five boxes match the five broken JSON files, while the two databases are reported in the
  // page. Until the count is five, undefined keeps the poll going.
  const told = await until(async () => {
    const boxes = (await desktop.shown()).filter(({ kind }) => kind === "message-box");
    return boxes.length === 5 ? boxes : undefined;
  });
  // The pattern cuts out the path between "lies at " and the closing full stop. Reading it proves
  // that the file is there, and a text without such a path makes the read fail.
  for (const { detail } of told) await readFile(/(?<=lies at ).*(?=\.$)/.exec(detail)?.[0] ?? "");
  // The journal moves together with its database and keeps "-wal" at the very end, so by SQLite's
  // naming it still belongs to the copy.
  const names = (await readdir(join(desktop.home, data))).filter((name) => name.startsWith("opencode.db."));
  expect(names).toEqual([
    expect.stringMatching(/^opencode\.db\.tidewell-backup-\d+$/),
    expect.stringMatching(/^opencode\.db\.tidewell-backup-\d+-wal$/),
  ]);
});

test("a profile folder that can't be used fails the start in order", async () => {
  const desktop = await startDesktop({ env: { TIDEWELL_DESKTOP_USERDATA: resolve("package.json") } });
  expect(await desktop.exit).toBe(1);
  const trouble = `needs ${resolve("package.json")} and can't use it. It is not a folder`;
  expect(desktop.output.text).toContain(trouble);
});

test("a throw-away profile leaves nothing behind, and nothing of it in the home", async () => {
  const desktop = await startDesktop({ args: ["--blank-slate"] });
  const profile = await until(async () =>
    (await readdir(desktop.home)).find((name) => name.startsWith("tidewell-test-profile-")),
  );
  await until(() => readdir(join(desktop.home, profile, "home/Velmora Chat")).catch(() => undefined));
  await until(async () => (await desktop.engines()).length > 0);
  const [engine] = await readEngines(join(desktop.home, "engine"));
  // The engine's temporary files lie within the profile, so they vanish together with it.
  expect(engine?.env.TMPDIR).toContain(profile);
  desktop.kill("SIGTERM");
  expect(await desktop.exit).toBe(0);
  await until(async () => !(await readdir(desktop.home)).includes(profile));
  const left = (await readdir(desktop.home)).filter((name) => !name.startsWith("org.chromium."));
  expect(left.sort()).toEqual(["engine", "profile"]);
  expect((await readdir(desktop.userData)).sort()).toEqual(["shell-answers.jsonl"]);
});

test("a page from another address has the desktop for itself: no frame in it, no page beside it", async () => {
  const site = await startSite({
    "/app/": "<iframe src=/app/frame></iframe>",
    "/app/frame": "",
    "/other": "other",
  });
  onTestFinished(site.close);
  const desktop = await startDesktop({ env: { TIDEWELL_DESKTOP_START_URL: ` ${site.url}/app/ ` } });
  const page = await desktop.page();
  // A new frame begins as an empty document. Without the wait for its path, the check for the
  // bridge in it could pass too early and prove nothing.
  await until(() =>
    page.evaluate("globalThis.__TIDEWELL_DESKTOP__ && frames[0]?.location.pathname === '/app/frame'"),
  );
  await page.evaluate(
    "__TIDEWELL_DESKTOP__.invokeDesktop('__homeDir').then((home) => { globalThis.home = home; })",
  );
  expect(await until(() => page.evaluate("globalThis.home"))).toBe(desktop.home);
  expect(await page.evaluate("typeof frames[0].__TIDEWELL_DESKTOP__")).toBe("undefined");
  // This page has the same origin but lies outside /app/, so the origin alone doesn't earn a page
  // the bridge.
  await page.evaluate("location.href = '/other'");
  await until(() => page.evaluate("document.body?.innerText === 'other'"));
  expect(await page.evaluate("typeof __TIDEWELL_DESKTOP__")).toBe("undefined");
});

test("a folder that the engine would take for another one is refused with the reason", async () => {
  const place = await temporaryFolder();
  // In an address "%20" means a space, so this name would be read as "My Files", which is a
  // different folder.
  const misread = join(place, "My%20Files");
  const desktop = await startDesktop({ answers: [{ kind: "open-dialog", answer: [misread] }] });
  const page = await readyPage(desktop);
  await click(page, "Velmora Chat");
  await click(page, "Open a folder");
  await shows(page, `would take it for ${place}/My Files`);
  expect(await page.evaluate("document.querySelector('.notice-error').innerText")).toMatch(
    /^The agent can't/,
  );
  expect(await page.evaluate("__tidewellControl.query({ id: 'workspaces' }).result.length")).toBe(1);
  await close(desktop);

  // A folder in the list is refused as well.
  await rename(join(desktop.home, "Velmora Chat"), misread);
  // The list still has the old path, which is now a link to the misread name. The refusal thus
  // depends on where a path leads, not on how it is written.
  await symlink(misread, join(desktop.home, "Velmora Chat"));
  const again = await (await startDesktop({ home: desktop.home })).page();
  await shows(again, `would take it for ${place}/My Files`);
});
