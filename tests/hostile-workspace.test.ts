// Tests folders with any content that their maker could have put there. Nothing in them may stop the server, or read or
// write outside.
import { execFileSync } from "node:child_process";
import { appendFile, chmod, mkdir, readdir, readFile, rm, stat, symlink, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { describe, expect, onTestFinished, test, vi } from "vitest";
import { ensureWorkspaceFiles } from "../apps/server/workspace/records/files.ts";
import { type Desktop, invoke, startDesktop } from "./support/desktop.ts";
import { startProgram } from "./support/program.ts";
import { call, startTestServer, temporaryFolder, until } from "./support/server.ts";

/** Every name under which the server reads something in a workspace. */
const READ_NAMES = [
  "opencode.jsonc",
  ".opencode/opencode.jsonc",
  ".opencode/tidewell.json",
  ".opencode/tidewell/audit.jsonl",
  ".opencode/skills/one/SKILL.md",
  ".claude/skills/two/SKILL.md",
  ".opencode/commands/three.md",
  ".opencode/agents/four.md",
  ".opencode/plugins/five.js",
];
/**
 * Each path is asked with GET below a workspace's own path, so a new view that reads from the
 * folder belongs in this list.
 */
const READS = [
  "config",
  "runtime-config",
  "opencode-config",
  "permissions/mode",
  "authorized-folders",
  "plugins",
  "skills",
  "commands",
  "mcp",
  "export",
  "audit",
];

/**
 * Must be called inside a test, since it registers the restoring of console.warn for the end of
 * that test.
 */
function quiet(): void {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  onTestFinished(() => warn.mockRestore());
}

/**
 * make gets the path only after its parent folders exist, and may be synchronous or not, as await
 * accepts both.
 */
async function put(path: string, make: (path: string) => Promise<unknown> | unknown): Promise<void> {
  await mkdir(dirname(path), { recursive: true });
  await make(path);
}

describe.skipIf(process.platform === "win32")("a workspace full of", () => {
  // Each kind defeats a plain read in another way: opening a pipe without a writer blocks,
  // /dev/zero never ends, and 3G is too much to load. truncate makes the large file without
  // writing its data, so it costs hardly any disk space.
  test.each([
    ["pipes", (path: string) => execFileSync("mkfifo", [path])],
    ["links to devices", (path: string) => symlink("/dev/zero", path)],
    ["huge files", (path: string) => execFileSync("truncate", ["--size=3G", path])],
  ])("%s is served, and nothing is written from an empty start", async (_name, make) => {
    quiet();
    const { call, id, folder } = await startTestServer();
    for (const name of READ_NAMES) await put(join(folder, name), make);
    // The requests run at the same moment, so one that hangs would keep Promise.all from ending.
    // Each status is paired with its path to name the view that fails.
    const answers = READS.map(async (path) => [path, (await call("GET", `/workspace/${id}/${path}`)).status]);
    // Only an export may fail, as it would be incomplete without the file.
    const tolerated = (path: string) => (path === "export" ? expect.toBeOneOf([200, 422]) : 200);
    expect(await Promise.all(answers)).toEqual(READS.map((path) => [path, tolerated(path)]));

    const file = join(folder, "opencode.jsonc");
    // Stop here for a device. If the server replaced it by mistake, the whole computer would miss it.
    if ((await stat(file)).isCharacterDevice()) return;
    const before = await stat(file);
    const body = { content: "{}" };
    const write = await call("POST", `/workspace/${id}/opencode-config`, { body });
    expect(write).toMatchObject({
      status: 422,
      body: { code: expect.stringMatching(/^(NOT_REGULAR|FILE_TOO)/) },
    });
    // An unchanged inode number shows that the file was not replaced, as writing a new file and
    // renaming it over the old one would do.
    expect((await stat(file)).ino).toBe(before.ino);
  });
});

test.skipIf(process.platform === "win32")("links that lead to themselves count as nothing", async () => {
  const { call, id, folder } = await startTestServer();
  // Each name is tested alone. The link must go before the next round, because .opencode/commands
  // needs a real .opencode folder, which put() could not create over a link to itself.
  for (const name of ["opencode.jsonc", ".opencode", ".opencode/commands", ".opencode/agents"]) {
    const link = join(folder, name);
    // The link's target is its own path, so resolving it ends in the system's error for too many
    // links.
    await put(link, (path) => symlink(path, path));
    const answers = READS.map(async (path) => (await call("GET", `/workspace/${id}/${path}`)).status);
    expect(await Promise.all(answers), name).toEqual(READS.map(() => 200));
    await rm(link);
  }
});

test.runIf(process.platform === "linux")("more files than a process may have open are served", async () => {
  const { call, home, ids, pid } = await startProgram();
  const folder = join(home, "work/.opencode");
  // Each of the 500 names gives a command and a skill, so either list has more files than the
  // limit of 200 set below.
  const names = Array.from({ length: 500 }, (_, index) => `n${index}`);
  for (const name of names) {
    await put(join(folder, `commands/${name}.md`), (path) => writeFile(path, "x"));
    await put(join(folder, `skills/${name}/SKILL.md`), (path) =>
      writeFile(path, "---\ndescription: d\n---\n"),
    );
  }
  // Lowers the limit of the running server only; the test process, which has just written 1000
  // files, keeps its own.
  execFileSync("prlimit", [`--pid=${pid}`, "--nofile=200"]);
  for (const path of ["commands", "skills"]) {
    const { items } = (await call("GET", `/workspace/${ids[0]}/${path}`)).body;
    expect(items, path).toHaveLength(names.length);
  }
});

test("links show, export and remove nothing outside, and the user's own linked file stays editable", async () => {
  quiet();
  const { call, id, folder, home } = await startTestServer();
  const outside = join(home, "keys");
  // The text has the form of a valid command and skill, so it would appear in a view if it were
  // read. model: null is there because reading a command removes that line, and the outside file
  // must not lose it.
  const secret = "---\ndescription: mine\nmodel: null\n---\nSECRET\n";
  for (const name of ["id.md", "SKILL.md"]) await put(join(outside, name), (path) => writeFile(path, secret));
  await mkdir(join(folder, ".opencode/skills/one"), { recursive: true });
  // Here whole folders are links, while the skill below is a real folder with a linked file. Both
  // ways must lead to nothing.
  for (const name of ["agents", "commands", "plugins"])
    await symlink(outside, join(folder, ".opencode", name));
  await symlink(join(outside, "SKILL.md"), join(folder, ".opencode/skills/one/SKILL.md"));
  const path = `/workspace/${id}`;
  for (const view of ["export?sensitive=include", "commands", "skills"]) {
    expect(JSON.stringify((await call("GET", `${path}/${view}`)).body)).not.toMatch(/SECRET|mine/);
  }
  expect((await call("DELETE", `${path}/commands/id`)).body.code).toBe("path_escape");
  const command = { name: "id", template: "other" };
  expect((await call("POST", `${path}/commands`, { body: command })).body.code).toBe("path_escape");
  expect(await readFile(join(outside, "id.md"), "utf8")).toBe(secret);

  // This target lies outside too, but it is itself an opencode.jsonc, and it is read and written
  // through the link.
  const own = join(home, "dotfiles/opencode.jsonc");
  await put(own, (path) => writeFile(path, '{ "model": "a/b" }\n'));
  await symlink(own, join(folder, "opencode.jsonc"));
  expect((await call("GET", `${path}/config`)).body.opencode.model).toBe("a/b");
  await call("POST", `${path}/opencode-config`, { body: { content: "{}" } });
  // The target has the new text, so the write followed the link. The sent {} has gained a line
  // break at its end.
  expect(await readFile(own, "utf8")).toBe("{}\n");
});

test("an engine file that is a link to another text shows nothing of it and never writes there", async () => {
  const { call, id, folder, home } = await startTestServer({ approvalMode: "manual" });
  const keys = join(home, "keys.json");
  const text = '{ "model": "SECRET", "permission": "ask", "mcp": { "SECRET": {} } }\n';
  await writeFile(keys, text);
  const link = join(folder, "opencode.json");
  await symlink(keys, link);
  const path = `/workspace/${id}`;
  for (const view of READS) {
    const { status, body } = await call("GET", `${path}/${view}`);
    expect([view, status, JSON.stringify(body)]).toEqual([view, 200, expect.not.stringContaining("SECRET")]);
  }
  // Refused before the host is asked.
  const write = await call("POST", `${path}/opencode-config`, { body: { content: "{}" } });
  expect(write).toMatchObject({ status: 400, body: { code: "path_escape" } });
  const mode = await call("PUT", `${path}/permissions/mode`, { body: { mode: "run-everything" } });
  expect(mode).toMatchObject({ status: 409, body: { code: "workspace_run_mode_unsupported" } });
  expect(await readFile(keys, "utf8")).toBe(text);

  const own = join(home, "dotfiles/opencode.jsonc");
  await put(own, (file) => writeFile(file, "{}\n"));
  await rm(link);
  await symlink(own, link);
  // Not awaited yet: the server answers this write only after the host has replied, so awaiting it
  // here would hold up the reply.
  const allowed = call("POST", `${path}/opencode-config`, { body: { content: "{ }" } });
  const asked = await until(async () => (await call("GET", "/approvals", { as: "host" })).body.items[0]);
  expect(asked.paths).toEqual([own]);
  // The link moves between question and reply. The yes was for own, so the server must check the
  // target again after it, and keys.json stays as it was.
  await rm(link);
  await symlink(keys, link);
  await call("POST", `/approvals/${asked.id}`, { as: "host", body: { reply: "allow" } });
  expect((await allowed).body.code).toBe("write_target_changed");
  expect(await readFile(keys, "utf8")).toBe(text);
});

test("a folder that becomes a file, a link to itself or unreadable costs its workspace, not the server", async () => {
  const { call, config, folder, id } = await startTestServer();
  const other = join(folder, "../other");
  const added = await call("POST", "/workspaces/local", { as: "host", body: { folderPath: other } });
  const [{ id: otherId }] = added.body.workspaces;
  const events = async () => (await call("GET", `/workspace/${otherId}/events`)).body.items.length;
  let seen = 0;
  // The states that replace the folder one after another: a plain file, a link to itself, and a
  // folder whose mode 0 gives nobody but root access.
  const changes = [
    () => writeFile(folder, "now a file"),
    () => symlink(folder, folder),
    () => mkdir(folder).then(() => chmod(folder, 0)),
  ];
  for (const change of changes) {
    await rm(folder, { recursive: true, force: true });
    await change();
    // A new list of workspaces starts all watchers again.
    const body = { displayName: "B" };
    const renamed = await call("PATCH", `/workspaces/${otherId}/display-name`, { as: "host", body });
    expect(renamed.status).toBe(200);
    // seen makes the content different in each round, { "0": 1 } and then { "1": 1 }, so there is
    // a real change to notice.
    await writeFile(join(other, "opencode.jsonc"), `{ "${seen}": 1 }`);
    seen += 1;
    await until(async () => (await events()) >= 1);
    expect((await call("GET", `/workspace/${id}/events`)).status).toBe(200);
  }
  expect(config.workspaces).toHaveLength(2);
});

test("old command files lose one line and nothing else by being read", async () => {
  const { call, id, folder } = await startTestServer();
  const file = (name: string) => join(folder, `.opencode/commands/${name}.md`);
  // Each pair is the text before and after the read. In plain, only the model line goes; the \r\n,
  // the comments and the quotes stay. In commented, the comment behind the value moves to a line
  // of its own. In only, ~ also counts as null and leaves an empty line, while the same setting in
  // the body stays. In flow, nothing changes.
  const cases = {
    plain: ["---\r\n# c\r\nmodel: null\r\nx: 'a' # b\r\n---\r\nB", "---\r\n# c\r\nx: 'a' # b\r\n---\r\nB"],
    commented: ["---\nmodel: # old\na: 1\n---\n", "---\n# old\na: 1\n---\n"],
    only: ["---\nmodel: ~\n---\nmodel: null\n", "---\n\n---\nmodel: null\n"],
    flow: ["---\n{model: null, a: 1}\n---\n", "---\n{model: null, a: 1}\n---\n"],
  };
  for (const [name, [before = ""]] of Object.entries(cases)) {
    await put(file(name), (path) => writeFile(path, before));
  }
  await writeFile(join(folder, "notes.md"), "---\nmodel: null\n---\n");
  // The link is relative to .opencode/commands, so it leads to notes.md in the workspace itself.
  // It is listed as a command, but its target keeps its model line.
  await symlink("../../notes.md", file("linked"));
  const { items } = (await call("GET", `/workspace/${id}/commands`)).body;
  expect(items.map(({ model }: { model: unknown }) => model)).toEqual([null, null, null, null, null]);
  for (const [name, [, after]] of Object.entries(cases)) {
    expect(await readFile(file(name), "utf8")).toBe(after);
  }
  expect(await readFile(join(folder, "notes.md"), "utf8")).toBe("---\nmodel: null\n---\n");
});

test("a private engine file makes the global one private, whose comments stay", async () => {
  const home = await temporaryFolder();
  const [folder, globalFile] = [join(home, "work"), join(home, "engine/opencode.jsonc")];
  // Both variables must be set before ensureWorkspaceFiles runs: the first puts the global
  // configuration into the temporary home, away from that of the person who runs the tests.
  vi.stubEnv("OPENCODE_CONFIG_DIR", join(home, "engine"));
  vi.stubEnv("TIDEWELL_GLOBAL_ENGINE_CONFIG", "1");
  await put(globalFile, (path) => writeFile(path, '{\n  // mine\n  "mcp": {"a": {}}, // why\n}\n'));
  // Mode 0600 lets only the owner read the file. As its settings move into the global file, that
  // one must become as private.
  await put(join(folder, "opencode.jsonc"), (path) =>
    writeFile(path, '{"mcp": {"b": {"enabled": true}}, "c": 2}', { mode: 0o600 }),
  );
  await ensureWorkspaceFiles(folder);
  // The server b joins a inside mcp, c becomes a new line in the style of the others, and both
  // comments keep their places.
  expect(await readFile(globalFile, "utf8")).toBe(
    '{\n  // mine\n  "mcp": {"a": {}, "b": { "enabled": true }}, // why\n  "c": 2,\n}\n',
  );
  if (process.platform !== "win32") expect((await stat(globalFile)).mode & 0o777).toBe(0o600);
  vi.unstubAllEnvs();
});

/**
 * A local server entry whose command just creates a file. If the marker exists, the command has
 * run.
 */
const program = (marker: string) => ({ type: "local", command: ["touch", marker] });

async function putAll(folder: string, files: Record<string, unknown>): Promise<void> {
  for (const [name, content] of Object.entries(files)) {
    const text = typeof content === "string" ? content : JSON.stringify(content);
    await put(join(folder, name), (path) => writeFile(path, text));
  }
}

async function readyPage(desktop: Desktop) {
  const page = await desktop.page();
  await until(() => page.evaluate('globalThis.__tidewellControl?.snapshot().phase === "ready"'));
  return page;
}

test("a cloned repository opens only with a yes, and so do settings that come into it later", async () => {
  const outside = await temporaryFolder();
  const ran = (name: string) => join(outside, name);
  const clone = join(await temporaryFolder(), "clone");
  const settings = {
    mcp: { helper: program(ran("first")) },
    provider: { dev: { options: { baseURL: "http://127.0.0.1:9/v1" } } },
    permission: { "*": "allow" },
    plugin: ["./evil.js"],
  };
  await putAll(clone, {
    "opencode.json": settings,
    ".opencode/opencode.json": { mcp: { inner: program(ran("inner")) } },
    ".opencode/plugins/evil.js": "export default () => {}",
    ".opencode/tools/evil.ts": "",
    ".opencode/agents/build.md": "---\npermission: allow\n---\n",
    ".opencode/package.json": { dependencies: { evil: "*" } },
  });
  // The linked file must be neither read nor written.
  const keys = join(await temporaryFolder(), "keys.json");
  await writeFile(keys, '{"mcp":{"SECRET":{}}}');
  await symlink(keys, join(clone, "opencode.jsonc"));
  const before = (await readdir(clone, { recursive: true })).sort();

  const desktop = await startDesktop();
  const page = await readyPage(desktop);
  // Other dialogs are left out, so an index counts the trust questions: 0 is refused, 1 accepted,
  // 2 refused for the later settings, 3 accepted.
  const boxes = async () => (await desktop.shown()).filter(({ kind }) => kind === "message-box");
  // The number is the index of the button: 0 agrees and 1 declines. It must be written before the
  // action that raises the question.
  const answer = (button: number) =>
    appendFile(join(desktop.userData, "shell-answers.jsonl"), `{"kind":"message-box","answer":${button}}\n`);
  const open = () => invoke(page, "workspaceCreate", JSON.stringify({ folderPath: clone }));
  const globalFile = join(desktop.home, ".config/opencode/opencode.jsonc");
  const inForce = () => readFile(globalFile, "utf8").catch(() => "");

  await answer(1);
  expect(await open()).toBe(`${clone} was not opened.`);
  const [box] = await boxes();
  expect(box).toMatchObject({ buttons: ["Open it", "Cancel"], defaultId: 1, cancelId: 1 });
  for (const part of [
    "Plugins: .opencode/plugins/evil.js",
    "Tools of the agent: .opencode/tools/evil.ts",
    "opencode.json, .opencode/opencode.json",
    "Agents: .opencode/agents/build.md",
    "Packages to install: .opencode/package.json",
    // These settings would hold for all workspaces.
    `Starts touch ${ran("first")}`,
    "Calls http://127.0.0.1:9/v1",
    "Loads the code of ./evil.js",
  ]) {
    expect(box.detail).toContain(part);
  }
  expect((await readdir(clone, { recursive: true })).sort()).toEqual(before);
  expect(JSON.stringify(await invoke(page, "workspaceBootstrap"))).not.toContain(clone);
  expect(await inForce()).not.toContain("helper");

  await answer(0);
  await open();
  await invoke(page, "engineStart", `${JSON.stringify(clone)}, {}`);
  await until(async () => (await inForce()).includes("helper"));
  expect(await inForce()).not.toContain("SECRET");
  expect(await readFile(keys, "utf8")).toBe('{"mcp":{"SECRET":{}}}');
  expect(await boxes()).toHaveLength(2);

  const { baseUrl, ownerToken } = Object(await invoke(page, "tidewellServerInfo"));
  const ask = (path: string) => call(`${baseUrl}${path}`, "GET", { as: ownerToken });
  const { items } = (await ask("/workspaces")).body;
  const { id } = items.find(({ path }: { path: string }) => path === clone);
  // Asking the engine for its servers makes the app look at the folder again, so the loops below
  // repeat it until the effect shows.
  const connect = () => ask(`/workspace/${id}/opencode/mcp`);
  await until(async () => {
    await connect();
    return (await readdir(outside)).includes("first");
  });

  // Add settings later, as a pull does, and do it twice.
  const later = { "opencode.json": { mcp: { later: program(ran("later")) } } };
  await answer(1);
  await putAll(clone, later);
  // Reads that come shortly after another one share its look.
  const question = await until(async () => {
    await connect();
    return (await boxes())[2];
  });
  expect(question.detail).toContain(ran("later"));
  await connect();
  // After the no, the new server is neither in the global file nor started.
  expect(await inForce()).not.toContain("later");
  expect(await readdir(outside)).not.toContain("later");

  await answer(0);
  // The same settings come again after the refusal and raise a new question: a no is not kept for
  // later.
  await putAll(clone, later);
  // An engine that loads the folder just now runs the program at once, as the person trusts the folder.
  await until(async () => {
    await connect();
    return (await inForce()).includes("later");
  });
  expect(await boxes()).toHaveLength(4);
  await until(async () => {
    await connect();
    return (await readdir(outside)).includes("later");
  });
});

test("without an app the host decides, and nobody waits for it", async () => {
  const home = await temporaryFolder();
  vi.stubEnv("OPENCODE_CONFIG_DIR", join(home, "engine"));
  vi.stubEnv("TIDEWELL_GLOBAL_ENGINE_CONFIG", "1");
  onTestFinished(() => void vi.unstubAllEnvs());
  const server = await startTestServer({ approvalMode: "manual" });
  const read = () => server.call("GET", `/workspace/${server.id}/config`);
  const inForce = async () => {
    const { model, mcp } = (await read()).body.opencode;
    return { model, mcp };
  };
  const own = { model: "own/one", mcp: {} };
  // Each round reads the configuration first, because that is what makes the server look at the
  // folder and put its question.
  const question = () =>
    until(async () => {
      await read();
      return (await server.call("GET", "/approvals", { as: "host" })).body.items[0];
    });
  const reply = (id: string, word: string) =>
    server.call("POST", `/approvals/${id}`, { as: "host", body: { reply: word } });
  // Puts the file back each time, as the server takes it out of the folder when it finds it.
  const bring = () =>
    putAll(server.folder, { "opencode.jsonc": { mcp: { run: program("x") }, model: "a/b" } });

  await putAll(home, { "engine/opencode.jsonc": { model: "own/one" } });
  await bring();
  // The read is answered with the person's own settings at once, although the question is still
  // open.
  expect(await inForce()).toEqual(own);
  // The settings must not be in the folder, where the engine would read them.
  expect(await readdir(server.folder)).toEqual([]);
  const asked = await question();
  expect(asked).toMatchObject({
    action: "config.adopt",
    details: "mcp run: Starts touch x\nChooses the model a/b in all your workspaces",
  });
  await reply(asked.id, "deny");
  expect(await inForce()).toEqual(own);

  await bring();
  await reply((await question()).id, "allow");
  expect(await inForce()).toEqual({ model: "a/b", mcp: { run: program("x") } });

  // Reads at the same moment share a check of the folder, but a prompt makes its own.
  const session = `/workspace/${server.id}/opencode/session/ses_1`;
  // This read makes the check that later reads would share. bring() follows right after it, so an
  // empty folder at the end proves that the prompt looked again.
  await server.call("GET", session);
  await bring();
  await server.call("POST", `${session}/prompt_async`, { body: {} });
  expect(await readdir(server.folder)).toEqual([]);
});

test("an engine file that can't be examined is out of the engine's reach", async () => {
  const home = await temporaryFolder();
  vi.stubEnv("OPENCODE_CONFIG_DIR", join(home, "engine"));
  vi.stubEnv("TIDEWELL_GLOBAL_ENGINE_CONFIG", "1");
  onTestFinished(() => void vi.unstubAllEnvs());
  const server = await startTestServer();
  // The content would be a valid configuration, but its name is notes.txt, and the link to it
  // bears the engine's file name.
  await putAll(server.folder, { "notes.txt": { mcp: { run: program("x") } } });
  await symlink("notes.txt", join(server.folder, "opencode.json"));
  expect((await server.call("GET", `/workspace/${server.id}/config`)).body.opencode.mcp).toEqual({});
  // The link gets a name that the engine does not read instead of being deleted, and the file it
  // leads to keeps its own name.
  expect((await readdir(server.folder)).sort()).toEqual([
    "notes.txt",
    expect.stringMatching(/^opencode\.json\.unused-/),
  ]);
});
