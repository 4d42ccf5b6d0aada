// A fresh start of the whole app: what goes, what stays, and that the app comes back.
import { spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import { existsSync } from "node:fs";
import { appendFile, cp, mkdir, readdir, readFile, rm, symlink, writeFile } from "node:fs/promises";
import { createServer } from "node:http";
import { dirname, join, resolve } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { ICON_SIZES } from "../apps/desktop/maintenance/linux-desktop-integration/integration.ts";
import type { BrowserPage } from "./support/browser.ts";
import { type Desktop, startDesktop } from "./support/desktop.ts";
import { startProgram } from "./support/program.ts";
import { temporaryFolder } from "./support/server.ts";
import { until } from "./support/until.ts";

/**
 * The phase goes through JSON.stringify, so "ready" arrives in the page as a quoted literal. Until
 * the page has set up its control object, the optional chaining makes the comparison false instead
 * of raising an error, and the poll goes on.
 */
const isIn = (page: BrowserPage, phase: string) =>
  until(() => page.evaluate(`globalThis.__tidewellControl?.snapshot().phase === ${JSON.stringify(phase)}`));

/**
 * Returns the answer of one member of the bridge. Waits for it in one request, as the app may end right after the
 * answer.
 */
async function ask(page: BrowserPage, call: string): Promise<unknown> {
  // Both outcomes become a plain object, since the result crosses to the test by value and an
  // Error would lose its message on that way. A call that resolves to 5 arrives as { value: 5 },
  // one that rejects as { error: "Error: busy" }.
  const { result } = await page.command("Runtime.evaluate", {
    expression: `__TIDEWELL_DESKTOP__.${call}.then((value) => ({ value }), (error) => ({ error: String(error) }))`,
    awaitPromise: true,
    returnByValue: true,
  });
  if (result.value.error) throw new Error(result.value.error);
  return result.value.value;
}

/** Leaves out timeouts, which may happen on a busy computer. */
const withoutDelays = (errors: unknown) =>
  [errors].flat().filter((error) => !/timed out/.test(Object(error).message));

/**
 * The receipt must be read before the app ends, so the order is fixed: ask, wait for the old
 * process to end with code 0, then wait for the new one. Pages from before the call belong to the
 * ended process; callers fetch a new one with desktop.page().
 */
async function beginAnew(desktop: Desktop): Promise<Record<string, unknown>> {
  const receipt = Object(await ask(await desktop.page(), "nuke.execute()"));
  expect(await desktop.exit).toBe(0);
  await desktop.restarted();
  return receipt;
}

test("the workspace and other programs' files stay, logins go, and the app is back and asks for a folder", async () => {
  // Used twice: as files that exist at the start, and as the list of texts that must be the same
  // at the end. Some lie right beside things that go: Documents/letter.txt is in the folder given
  // as TIDEWELL_DATA_DIR, so removing that folder as a whole would fail the test.
  const kept = {
    "garden/plan.md": "Tulips",
    "garden/.opencode/skills/prune/SKILL.md": "Prune",
    "garden/.opencode/tidewell/outbox/result.md": "Result",
    ".claude/skills/mine/SKILL.md": "Mine",
    ".config/other/settings": "Other",
    "Documents/letter.txt": "Dear",
    "letter.txt": "Dear",
  };
  const bootstrap = ".config/tidewell/desktop-bootstrap.json";
  const login = ".local/share/opencode/auth.json";
  const desktop = await startDesktop({
    hasUsualProfile: true,
    // Stores beside the person's own files, with paths relative to the folder in which the app starts.
    env: { TIDEWELL_ENV_STORE: "env.json", TIDEWELL_DATA_DIR: "Documents" },
    files: {
      ...kept,
      "env.json": '{ "schemaVersion": 1, "variables": [] }',
      [bootstrap]: JSON.stringify({
        baseUrl: "https://cloud.example",
        brandAppName: "Garden",
        claimLinks: ["secret"],
      }),
      [login]: "secret",
    },
  });
  const at = (path: string) => join(desktop.home, path);
  const page = await desktop.page();
  await isIn(page, "no-folder");
  // The folder has a skill, so the app asks whether to trust it.
  const answers = [
    { kind: "open-dialog", answer: [at("garden")] },
    { kind: "message-box", answer: 0 },
  ];
  // One JSON object per line, in the order of the questions. They are written before the click, as
  // the click leads to both dialogs.
  const lines = answers.map((answer) => `${JSON.stringify(answer)}\n`).join("");
  await appendFile(join(desktop.userData, "shell-answers.jsonl"), lines);
  await page.evaluate("document.querySelector('main button, button').click()");
  await isIn(page, "ready");

  const { errors, ...receipt } = await beginAnew(desktop);
  expect(withoutDelays(errors)).toEqual([]);
  expect(receipt).toMatchObject({
    preservedBootstrap: true,
    relaunchMode: "cleanup_worker",
  });
  await isIn(await desktop.page(), "no-folder");
  for (const [path, text] of Object.entries(kept)) expect(await readFile(at(path), "utf8")).toBe(text);
  // toEqual compares the whole object, so a claimLinks that survived would fail here. writtenAt
  // differs from run to run, so only its type counts.
  expect(JSON.parse(await readFile(at(bootstrap), "utf8"))).toEqual({
    baseUrl: "https://cloud.example",
    requireSignin: false,
    brandAppName: "Garden",
    writtenAt: expect.any(String),
  });
  expect([login, "env.json"].filter((path) => existsSync(at(path)))).toEqual([]);
});

test("a throw-away profile makes way for another one", async () => {
  const desktop = await startDesktop({ args: ["--blank-slate"] });
  /** The folder of the window's browser profile. */
  const window = join(desktop.userData, "web");
  // Waits for a profile folder whose name differs from the one before, then points the fixed path
  // of the browser profile at it. Without the comparison with before, the second call could return
  // the first profile, which may still exist then.
  const nextProfile = async (before = "") => {
    const isNew = (name: string) => name.startsWith("tidewell-test-profile-") && name !== before;
    const name = String(await until(async () => (await readdir(desktop.home)).find(isNew)));
    await rm(window, { force: true });
    await symlink(join(desktop.home, name, "desktop/user-data/web"), window);
    return name;
  };
  const first = await nextProfile();
  await isIn(await desktop.page(), "ready");
  await ask(await desktop.page(), "nuke.execute()");
  expect(await desktop.exit).toBe(0);
  const second = await nextProfile(first);
  await desktop.restarted();
  await isIn(await desktop.page(), "ready");
  await until(async () => !(await readdir(desktop.home)).includes(first));
  expect(existsSync(join(desktop.home, second, "home/Velmora Chat"))).toBe(true);
});

test("no file tells any more what was written, visited and stored", async () => {
  // The marker is in title and body, so it can reach both the history and the cache. The long
  // max-age lets the browser keep the response on disk.
  const site = createServer((_, response) => {
    response.writeHead(200, { "content-type": "text/html", "cache-control": "max-age=99999" });
    response.end("<title>MARKER</title>MARKER".padEnd(5000));
  }).listen(0, "127.0.0.1");
  // close() alone waits for connections that are still open, so those are cut too.
  onTestFinished(() => void site.close().closeAllConnections());
  // Port 0 lets the system choose a free port, which site.address() tells only once the server
  // listens.
  await once(site, "listening");
  // Without this variable, the engine keeps its conversations at its usual place.
  const desktop = await startDesktop({ hasUsualProfile: true, env: { DEV_ENGINE_DIR: "" } });
  const page = await desktop.page();
  await isIn(page, "ready");
  const { baseUrl, ownerToken, hostToken } = Object(await ask(page, 'invokeDesktop("tidewellServerInfo")'));
  const call = async (method: string, path: string, body: unknown) => {
    const headers = {
      authorization: `Bearer ${ownerToken}`,
      "x-tidewell-host-token": hostToken,
      "content-type": "application/json",
    };
    const answer = await fetch(baseUrl + path, { method, headers, body: JSON.stringify(body) });
    expect([path, answer.ok]).toEqual([path, true]);
    return answer.text();
  };
  await call("PUT", "/env", { key: "SHOP_API_KEY", value: "MARKER" });
  const { id } = JSON.parse(await call("POST", "/opencode/session", {}));
  await call("POST", `/opencode/session/${id}/message`, { parts: [{ type: "text", text: "MARKER" }] });
  await ask(page, `browser.createTab("http://127.0.0.1:${Object(site.address()).port}/")`);
  // Searches the files below the home, binary ones as text (-a), and returns only the names of
  // those that match (-l). Without a match grep ends with code 1, which spawnSync does not throw,
  // so the result is an empty string.
  const marked = () =>
    spawnSync("grep", ["-rlaE", "MARKER|SHOP_API_KEY", desktop.home], { encoding: "utf8" }).stdout;
  // The marker must first be seen in each of the three places. Otherwise the empty result at the
  // end would also come from an app that never stored anything.
  for (const place of [".config/tidewell/env.json", "dev-engine/sessions", "Cache_Data"])
    await until(() => marked().includes(place));
  await beginAnew(desktop);
  await isIn(await desktop.page(), "ready");
  expect(marked()).toBe("");
});

test.each([
  // As `npm run desktop` does.
  ["from its source tree", { launcher: process.execPath, args: [resolve("scripts/desktop.mjs")] }],
  ["with development data", { env: { TIDEWELL_DEV_MODE: "1" } }],
])("an app that was started %s comes back in the same profile", async (_, options) => {
  const desktop = await startDesktop({ ...options, hasUsualProfile: true });
  await isIn(await desktop.page(), "ready");
  expect(await beginAnew(desktop)).toMatchObject({ relaunchMode: "cleanup_worker" });
  await isIn(await desktop.page(), "ready");
});

test("nothing goes while another server works with the same files", async () => {
  const desktop = await startDesktop({ hasUsualProfile: true });
  const page = await desktop.page();
  await isIn(page, "ready");
  const config = join(desktop.home, ".config");
  const other = await startProgram({
    home: desktop.home,
    env: { XDG_CONFIG_HOME: config },
    args: ["--config", join(config, "tidewell/server.json"), "--workspace", join(desktop.home, "work")],
  });
  // The refusal names the process that holds the files, so the id must be that of the other
  // server.
  await expect(ask(page, "nuke.execute()")).rejects.toThrow(`(process ${other.pid}). End it first.`);
  expect(existsSync(join(config, "tidewell/runtime.sqlite"))).toBe(true);
  other.kill("SIGTERM");
  // The end must be awaited: a server that is still shutting down could make the next attempt fail
  // in the same way.
  await other.exit;
  // A fresh start must also work with an unreadable configuration, as it is then the way out.
  await writeFile(join(config, "tidewell/server.json"), "{");
  expect(await beginAnew(desktop)).toMatchObject({ relaunchMode: "cleanup_worker" });
  await isIn(await desktop.page(), "ready");
});

/** Makes a copy of the app that is a single file. It unpacks itself at its start, and cleans up when it ends. */
async function packageApp(home: string): Promise<string> {
  const parts = join(home, "parts");
  const skipped = /\.map$/;
  await cp("dist", join(parts, "program"), { recursive: true, filter: (path) => !skipped.test(path) });
  await cp("apps/page/dist", join(parts, "app-dist"), { recursive: true });
  await writeFile(join(parts, "package.json"), '{ "type": "module", "version": "1.2.3" }');
  await symlink(resolve("node_modules"), join(parts, "node_modules"));
  await mkdir(join(parts, "icons/linux"), { recursive: true });
  for (const size of ICON_SIZES) await writeFile(join(parts, `icons/linux/${size}x${size}.png`), `${size}`);
  // Spaces, $ and & have a meaning in shells and desktop entries, so a start without proper
  // quoting would miss this path.
  const program = join(home, "My $apps & more/Velmora 1.AppImage");
  await mkdir(dirname(program));
  // Each start copies the parts to a new folder, runs the app from there and removes the folder
  // afterwards. The app therefore has to come back by the path in APPIMAGE, as the folder it ran
  // from is gone. The exit code is saved before rm, which would overwrite $?.
  await writeFile(
    program,
    `#!/bin/sh
mount=$(mktemp -d "${home}/mount.XXXXXX")
cp -a "${parts}/." "$mount"
APPIMAGE="$0" "${process.execPath}" "$mount/program/tidewell-desktop.js" "$@"
status=$?
rm -rf "$mount"
exit $status
`,
    { mode: 0o755 },
  );
  return program;
}

test("a copy that is one file gets a launcher that opens it and its links, and comes back from where it lies", async () => {
  const packages = await temporaryFolder();
  const program = await packageApp(packages);
  // Another program already handles the links. It shows later that removing the integration hands
  // them back: the status then names other.desktop.
  const foreign =
    "[Desktop Entry]\nType=Application\nName=Other\nExec=true %u\nMimeType=x-scheme-handler/tidewell;\n";
  const desktop = await startDesktop({
    launcher: program,
    hasUsualProfile: true,
    files: {
      ".local/share/applications/other.desktop": foreign,
      ".config/mimeapps.list": "[Default Applications]\nx-scheme-handler/tidewell=other.desktop;\n",
    },
  });
  const page = await desktop.page();
  await isIn(page, "ready");
  const command = (name: string) => ask(page, `invokeDesktop("${name}")`);
  expect(await command("desktopIntegrationInstall")).toMatchObject({
    ok: true,
    status: { state: "integrated" },
  });

  // Open a link as the desktop does.
  await page.evaluate(`globalThis.links = [];
    addEventListener("tidewell:app:deep-links", ({ detail }) => links.push(...detail))`);
  const entry = join(desktop.home, ".local/share/applications/com.marblefinch.tidewell.desktop");
  // Starts the app through the installed entry, so its quoted path and the passing of the link are
  // both tested. The second process ends with code 0, and the link turns up in the page of the
  // first.
  const second = spawn("gio", ["launch", entry, "tidewell://open/1"], {
    env: { PATH: process.env.PATH, HOME: desktop.home, TMPDIR: desktop.home },
    stdio: "ignore",
  });
  expect(await once(second, "exit")).toEqual([0, null]);
  await until(() => page.evaluate("links.length > 0"));
  expect(await page.evaluate("links")).toEqual(["tidewell://open/1"]);

  expect(await command("desktopIntegrationRemove")).toMatchObject({
    ok: true,
    status: { state: "not_integrated", handlerDesktopId: "other.desktop" },
  });
  const { errors, ...receipt } = await beginAnew(desktop);
  expect(withoutDelays(errors)).toEqual([]);
  expect(receipt).toMatchObject({ relaunchMode: "cleanup_worker" });
  await isIn(await desktop.page(), "ready");
  // The clean-up also removes its own program.
  await until(
    async () => !(await readdir(desktop.home)).some((name) => name.startsWith("tidewell-nuke-worker-")),
  );
});
