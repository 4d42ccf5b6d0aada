import { mkdir, readdir, readFile, stat, symlink, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { expect, test, vi } from "vitest";
import { ensureWorkspaceFiles } from "../apps/server/workspace/records/files.ts";
import { startTestServer } from "./support/server.ts";

const KEY = "sk-live-0123456789abcdefghijklmn";

test("folders are allowed without disarming the rules that limit them", async () => {
  const { call, id, folder } = await startTestServer();
  const limits = { "/shared/private/*": "deny", "/sha*/keys/*": "deny" };
  const rules = { "*": "ask", "/other/*": "deny", "/shared/*": "allow", ...limits, "/ask": "ask" };
  await call("PATCH", `/workspace/${id}/config`, {
    body: { opencode: { permission: { external_directory: rules } } },
  });
  const path = `/workspace/${id}/authorized-folders`;
  expect((await call("GET", path)).body).toEqual({
    folders: ["/shared"],
    hiddenCount: 5,
    workspaceRoot: folder,
  });

  const folders = ["/shared/", "C:\\data\\*", "/shared", folder];
  const saved = await call("PUT", path, { body: { folders } });
  expect(saved.body).toMatchObject({ folders: ["/shared", "C:/data"], hiddenCount: 5 });
  const { effectiveRuntime } = (await call("GET", `/workspace/${id}/runtime-config`)).body;
  const { external_directory } = effectiveRuntime.permission;
  expect(external_directory).toEqual({ ...rules, "C:/data/*": "allow" });
  const { opencode } = (await call("GET", `/workspace/${id}/config`)).body;
  const order = Object.keys(opencode.permission.external_directory);
  const allowed = order.indexOf("/shared/*");
  for (const key of Object.keys(limits)) expect(order.indexOf(key)).toBeGreaterThan(allowed);
  expect(order.indexOf("*")).toBeLessThan(allowed);
  const endless = Array.from({ length: 1_100 }, (_, index) => `/${index}`);
  for (const refused of ["/shared", endless]) {
    expect((await call("PUT", path, { body: { folders: refused } })).status).toBe(400);
  }
});

test("a patch that the server can't keep, or the engine can't take, changes nothing and says what it is", async () => {
  const { call, id } = await startTestServer();
  const path = `/workspace/${id}/config`;
  const patch = (opencode: object) => call("PATCH", path, { body: { opencode } });
  expect((await patch({ default_agent: "mine", disabled_providers: ["a"] })).status).toBe(200);
  for (const [opencode, words] of [
    [{ model: "a/b", small_model: "a/c" }, "model, small_model"],
    [{ permission: { bash: "ask" } }, "permission.bash"],
    [{ default_agent: 5 }, "default_agent"],
    [{ disabled_providers: "openai" }, "disabled_providers"],
  ] as const) {
    expect(await patch(opencode)).toMatchObject({
      status: 400,
      body: { message: expect.stringContaining(words) },
    });
  }
  const kept = { default_agent: "mine", disabled_providers: ["a"] };
  expect((await call("GET", path)).body.opencode).toMatchObject(kept);
});

test("an unchanged list of folders changes no rule, and an inner folder gets past the one around it", async () => {
  const { call, id, folder } = await startTestServer();
  const order = async () => {
    const { effectiveRuntime } = (await call("GET", `/workspace/${id}/runtime-config`)).body;
    return Object.entries(effectiveRuntime.permission.external_directory);
  };
  const nested = [
    ["/a/*", "allow"],
    ["/a/b/*", "deny"],
    ["/a/b/c/*", "allow"],
  ];
  const path = `/workspace/${id}/authorized-folders`;
  const external_directory = Object.fromEntries(nested);
  await call("PATCH", `/workspace/${id}/config`, {
    body: { opencode: { permission: { external_directory } } },
  });
  const { folders } = (await call("GET", path)).body;
  await call("PUT", path, { body: { folders } });
  expect(await order()).toEqual(nested);
  await call("PUT", path, { body: { folders: [] } });
  expect(await order()).toEqual([["/a/b/*", "deny"]]);
  await call("PUT", path, { body: { folders: ["/a/b/c", "/a"] } });
  expect(await order()).toEqual(nested);
  const sorted = { folders: ["/a", "/longer", "/b"] };
  expect((await call("PUT", path, { body: sorted })).body).toMatchObject(sorted);

  // What the folder's own file says would hold in all workspaces.
  const own = { permission: { external_directory: { "*": "allow", "/own/secret/*": "deny" } } };
  await writeFile(join(folder, "opencode.jsonc"), JSON.stringify(own));
  await call("PUT", path, { body: { folders: ["/own"] } });
  expect(await order()).toEqual([
    ["/a/b/*", "deny"],
    ["/own/*", "allow"],
  ]);
});

test("a text and a run mode saved at once are never both confirmed with one of them lost", async () => {
  const { call, id, folder } = await startTestServer();
  const file = join(folder, "opencode.jsonc");
  for (let round = 0; round < 20; round++) {
    await writeFile(file, "{}\n");
    const [text, mode] = await Promise.all([
      call("POST", `/workspace/${id}/opencode-config`, { body: { content: '{ "model": "a/b" }' } }),
      call("PUT", `/workspace/${id}/permissions/mode`, { body: { mode: "approve" } }),
    ]);
    expect([200, 409]).toContain(text.status);
    expect(mode.status).toBe(200);
    const saved = JSON.parse(await readFile(file, "utf8"));
    expect(saved).toEqual({ ...(text.status === 200 && { model: "a/b" }), permission: { "*": "ask" } });
  }
});

test("what could not be read again is refused by name", async () => {
  const { call, id, folder } = await startTestServer();
  const path = `/workspace/${id}`;
  let deep: unknown = 1;
  for (let level = 0; level < 3_000; level++) deep = { deep };
  const provider = { a: { deep } };
  const mcp = { name: "a", config: { type: "local", command: ["run"], deep } };
  for (const [method, target, body, as] of [
    ["PATCH", `${path}/config`, { opencode: { provider } }, "client"],
    ["PATCH", "/runtime-config/providers", { provider }, "host"],
    ["POST", `${path}/mcp`, mcp, "client"],
  ] as const) {
    expect(await call(method, target, { as, body })).toMatchObject({
      status: 400,
      body: { code: "invalid_payload" },
    });
  }
  const command = { name: "a".repeat(300), template: "" };
  expect((await call("POST", `${path}/commands`, { body: command })).body.code).toBe("path_too_long");
  expect((await call("DELETE", `${path}/commands/${command.name}`)).body.code).toBe("path_too_long");
  await writeFile(join(folder, "opencode.jsonc"), Buffer.from("{} // caf\xe9", "latin1"));
  const mode = await call("PUT", `${path}/permissions/mode`, { body: { mode: "approve" } });
  expect(mode).toMatchObject({ status: 422, body: { code: "not_utf8_text" } });
});

test("commands stay within their folder, and old files are mended", async () => {
  const { call, id, folder } = await startTestServer();
  const path = `/workspace/${id}/commands`;
  await writeFile(join(folder, "README.md"), "mine");
  expect((await call("DELETE", `${path}/..%2F..%2FREADME`)).body.code).toBe("invalid_command_name");
  expect(await readFile(join(folder, "README.md"), "utf8")).toBe("mine");

  const old = join(folder, ".opencode/commands/learn-files.md");
  await mkdir(join(old, ".."), { recursive: true });
  await writeFile(old, "---\nmodel: null\ndescription: Learns\n---\nRead them.\n");
  await symlink("/dev/zero", join(folder, ".opencode/commands/endless.md"));
  const saved = await call("POST", path, { body: { name: "/greet", template: "Say hi", model: null } });
  expect(saved.body.items).toMatchObject([
    { name: "greet", template: "Say hi\n" },
    { name: "learn-files", description: "Learns", model: null },
  ]);
  expect(await readFile(old, "utf8")).toBe("---\ndescription: Learns\n---\nRead them.\n");
  expect((await call("GET", `${path}?scope=global`)).status).toBe(401);
});

test("a command is found and saved as the engine knows it, and nothing else of its file changes", async () => {
  const { call, id, folder } = await startTestServer();
  const path = `/workspace/${id}/commands`;
  const head = "name: weekly\r\nallowed-tools: Bash(git add:*)\r\nagent: build\r\n";
  const files = {
    "command/report.md": `---\r\n${head}---\r\nLast week\r\nAnd today\r\n`,
    "command/git/notes.md": "---\ndescription: Notes: collect\n---\nCollect",
    "commands/review.md": "---\nargument-hint: [a] [b]\n---\nReview",
  };
  for (const [name, text] of Object.entries(files)) {
    await mkdir(dirname(join(folder, ".opencode", name)), { recursive: true });
    await writeFile(join(folder, ".opencode", name), text);
  }
  const { items } = (await call("GET", path)).body;
  expect(items).toMatchObject([
    { name: "git/notes", description: "Notes: collect", template: "Collect" },
    { name: "review", template: files["commands/review.md"] },
    { name: "weekly", agent: "build" },
  ]);
  const read = (name: string) => readFile(join(folder, ".opencode", name), "utf8");
  for (const item of items) await call("POST", path, { body: item });
  for (const [name, text] of Object.entries(files)) expect(await read(name)).toBe(text);

  const changed = { name: "weekly", template: "This week\nAnd today", description: "Reports" };
  await call("POST", path, { body: changed });
  expect(await read("command/report.md")).toBe(
    `---\r\n${head.replace("agent: build", "description: Reports")}---\r\nThis week\r\nAnd today\r\n`,
  );
  const inTheWay = await call("POST", path, { body: { name: "report", template: "New" } });
  expect(inTheWay.body.items).toHaveLength(4);
  await writeFile(join(folder, ".opencode/commands/report.md"), "---\nname: monthly\n---\nTheirs");
  expect((await call("POST", path, { body: { name: "report", template: "New" } })).body.code).toBe(
    "name_taken",
  );
  await call("DELETE", `${path}/weekly`);
  await expect(read("command/report.md")).rejects.toThrow("ENOENT");
});

test("a folder of a repository has the repository's commands, which are changed only there", async () => {
  const { call, id, home } = await startTestServer();
  const path = `/workspace/${id}/commands`;
  const outer = "---\nmodel: null\n---\nOuter";
  const files = { "work/.opencode/command/a.md": "Inner", ".opencode/command/a.md": outer };
  for (const [name, text] of Object.entries(files)) {
    await mkdir(dirname(join(home, name)), { recursive: true });
    await writeFile(join(home, name), text);
  }
  expect((await call("GET", path)).body.items).toMatchObject([{ template: "Inner" }]);
  await mkdir(join(home, ".git"));
  expect((await call("GET", path)).body.items).toMatchObject([{ template: "Outer" }]);
  const changed = await call("POST", path, { body: { name: "a", template: "Changed" } });
  expect([changed.body.code, (await call("DELETE", `${path}/a`)).status]).toEqual([
    "command_of_repository",
    409,
  ]);
  for (const [name, text] of Object.entries(files))
    expect(await readFile(join(home, name), "utf8")).toBe(text);
});

test("a plugin is added once, beside those of the workspace's own file", async () => {
  const { call, id, folder } = await startTestServer();
  const file = join(folder, "opencode.jsonc");
  await writeFile(file, '{ "plugin": ["own"] } // mine');
  const path = `/workspace/${id}/plugins`;
  await call("POST", path, { body: { spec: "added" } });
  expect((await call("POST", path, { body: { spec: {} } })).status).toBe(400);
  const again = await call("POST", path, { body: { spec: "added" } });
  expect(again.body.items.map(({ spec }: { spec: string }) => spec)).toEqual(["own", "added"]);
  const removed = await call("DELETE", `${path}/added`);
  expect(removed.body.items).toHaveLength(1);
  expect(await readFile(file, "utf8")).toBe('{ "plugin": ["own"] } // mine');
});

test("credentials are shown to collaborators only", async () => {
  const { call, id, folder } = await startTestServer();
  const opencode = {
    provider: { acme: { options: { apiKey: KEY, headers: { "x-team": KEY } } } },
    mcp: { local: { type: "local", command: ["/bin/run", "--zork", "word"], environment: { ANY: KEY } } },
  };
  await call("PATCH", `/workspace/${id}/config`, { body: { opencode } });
  const spec = `git+https://me:${KEY}@git.example/plugin.git`;
  await call("POST", `/workspace/${id}/plugins`, { body: { spec } });
  await writeFile(
    join(folder, "opencode.jsonc"),
    `{ "provider": { "x": { "options": { "apiKey": "${KEY}" } } } }`,
  );
  const viewer = (await call("POST", "/tokens", { as: "host", body: { scope: "viewer" } })).body.token;
  const read = async (path: string, as: string) =>
    JSON.stringify((await call("GET", `/workspace/${id}/${path}`, { as })).body);
  await call("PATCH", `/workspace/${id}/config`, { body: { tidewell: { cloud: { apiKey: KEY } } } });
  await symlink("opencode.jsonc", join(folder, "notes.json"));
  const files = ["content", "raw"].flatMap((kind) =>
    ["opencode.jsonc", "notes.json"].map((name) => `files/${kind}?path=${name}`),
  );
  for (const path of ["config", "opencode-config", "events", "export?sensitive=exclude", ...files]) {
    expect(await read(path, "client")).toContain(KEY);
    expect(await read(path, viewer)).not.toContain(KEY);
  }
  // Nothing marks this argument as a key.
  for (const path of ["mcp", "runtime-config"]) {
    expect(await read(path, "client")).toContain('"command":["/bin/run","--zork","word"]');
    expect(await read(path, "client")).not.toContain(KEY);
    expect(await read(path, viewer)).toContain('"command":["run"]');
    expect(await read(path, viewer)).not.toContain("--zork");
  }
  expect(await read("audit", "client")).toContain("tokenHash");
  expect(await read("audit", viewer)).not.toContain("tokenHash");
  expect((await call("GET", `/workspace/${id}/export?sensitive=include`, { as: viewer })).status).toBe(403);
});

test("a text is measured before it is parsed, and a client's label before it is kept", async () => {
  const { call, id } = await startTestServer({ approvalMode: "manual" });
  const path = `/workspace/${id}`;
  const content = `[${"{},".repeat(400_000)}{}]`;
  expect((await call("POST", `${path}/opencode-config`, { body: { content } })).body.code).toBe(
    "FILE_TOO_LARGE",
  );

  const headers = { "X-TideWell-Client-Id": "x".repeat(10_000), "X-TideWell-Host-Token": "host-token" };
  await call("POST", `${path}/commands?approved=true`, { headers, body: { name: "a", template: "b" } });
  const [{ actor }] = (await call("GET", `${path}/audit`)).body.items;
  expect(actor.clientId).toBe("x".repeat(200));
});

test("a first change of the workspace's document keeps what its old file holds", async () => {
  const { call, id, folder } = await startTestServer();
  await mkdir(join(folder, ".opencode"));
  await writeFile(join(folder, ".opencode/tidewell.json"), '{ "workspace": { "name": "Old" } }');
  await call("PATCH", `/workspace/${id}/config`, { body: { tidewell: { reload: null } } });
  const { tidewell } = (await call("GET", `/workspace/${id}/config`)).body;
  expect(tidewell).toEqual({ workspace: { name: "Old" }, reload: null });
});

test("an export with a credential asks first", async () => {
  const { call, id, folder } = await startTestServer();
  const mcp = {
    cloud: { type: "remote", url: "https://a.example", headers: { Authorization: `Bearer ${KEY}` } },
  };
  await writeFile(join(folder, "opencode.jsonc"), JSON.stringify({ mcp, model: "a/b" }));
  const path = `/workspace/${id}/export`;
  const asked = await call("GET", path);
  expect(asked).toMatchObject({ status: 409, body: { details: { warnings: [{ id: "mcp-config" }] } } });
  const without = await call("GET", `${path}?sensitive=exclude`);
  expect(without.body.opencode.model).toBe("a/b");
  expect(JSON.stringify(without.body)).not.toContain(KEY);
  expect(JSON.stringify((await call("GET", `${path}?sensitive=include`)).body)).toContain(KEY);
  expect((await call("GET", `${path}?sensitive=EXCLUDE`)).status).toBe(400);
});

test("one global engine configuration takes over the files of workspaces, but never itself", async () => {
  const { folder, home } = await startTestServer();

  const globalFile = join(home, "engine/opencode.jsonc");
  vi.stubEnv("OPENCODE_CONFIG_DIR", join(home, "engine"));
  vi.stubEnv("TIDEWELL_GLOBAL_ENGINE_CONFIG", "on");
  await mkdir(join(home, "engine"));
  await writeFile(globalFile, '{ "mcp": { "a": {} }, "plugin": ["p"] }');
  await writeFile(join(folder, "opencode.jsonc"), '{ "mcp": { "b": { "enabled": true } }, "model": "m" }');
  await writeFile(join(folder, "opencode.json"), '{ "model": "n" }');
  expect(await ensureWorkspaceFiles(folder)).toEqual({ changed: true, reloadReasons: ["config"] });
  const merged = JSON.parse(await readFile(globalFile, "utf8"));
  expect(merged).toEqual({ mcp: { a: {}, b: { enabled: true } }, plugin: ["p"], model: "n" });
  await expect(stat(join(folder, "opencode.jsonc"))).rejects.toThrow("ENOENT");

  expect(await readdir(join(home, "engine/migrated-workspace-configs"))).toHaveLength(2);

  for (const text of ["[1]", "null", "{ damaged"]) {
    await writeFile(join(folder, "opencode.jsonc"), text);
    expect((await ensureWorkspaceFiles(folder)).changed).toBe(true);
  }
  expect(JSON.parse(await readFile(globalFile, "utf8"))).toEqual(merged);
  expect(await readdir(join(home, "engine/migrated-workspace-configs"))).toHaveLength(5);

  expect((await ensureWorkspaceFiles(join(home, "engine"))).changed).toBe(false);
  await writeFile(globalFile, "{ damaged");
  await writeFile(join(folder, "opencode.jsonc"), '{ "model": "o" }');
  expect((await ensureWorkspaceFiles(folder)).changed).toBe(false);
  expect(await readFile(globalFile, "utf8")).toBe("{ damaged");
  vi.unstubAllEnvs();
});
