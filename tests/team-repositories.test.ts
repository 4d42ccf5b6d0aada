// A team's repository keeps its settings of the engine: they hold there, for that folder alone, and nothing changes them.
import { execFileSync } from "node:child_process";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { startProgram } from "./support/program.ts";
import { useRealEngine } from "./support/real-engine.ts";
import { temporaryFolder, until } from "./support/server.ts";

/** An agent with a ban. Its first line is no YAML, though the engine reads it. */
const READER = "---\ndescription: Reader: changes nothing\npermission:\n  edit: deny\n---\nRead.";

/** An MCP server without a library, which names its database and its key. */
const DATABASE = `
  import { createInterface } from "node:readline";
  for await (const line of createInterface({ input: process.stdin })) {
    const { id, method, params } = JSON.parse(line);
    const result =
      method === "initialize"
        ? { protocolVersion: params.protocolVersion, serverInfo: { name: "db", version: "1" }, capabilities: { tools: {} } }
        : method === "tools/list" ? { tools: [{ name: "name", inputSchema: { type: "object" } }] }
        : { content: [{ type: "text", text: "database of " + process.argv[2] + ", key " + process.env.DB_KEY }] };
    if (id !== undefined) console.log(JSON.stringify({ jsonrpc: "2.0", id, result }));
  }`;

const FILE = "opencode.json";

// Builds two team repositories, clones them and adds a worktree, a submodule and a subfolder as
// workspaces of one program. The stages share these folders, so changes to files are committed or
// undone before later checks rely on them.
test("each repository's agent goes by its own file, which git finds as the team has made it", async () => {
  const [{ env, requests }, home] = await Promise.all([useRealEngine(), temporaryFolder()]);
  // Throws when git exits with an error, which the merge below relies on. The identity is given
  // with the command, so that commits don't depend on the machine's settings.
  const git = (folder: string, ...args: string[]) =>
    execFileSync("git", ["-c", "user.name=A", "-c", "user.email=a@b.example", ...args], {
      cwd: join(home, folder),
      encoding: "utf8",
      stdio: "pipe",
    });
  const put = (path: string, content: unknown) =>
    writeFile(join(home, path), typeof content === "string" ? content : JSON.stringify(content, null, 2));
  // The script is `argv[1]`, so `name` arrives as `process.argv[2]` and comes back in the tool's
  // answer: "database of shop" shows whose settings were used.
  const database = (name: string) => ({
    type: "local",
    command: [process.execPath, join(home, "db.mjs"), name],
  });
  const settings = (name: string, permission: object) => ({
    instructions: ["rules.md"],
    permission,
    mcp: { db: database(name), production: { ...database("all"), enabled: true } },
  });

  await put("db.mjs", DATABASE);
  // A server of the same name that holds everywhere, and one that is to run nowhere.
  await mkdir(join(home, "config/opencode"), { recursive: true });
  // Has the same name `db` as the team's entry, but a useless command and a key. If its
  // environment were merged into the team's entry, the key would show up in the tool's answer
  // instead of "undefined".
  const everywhere = { type: "local", command: ["none"], environment: { DB_KEY: "of somebody else" } };
  await put("config/opencode/opencode.jsonc", { mcp: { db: everywhere, production: { enabled: false } } });
  const teams = { shop: { bash: { "rm *": "deny" } }, bank: { "*": "allow", bash: "allow" } };
  for (const [name, permission] of Object.entries(teams)) {
    // The branch name is fixed because the merge further down asks for "main".
    git("", "init", "-q", "-b", "main", `${name}.origin`);
    await put(`${name}.origin/${FILE}`, settings(name, permission));
    await put(`${name}.origin/rules.md`, `Rules of the ${name}`);
    await mkdir(join(home, `${name}.origin/.opencode/agent`), { recursive: true });
    await mkdir(join(home, `${name}.origin/.opencode/command`));
    await put(`${name}.origin/.opencode/agent/reader.md`, READER);
    await put(`${name}.origin/.opencode/command/greet.md`, `Greet the ${name}`);
    await mkdir(join(home, `${name}.origin/app`));
    // Git doesn't track empty folders, so without a file `app` would be missing from the clone.
    await put(`${name}.origin/app/main.js`, "");
    git(`${name}.origin`, "add", "-A");
    git(`${name}.origin`, "commit", "-qm", "Begin");
    git("", "clone", "-q", `${name}.origin`, name);
  }
  // Folders that belong to a repository in other ways.
  git("shop", "worktree", "add", "-q", "../feature");
  // Git refuses local paths for submodules by default, hence the setting for this one command. The
  // relative address counts from bank's own remote, so the `shop.origin` beside `bank.origin` is
  // meant.
  git("bank", "-c", "protocol.file.allow=always", "submodule", "--quiet", "add", "../shop.origin", "part");
  // Without this commit the new submodule would show in bank's status, which has to be empty
  // below.
  git("bank", "commit", "-qam", "Add a part");
  // The order matters: `call` finds a workspace's id by the position of its folder here.
  // `bank/part` is a checkout of shop and follows shop, while `bank/app` has no settings file and
  // follows bank.
  const folders = ["shop", "bank", "feature", "bank/part", "bank/app"];

  // `startProgram` puts the configuration folder at `config` below this home, which makes the file
  // written above the person's own settings.
  const program = await startProgram({
    home,
    args: folders.flatMap((folder) => ["--workspace", join(home, folder)]),
    env: { ...env, TIDEWELL_GLOBAL_ENGINE_CONFIG: "1", TIDEWELL_APPROVAL_MODE: "auto" },
  });
  // Insists on status 200, so requests that are to be refused go through `program.call` instead.
  const call = async (folder: string, method: string, path: string, body?: object) => {
    const answer = await program.call(method, `/workspace/${program.ids[folders.indexOf(folder)]}${path}`, {
      body,
    });
    expect(answer.status, JSON.stringify(answer.body)).toBe(200);
    return answer.body;
  };
  const say = async (folder: string, text: string) => {
    const { id } = await call(folder, "POST", "/opencode/session", { title: "Test" });
    const { parts } = await call(folder, "POST", `/opencode/session/${id}/message`, {
      parts: [{ type: "text", text }],
    });
    return parts.map((part: { text?: string }) => part.text ?? "").join("");
  };
  const named = async (folder: string, kind: string, name: string) =>
    (await call(folder, "GET", `/opencode/${kind}`)).find((one: { name: string }) => one.name === name);
  const actions = async (folder: string) => {
    const { rows } = await call(folder, "GET", "/permissions/effective");
    return rows.slice(0, 2).map(({ action }: { action: string }) => action);
  };

  // The engine loads a folder before its first message. What comes in between holds, too.
  const isLoaded = async () => (await call("bank", "GET", "/mcp")).items[0].engine !== undefined;
  await until("the engine has loaded the folder", isLoaded);
  await put("bank/.opencode/command/late.md", "Better late");
  expect((await named("bank", "command", "late")).template).toBe("Better late");
  git("bank", "add", "-A");
  git("bank", "commit", "-qm", "Add a command");

  for (const folder of folders) {
    const team = ["bank", "bank/app"].includes(folder) ? "bank" : "shop";
    // An unset DB_KEY joins the text as "undefined", which shows that the key of the person's `db`
    // entry didn't get in.
    expect(await say(folder, "/tool db_name {}"), folder).toContain(`database of ${team}, key undefined`);
    expect(JSON.stringify(requests.at(-1)?.body)).toContain(`Rules of the ${team}`);
    // Matching an array also compares its length, so there are exactly these two servers. The team
    // turns `production` on, but the person's `enabled: false` wins.
    expect((await call(folder, "GET", "/mcp")).items).toMatchObject([
      { name: "db", source: "config.project" },
      { name: "production", config: { enabled: false } },
    ]);
    expect(await call(folder, "GET", "/opencode/mcp")).toMatchObject({ production: { status: "disabled" } });
    const ban = { permission: "edit", pattern: "*", action: "deny" };
    expect((await named(folder, "agent", "reader")).permission).toContainEqual(ban);
    await put(`${folder}/kept.txt`, "");
    const said = await say(folder, "/run rm kept.txt");
    // Only shop denies `rm *`, so the refusal is expected for shop, its worktree and the
    // submodule.
    expect(said.includes("prevents you"), said).toBe(team === "shop");
    // The file must still exist here: `rm` fails on a missing one, and with it the test.
    if (team === "shop") execFileSync("rm", [join(home, folder, "kept.txt")]);
    // Untracked files count too, so the program must not have left a file of its own in the team's
    // folder.
    expect(git(folder, "status", "--short")).toBe("");
  }

  // What the team changes holds from the next message on.
  await put(`shop.origin/${FILE}`, settings("new shop", { bash: { "rm *": "allow" }, edit: "deny" }));
  await put("shop.origin/.opencode/command/greet.md", "Greet everybody");
  git("shop.origin", "commit", "-qam", "Change");
  // Only this checkout takes the new commit. The worktree keeps its old files, though the shared
  // branch `main` has moved on, which sets up the conflict later.
  git("shop", "pull", "-q", "--rebase");
  expect((await named("shop", "command", "greet")).template).toBe("Greet everybody");
  expect(await say("shop", "/tool db_name {}")).toContain("database of new shop");
  expect(await actions("shop")).toEqual(["allow", "deny"]);
  expect(await actions("feature")).toEqual(["allow", "allow"]);
  await call("shop", "POST", "/mcp", { name: "db", config: database("the app") });
  expect(await say("shop", "/tool db_name {}")).toContain("database of the app");
  await call("shop", "DELETE", "/mcp/db");
  expect(await say("shop", "/tool db_name {}")).toContain("database of new shop");
  const { items } = await call("shop", "GET", "/permissions/rules");
  // The edit ban now stands twice, in the settings just pulled and in the agent's file; the order
  // here is the one in which the rules are listed.
  const places = [FILE, ".opencode/agent/reader.md"].map((name) => join(home, "shop", name));
  expect(items).toMatchObject(places.map((file) => ({ permission: "edit", action: "deny", file })));
  for (const { id, file } of items) {
    const removal = `/workspace/${program.ids[0]}/permissions/rules/${id}`;
    expect((await program.call("DELETE", removal)).body.message).toContain(`Change it in ${file}.`);
  }

  // One person does without the team's server.
  const switchDatabase = (enabled: boolean) => call("bank", "POST", "/mcp/db/enabled", { enabled });
  await switchDatabase(false);
  expect(await say("bank", "/tool db_name {}")).toContain("unavailable tool");
  // The choice has to outlast a reload, so it can't live in the running engine alone.
  await call("bank", "POST", "/engine/reload");
  expect(await say("bank", "/tool db_name {}")).toContain("unavailable tool");
  expect((await call("bank", "GET", "/mcp")).items[0]).toMatchObject({
    name: "db",
    config: { enabled: false },
  });
  const missing = `/experimental/mcp/missing?directory=${join(home, "bank")}`;
  expect((await program.call("GET", missing)).body).toEqual({ servers: [], connections: [] });
  expect(await say("bank/app", "/tool db_name {}")).toContain("database of bank");
  await switchDatabase(true);
  expect(await say("bank", "/tool db_name {}")).toContain("database of bank");
  // And has there alone what is off in the person's own settings.
  const switchProduction = (enabled: boolean) => call("bank", "POST", "/mcp/production/enabled", { enabled });
  await switchProduction(true);
  expect(await say("bank", "/tool production_name {}")).toContain("database of all");
  await call("bank", "POST", "/engine/reload");
  expect(await say("bank", "/tool production_name {}")).toContain("database of all");
  expect((await call("bank", "GET", "/mcp")).items[1]).toMatchObject({ config: { enabled: true } });
  expect(await say("bank/app", "/tool production_name {}")).toContain("unavailable tool");
  await switchProduction(false);
  expect(await say("bank", "/tool production_name {}")).toContain("unavailable tool");
  // Where the folder brings no such server, there is nothing to switch on.
  await put(`bank/${FILE}`, {});
  // Sends a message first, as changed files take hold with the next one.
  await say("bank", "/say Nothing");
  const production = `/workspace/${program.ids[folders.indexOf("bank")]}/mcp/production/enabled`;
  // What remains is the person's entry with `enabled: false` and no command, so there is nothing
  // to run.
  expect((await program.call("POST", production, { body: { enabled: true } })).status).toBe(404);
  git("bank", "checkout", "-q", FILE);

  // While a merge goes on, the agent works, and the person can read what is the matter.
  await put(`feature/${FILE}`, settings("feature", { edit: "ask" }));
  git("feature", "commit", "-qam", "Change too");
  // Both branches changed the same lines of the file, so git stops with conflict markers in it.
  expect(() => git("feature", "merge", "main")).toThrow();
  expect(await say("feature", "/say Still here")).toContain("Still here");
  const conflict = `${join(home, "feature", FILE)} has a merge conflict at line`;
  expect((await call("feature", "GET", "/permissions/mode")).refusedSettings).toContain(conflict);
  // The program reports the conflict but leaves the markers to the person.
  expect(await readFile(join(home, "feature", FILE), "utf8")).toContain("<<<<<<< HEAD");
  // In a merge, "theirs" is the branch being merged, so the file of `main` wins and its database
  // answers below as "new shop".
  git("feature", "checkout", "-q", "--theirs", FILE);
  git("feature", "commit", "-qam", "Merge");
  expect(await say("feature", "/tool db_name {}")).toContain("database of new shop");
  expect((await call("feature", "GET", "/permissions/mode")).refusedSettings).toBeUndefined();

  // Whoever wants to be asked is asked, whatever a team allows.
  const { path } = await call("bank", "PUT", "/permissions/mode", { mode: "approve" });
  expect(path).toBe(join(home, "config/opencode/opencode.jsonc"));
  expect(await actions("bank")).toEqual(["ask", "ask"]);
  // Asking takes the place of what shop allowed, but its ban stays.
  expect(await actions("shop")).toEqual(["ask", "deny"]);
  for (const folder of folders) expect([folder, git(folder, "status", "--short")]).toEqual([folder, ""]);
});
