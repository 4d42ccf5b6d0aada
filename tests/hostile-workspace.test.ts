// Whoever made a workspace's folder may have put anything into it: nothing there stops the server or gets out.
import { execFileSync } from "node:child_process";
import { chmod, mkdir, readFile, rm, stat, symlink, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { describe, expect, onTestFinished, test, vi } from "vitest";
import { ensureWorkspaceFiles } from "../apps/server/workspace/records/files.ts";
import { startProgram } from "./support/program.ts";
import { startTestServer, temporaryFolder, until } from "./support/server.ts";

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

function quiet(): void {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  onTestFinished(() => warn.mockRestore());
}

async function put(path: string, make: (path: string) => Promise<unknown> | unknown): Promise<void> {
  await mkdir(dirname(path), { recursive: true });
  await make(path);
}

describe.skipIf(process.platform === "win32")("a workspace full of", () => {
  test.each([
    ["pipes", (path: string) => execFileSync("mkfifo", [path])],
    ["links to devices", (path: string) => symlink("/dev/zero", path)],
    ["huge files", (path: string) => execFileSync("truncate", ["--size=3G", path])],
  ])("%s is served, and nothing is written from an empty start", async (_name, make) => {
    quiet();
    const { call, id, folder } = await startTestServer();
    for (const name of READ_NAMES) await put(join(folder, name), make);
    const answers = READS.map(async (path) => [path, (await call("GET", `/workspace/${id}/${path}`)).status]);
    // Only an export would be incomplete without a file.
    const tolerated = (path: string) => (path === "export" ? expect.toBeOneOf([200, 422]) : 200);
    expect(await Promise.all(answers)).toEqual(READS.map((path) => [path, tolerated(path)]));

    const file = join(folder, "opencode.jsonc");
    // A device is only read here: were it ever replaced, the whole computer would miss it.
    if ((await stat(file)).isCharacterDevice()) return;
    const before = await stat(file);
    const body = { content: "{}" };
    const write = await call("POST", `/workspace/${id}/opencode-config`, { body });
    expect(write).toMatchObject({
      status: 422,
      body: { code: expect.stringMatching(/^(NOT_REGULAR|FILE_TOO)/) },
    });
    expect((await stat(file)).ino).toBe(before.ino);
  });
});

test.skipIf(process.platform === "win32")("links that lead to themselves count as nothing", async () => {
  const { call, id, folder } = await startTestServer();
  for (const name of ["opencode.jsonc", ".opencode", ".opencode/commands", ".opencode/agents"]) {
    const link = join(folder, name);
    await put(link, (path) => symlink(path, path));
    const answers = READS.map(async (path) => (await call("GET", `/workspace/${id}/${path}`)).status);
    expect(await Promise.all(answers), name).toEqual(READS.map(() => 200));
    await rm(link);
  }
});

test.runIf(process.platform === "linux")("more files than a process may have open are served", async () => {
  const { call, home, ids, pid } = await startProgram();
  const folder = join(home, "work/.opencode");
  const names = Array.from({ length: 500 }, (_, index) => `n${index}`);
  for (const name of names) {
    await put(join(folder, `commands/${name}.md`), (path) => writeFile(path, "x"));
    await put(join(folder, `skills/${name}/SKILL.md`), (path) =>
      writeFile(path, "---\ndescription: d\n---\n"),
    );
  }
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
  const secret = "---\ndescription: mine\nmodel: null\n---\nSECRET\n";
  for (const name of ["id.md", "SKILL.md"]) await put(join(outside, name), (path) => writeFile(path, secret));
  await mkdir(join(folder, ".opencode/skills/one"), { recursive: true });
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

  const own = join(home, "dotfiles/opencode.jsonc");
  await put(own, (path) => writeFile(path, '{ "model": "a/b" }\n'));
  await symlink(own, join(folder, "opencode.jsonc"));
  expect((await call("GET", `${path}/config`)).body.opencode.model).toBe("a/b");
  await call("POST", `${path}/opencode-config`, { body: { content: "{}" } });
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
  const allowed = call("POST", `${path}/opencode-config`, { body: { content: "{ }" } });
  const asked = await until(async () => (await call("GET", "/approvals", { as: "host" })).body.items[0]);
  expect(asked.paths).toEqual([own]);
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
  const changes = [
    () => writeFile(folder, "now a file"),
    () => symlink(folder, folder),
    () => mkdir(folder).then(() => chmod(folder, 0)),
  ];
  for (const change of changes) {
    await rm(folder, { recursive: true, force: true });
    await change();
    // Each new list of workspaces begins to watch all of them again.
    const body = { displayName: "B" };
    const renamed = await call("PATCH", `/workspaces/${otherId}/display-name`, { as: "host", body });
    expect(renamed.status).toBe(200);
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
  vi.stubEnv("OPENCODE_CONFIG_DIR", join(home, "engine"));
  vi.stubEnv("TIDEWELL_GLOBAL_ENGINE_CONFIG", "1");
  await put(globalFile, (path) => writeFile(path, '{\n  // mine\n  "mcp": {"a": {}}, // why\n}\n'));
  await put(join(folder, "opencode.jsonc"), (path) =>
    writeFile(path, '{"mcp": {"b": {"key": 1}}, "c": 2}', { mode: 0o600 }),
  );
  await ensureWorkspaceFiles(folder);
  expect(await readFile(globalFile, "utf8")).toBe(
    '{\n  // mine\n  "mcp": {"a": {}, "b": { "key": 1 }}, // why\n  "c": 2,\n}\n',
  );
  if (process.platform !== "win32") expect((await stat(globalFile)).mode & 0o777).toBe(0o600);
  vi.unstubAllEnvs();
});
