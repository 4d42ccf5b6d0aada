// Tests plugins that people install as a whole, and actions that the server carries out for the agent with its own
// credentials.
import { randomUUID } from "node:crypto";
import { mkdir, readdir, readFile, rename, rm, symlink, writeFile } from "node:fs/promises";
import { basename, join } from "node:path";
import { afterEach, describe, expect, test, vi } from "vitest";
import { type DevCloud, startCloud } from "./support/cloud.ts";
import { type RunningProgram, startProgram } from "./support/program.ts";
import { startTestServer, type TestServer, temporaryFolder, until } from "./support/server.ts";

/**
 * The branch's name holds a slash, so the address alone doesn't tell where the branch ends and a
 * folder begins. The preview has to find `release/v1` and no folder.
 */
const URL_OF_NOTES = "https://github.com/dev/notes/tree/release/v1";
/**
 * Encoded, because the id holds a colon and a slash. Left as it is, the slash would split it into
 * two segments of the request's path.
 */
const NOTES_ID = encodeURIComponent("github:dev/notes");

const codeHost = ({ origin }: DevCloud) => ({
  TIDEWELL_GITHUB_API_BASE: `${origin}/github/api`,
  TIDEWELL_GITHUB_RAW_BASE: `${origin}/github/raw`,
});

afterEach(() => void vi.unstubAllEnvs());

/** Everything in the folder, folders included. */
async function treeOf(folder: string): Promise<string[]> {
  // Sorted, since the order of a folder's entries isn't guaranteed. Two results can then be
  // compared as they are, and empty folders that were left behind count as a difference.
  return (await readdir(folder, { recursive: true })).sort();
}

/** A server whose outside parties are the development cloud's. */
async function startWithCloud(options: Parameters<typeof startTestServer>[0] = {}) {
  const cloud = await startCloud();
  // Has to come before the requests that reach for the code host, so that they go to the
  // development cloud and not to the real one.
  for (const [name, value] of Object.entries(codeHost(cloud))) vi.stubEnv(name, value);
  const server = await startTestServer(options);
  const path = `/workspace/${server.id}`;
  const ask = async (method: string, rest: string, body?: unknown) => {
    const answer = await server.call(method, `${path}/${rest}`, { body });
    expect(answer.status, JSON.stringify(answer.body)).toBe(200);
    return answer.body;
  };
  return { cloud, server, path, ask };
}

interface Component {
  type: string;
  title: string;
  text?: string;
  mcpServers?: unknown;
  id?: string;
  description?: string;
}

/** Makes a marketplace plugin in the form in which the page sends it. */
function marketplacePlugin(name: string, components: Component[], id = name) {
  const memberships = components.map(({ type, title, text = null, mcpServers, ...given }) => {
    // A component without an id gets one from its type and title, such as `skill-Only`. Installing
    // the same list again thus brings the same ids, and the server can recognise the components.
    const configObjectId = given.id ?? `${type}-${title}`;
    const normalizedPayloadJson = mcpServers ? { mcpServers } : null;
    const latestVersion = { id: "v1", rawSourceText: text, normalizedPayloadJson };
    const facts = { description: given.description ?? null, currentRelativePath: null, updatedAt: "t1" };
    const configObject = { id: configObjectId, objectType: type, title, status: "active", ...facts };
    return { configObjectId, configObject: { ...configObject, latestVersion } };
  });
  return { resolved: { plugin: { id, name, description: null, updatedAt: "t1" }, memberships } };
}

/**
 * The default text calls itself "x" in its front matter, whatever the title is. The installed
 * folder is still named after the title, as "Only" becomes `only`.
 */
const skill = (title: string, text = `---\nname: x\ndescription: Helps\n---\nBody of ${title}\n`) => ({
  type: "skill",
  title,
  text,
});

describe("a plugin from a public repository", () => {
  test("is shown, installed, used by the running engine, and removed without a trace", async () => {
    const cloud = await startCloud();
    const env = { TIDEWELL_APPROVAL_MODE: "auto", ...codeHost(cloud) };
    const program = await startProgram({ env });
    const folder = join(program.home, "work");
    const ask = async (method: string, path: string, body?: unknown) => {
      const answer = await program.call(method, `/workspace/${program.ids[0]}/${path}`, { body });
      expect(answer.status, JSON.stringify(answer.body)).toBe(200);
      return answer.body;
    };
    // This request comes before the snapshot, so that anything it may bring about in the folder
    // isn't mistaken for a trace of the plugin.
    await ask("GET", "skills");
    const before = await treeOf(folder);

    const { preview } = await ask("POST", "claude-plugins", { url: URL_OF_NOTES, dryRun: true });
    expect(preview).toMatchObject({
      pluginId: "github:dev/notes",
      version: "1.0.0",
      source: { ref: "release/v1", dir: null },
      components: [
        { type: "mcp", name: "remote" },
        { type: "skill", name: "take-notes" },
        { type: "command", name: "note" },
        { type: "agent", name: "editor" },
      ],
      reach: { programs: [], addresses: [expect.stringMatching(/^http:.*mcp$/)] },
      warnings: [expect.stringContaining('"local" uses ${' + "CLAUDE_PLUGIN_ROOT}")],
    });
    // A dry run has read the whole plugin by now, but must not have written a single file or
    // folder.
    expect(await treeOf(folder)).toEqual(before);

    // The warning about "local" belongs to the preview, which is returned again unchanged. The
    // installation itself had nothing to add.
    expect(await ask("POST", "claude-plugins", { url: URL_OF_NOTES })).toMatchObject({
      warnings: [],
      preview,
    });
    const skills = (await ask("GET", "skills")).items;
    expect(skills).toMatchObject([{ name: "take-notes", description: "Takes notes of a meeting" }]);
    expect(await ask("GET", "opencode/mcp")).toMatchObject({ remote: { status: "connected" } });
    // The plugin's server is connected, yet there has been one process throughout: the running
    // engine has taken the change in without a restart.
    expect(await program.engines()).toHaveLength(1);
    const tree = await treeOf(folder);
    expect(tree).toContain(".opencode/commands/notes-plugin/note.md");
    expect(tree).toContain(".opencode/agents/notes-plugin/editor.md");

    await ask("DELETE", `cloud-plugins/${NOTES_ID}`);
    // The comparison includes folders, so directories that were made for the plugin must be gone
    // as well.
    expect(await treeOf(folder)).toEqual(before);
    expect((await ask("GET", "mcp")).items).toEqual([]);
    expect(await ask("GET", "cloud-plugins")).toEqual({ marketplaces: {}, plugins: {} });

    // Now the user has a server named "remote" before the plugin comes. The installation must
    // leave it out with a warning, and the removal must not take the user's entry along.
    const own = { type: "remote", url: `${cloud.origin}/apps/mcp` };
    await ask("POST", "mcp", { name: "remote", config: own });
    const { warnings } = await ask("POST", "claude-plugins", { url: URL_OF_NOTES });
    expect(warnings).toEqual([expect.stringContaining('"remote"')]);
    await ask("DELETE", `cloud-plugins/${NOTES_ID}`);
    expect((await ask("GET", "mcp")).items).toMatchObject([{ name: "remote", config: own }]);
  });

  test("is shown to everybody, but installed only by those who may write, and with the host's consent", async () => {
    // Nobody answers the request for consent, and after one millisecond that counts as a refusal.
    // The test needn't wait for it.
    const manual = { approvalMode: "manual", approvalTimeoutMs: 1 } as const;
    const { server, path } = await startWithCloud(manual);
    const issued = await server.call("POST", "/tokens", { as: "host", body: { scope: "viewer" } });
    const post = (body: unknown, as?: string) =>
      server.call("POST", `${path}/claude-plugins`, { as, body: { url: "dev/notes", ...Object(body) } });
    // The three answers show the order of the checks: a viewer may look, a viewer who installs is
    // stopped by the scope, and a caller with enough rights gets as far as the host's consent.
    expect((await post({ dryRun: true }, issued.body.token)).status).toBe(200);
    expect((await post({}, issued.body.token)).body.code).toBe("forbidden");
    expect((await post({})).body.code).toBe("write_denied");
    expect(await treeOf(server.folder)).toEqual([]);
    const unknown = await server.call("DELETE", `${path}/cloud-plugins/none`);
    expect([unknown.status, unknown.body.code]).toEqual([404, "cloud_plugin_not_found"]);

    // The second server can't write at all. The variables still point to the development cloud, so
    // the preview works there and just the installation is refused.
    await server.stop();
    const readOnly = await startTestServer({ readOnly: true });
    const ask = (dryRun: boolean) =>
      readOnly.call("POST", `/workspace/${readOnly.id}/claude-plugins`, {
        body: { url: "dev/notes", dryRun },
      });
    expect((await ask(true)).status).toBe(200);
    expect((await ask(false)).body.code).toBe("read_only");
  });

  test("loses only the parts that can't be used, and says so", async () => {
    const { cloud, server, path: workspace, ask } = await startWithCloud();
    // Nearly each entry has a flaw: a blank display name, hooks, paths that lead out of the
    // plugin, a server that is declared twice, front matter that can't be parsed and a skill that
    // is one byte larger than 1 MiB. What can be used must survive all of them.
    const files = {
      "kit/.claude-plugin/plugin.json": JSON.stringify({
        displayName: " ",
        name: "kit",
        hooks: {},
        commands: ["../../secret"],
        skills: "../up",
        mcpServers: { docs: { url: "http://127.0.0.1:1/a" }, deep: { url: "http://127.0.0.1:1/old" } },
      }),
      "kit/.mcp.json": JSON.stringify({ deep: { url: "http://127.0.0.1:1/new" } }),
      "kit/skills/good/SKILL.md": "Body",
      "kit/skills/good/references/tips.md": "Tips",
      "kit/skills/bad/SKILL.md": "---\nname: bad\n  a: [\n---\nBody",
      "kit/skills/huge/SKILL.md": "x".repeat(1024 * 1024 + 1),
      "kit/commands/never.md": "Body",
    };
    cloud.control("set", { github: { "dev/kits": { main: files, dev: { "a/b.md": "" } } } });
    const listing = { tree: Object.keys(files).map((path) => ({ type: "blob", path, sha: "s" })) };
    const path = "/github/api/repos/dev/kits/git/trees/main";
    // The listing is replaced by one that says it's incomplete. The plugin is still read from what
    // is listed, with a warning that something may be lacking.
    cloud.control("fail", { path, status: 200, body: { ...listing, truncated: true } });
    const { preview } = await ask("POST", "claude-plugins", { url: "dev/kits", dryRun: true });
    // "deep" appears once although two files declare it. `skills/good` is found in spite of the
    // manifest's bad path, while the command in `commands/never.md` doesn't appear.
    expect(preview.components.map(({ name }: { name: string }) => name)).toEqual(["docs", "deep", "good"]);
    expect(preview.warnings).toEqual([
      expect.stringContaining("did not list all files"),
      expect.stringContaining("hooks"),
      expect.stringContaining("(good)"),
      expect.stringContaining("kit/skills/bad/SKILL.md"),
      expect.stringMatching("kit/skills/huge/SKILL.md is larger than .* skipped"),
    ]);

    // With the cloud closed, the connection itself fails. The answer must be a 502 that mentions
    // the internet connection and not an error about the plugin.
    await cloud.close();
    const url = { url: "dev/kits", dryRun: true };
    const offline = await server.call("POST", `${workspace}/claude-plugins`, { body: url });
    expect(offline).toMatchObject({
      status: 502,
      body: { message: expect.stringContaining("internet connection") },
    });
  });
});

describe("a repository", () => {
  const MANIFEST = ".claude-plugin/plugin.json";
  const json = JSON.stringify;

  // Each row gives the address, the files on the main branch of `dev/kit` and the expected code.
  // "dev/none" is never set up, so fetching it fails. The folder `b` holds no manifest, though the
  // root does, and the root isn't used in its place.
  test.each([
    ["on another code host", "https://code.example/dev/kit", {}, "invalid_plugin_url"],
    ["that does not exist", "dev/none", {}, "plugin_fetch_failed"],
    ["without a plugin", "dev/kit", { "a.md": "" }, "plugin_manifest_not_found"],
    [
      "without one in that folder",
      "github.com/dev/kit/tree/main/b",
      { [MANIFEST]: "" },
      "plugin_manifest_not_found",
    ],
    ["with two of them", "dev/kit", { [`a/${MANIFEST}`]: "", [`b/${MANIFEST}`]: "" }, "plugin_ambiguous"],
    ["with an unusable manifest", "dev/kit", { [MANIFEST]: "[]" }, "invalid_plugin_manifest"],
    ["with nothing to install", "dev/kit", { [MANIFEST]: json({ name: "a", hooks: {} }) }, "plugin_empty"],
  ])("%s is refused", async (_name, url, files, code) => {
    const { cloud, server, path } = await startWithCloud();
    cloud.control("set", { github: { "dev/kit": { main: files } } });
    // A dry run is enough, since all of these are refused while the plugin is being read, before
    // anything would be written.
    const answer = await server.call("POST", `${path}/claude-plugins`, { body: { url, dryRun: true } });
    expect(answer.body).toMatchObject({ code });
  });

  test("holds plugins in folders, on branches whose names hold a slash", async () => {
    const { cloud, ask } = await startWithCloud();
    // There is a manifest at the root as well, so the folder in the address has to decide which
    // plugin is meant.
    const files = { [MANIFEST]: "", [`kits/x/${MANIFEST}`]: json({ name: "x" }), "kits/x/agents/a.md": "A" };
    cloud.control("set", { github: { "dev/kit": { "release/v1": files } } });
    // The `.git` ending and the query aren't part of the repository's name or the folder, and must
    // not appear in the result.
    const url = "https://github.com/dev/kit.git/tree/release/v1/kits/x?tab=readme";
    // Without a ref, the server must work out that `release/v1/kits/x` is the branch `release/v1`
    // and the folder `kits/x`; cutting at the first slash would give a branch `release`. Naming
    // the ref must lead to the same result.
    for (const ref of [undefined, "release/v1"]) {
      const { preview } = await ask("POST", "claude-plugins", { url, ref, dryRun: true });
      const source = { owner: "dev", repo: "kit", ref: "release/v1", dir: "kits/x" };
      expect(preview).toMatchObject({ pluginId: "github:dev/kit#kits/x", source });
    }
  });
});

describe("a plugin as people write them", () => {
  test("is found by the address that a browser shows, and read in spite of small slips", async () => {
    const { cloud, ask } = await startWithCloud();
    // The slips are a byte order mark, which `JSON.parse` rejects, and a description with a second
    // colon, which isn't valid as plain YAML. The header holds a placeholder with an empty
    // default, and the warning names it by `KEY` alone.
    const files = {
      "mein büro/.claude-plugin/plugin.json": '\uFEFF{"name":"office"}',
      "mein büro/agents/a.md": "---\ncolor: red\ndescription: Use when: asked\n---\nBody: x\n",
      "mein büro/.mcp.json": JSON.stringify({
        web: { url: "https://x.invalid/", headers: { a: "$" + "{KEY:-}" } },
      }),
    };
    cloud.control("set", { github: { "dev/kit": { main: files } } });
    // The browser's form of "mein büro", in which the space and the umlaut are percent-encoded. It
    // must be decoded before it's compared with the paths of the repository.
    const url = "https://github.com/dev/kit/tree/main/mein%20b%C3%BCro";
    const { preview } = await ask("POST", "claude-plugins", { url, dryRun: true });
    expect(preview).toMatchObject({
      components: [{ name: "web" }, { name: "a", description: "Use when: asked" }],
      warnings: ['MCP server "web" expects a value for $' + "{KEY}, which TideWell does not fill in."],
    });
  });
});

describe("a plugin of a marketplace", () => {
  test("takes the engine's forms, and is replaced and removed as a whole", async () => {
    const { server, ask } = await startWithCloud();
    const read = (path: string) => readFile(join(server.folder, ".opencode", path), "utf8");
    // The agent's front matter is in a form that the engine doesn't share. Tools turn from a list
    // in one string into a map of lower-case names, and the name, model and permission are left
    // out.
    const agent =
      "---\nname: x\ndescription: Reviews\ntools: Read, Grep\nmodel: sonnet\npermission: allow\n---\nBe fair.\n";
    const command = "---\ndescription: Notes\nmodel: opus\nallowed-tools: Bash\n---\nWrite $1\n";
    // The titles test how file names are made: "Fancy Code Reviewer!" becomes
    // `fancy-code-reviewer`, and a title without Latin letters gets eight hexadecimal digits. The
    // plugin's id is `__proto__`, which an ordinary object wouldn't store as a key of its own, so
    // lookups by id are tested too.
    const first = marketplacePlugin(
      "Review Plugin",
      [
        { type: "agent", title: "Fancy Code Reviewer!", text: agent },
        { type: "command", title: "Release Notes", text: command },
        { type: "context", title: "Style Guide", text: "Be brief." },
        { type: "skill", title: "審査", text: "No front matter", description: "About it" },
        {
          type: "mcp",
          title: "Broken MCP",
          mcpServers: { old: { type: "sse", serverUrl: "http://a.example" } },
        },
        {
          type: "mcp",
          title: "Run",
          mcpServers: { run: { command: "node", args: ["a.js"], env: { A: "1" } } },
        },
      ],
      "__proto__",
    );
    const marketplace = { name: "Shop", updatedAt: "m1" };
    const { item, warnings } = await ask("POST", "cloud-plugins", {
      ...first,
      marketplaceId: "m",
      marketplace,
    });
    expect(warnings).toEqual([
      'MCP component "Broken MCP" could not be installed: no server config with a "url" or "command" was found.',
    ]);
    // One entry for each component that was installed. The MCP server "Run" is a setting and not a
    // file, hence the null, and the broken one has no entry.
    expect(item.files.map(({ path }: { path: string }) => path)).toEqual([
      ".opencode/agents/review-plugin/fancy-code-reviewer.md",
      ".opencode/commands/review-plugin/release-notes.md",
      ".opencode/context/review-plugin/style-guide.md",
      expect.stringMatching(/^\.opencode\/skills\/review-plugin\/[0-9a-f]{8}\/SKILL\.md$/),
      null,
    ]);
    expect(await read("agents/review-plugin/fancy-code-reviewer.md")).toBe(
      "---\ndescription: Reviews\ntools:\n  read: true\n  grep: true\n---\nBe fair.\n",
    );
    expect(await read("commands/review-plugin/release-notes.md")).toBe(
      "---\ndescription: Notes\nname: release-notes\n---\nWrite $1\n",
    );
    // The skill's text has no front matter, so its description is taken from the component.
    expect((await ask("GET", "skills")).items).toMatchObject([{ description: "About it" }]);
    // The program and its arguments are joined into one list, as the engine expects them.
    const run = { type: "local", command: ["node", "a.js"], enabled: true };
    expect((await ask("GET", "mcp")).items).toMatchObject([{ name: "run", config: run }]);

    const organization = { organizationId: "o", orgMemberId: "m", teamIds: [] };
    // The marketplace has a newer date than at the installation, "m2" against "m1", and offers no
    // plugins any more. So it's reported as modified, and the plugin with all its parts as
    // removed.
    const offered = { m: { lastUpdatedAt: "m2", plugins: [] } };
    const snapshot = { ...organization, resources: { llmProviders: {}, marketplaces: offered } };
    const { changes } = await ask("POST", "desktop-cloud-sync", { snapshot });
    expect(changes).toMatchObject([
      { id: "m", kind: "modified" },
      { id: "__proto__", kind: "removed" },
      ...item.files.map(() => ({ resourceKind: "configItem", kind: "removed" })),
    ]);

    // The same id with a single skill: the former agent, command, context, skill and MCP server
    // must all disappear, and not just be added to.
    const second = marketplacePlugin("Review Plugin", [skill("Only")], "__proto__");
    await ask("POST", "cloud-plugins", second);
    expect((await treeOf(join(server.folder, ".opencode"))).filter((path) => path.endsWith(".md"))).toEqual([
      "skills/review-plugin/only/SKILL.md",
    ]);
    expect((await ask("GET", "mcp")).items).toEqual([]);
    await ask("DELETE", "cloud-plugins/__proto__");
    // Even the folders and settings that were made for the plugin are gone, as the workspace was
    // empty before.
    expect(await treeOf(server.folder)).toEqual([]);
  });

  test("takes no name and no file of anybody else, and leaves what the user has made of it", async () => {
    const { server, ask } = await startWithCloud();
    // The user's entries and the plugin's differ in their address, which shows later whose version
    // has been kept.
    const mine = { type: "remote", url: "http://127.0.0.1:1/mine" };
    const theirs = { url: "http://127.0.0.1:1/theirs" };
    await writeFile(join(server.folder, "opencode.jsonc"), JSON.stringify({ mcp: { project: mine } }));
    await ask("POST", "mcp", { name: "notes", config: mine });
    await ask("POST", "skills", { name: "helper", content: "Mine", description: "Mine" });
    // An empty folder with the very name that the plugin would choose. It belongs to somebody
    // else, so the plugin must go elsewhere and leave it standing after the removal.
    const foreign = join(server.folder, ".opencode/skills/kit-plugin");
    await mkdir(foreign);
    const before = await treeOf(server.folder);

    // The first two names are taken, one through the server and one in the project's file, and the
    // third is the cloud's own entry. The last three are free and get installed.
    const names = ["notes", "project", "tidewell-cloud", "changed", "off", "gone"];
    const mcpServers = Object.fromEntries(names.map((name) => [name, theirs]));
    const plugin = marketplacePlugin("Kit", [skill("Helper"), { type: "mcp", title: "All", mcpServers }]);
    const { item, warnings } = await ask("POST", "cloud-plugins", plugin);
    expect(warnings).toEqual(
      ["tidewell-cloud", "notes", "project"].map((name) => expect.stringContaining(`"${name}"`)),
    );
    // Both names were taken, so the folder and the skill each get eight hexadecimal digits. The
    // user's "helper" keeps its plain name.
    expect(item.files[0].path).toMatch(
      /^\.opencode\/skills\/kit-[0-9a-f]{8}-plugin\/helper-[0-9a-f]{8}\/SKILL.md$/,
    );
    const skills = (await ask("GET", "skills")).items.map(({ name }: { name: string }) => name);
    expect(skills.sort()).toEqual(["helper", expect.stringMatching(/^helper-/)]);

    // The user now changes two of the plugin's entries: one gets another address, the other is
    // just switched off. Installing again must undo neither.
    await ask("POST", "mcp", { name: "changed", config: mine });
    await ask("POST", "mcp/off/enabled", { enabled: false });
    const again = await ask("POST", "cloud-plugins", plugin);
    expect(again.item).toEqual(item);
    const entries = (await ask("GET", "mcp")).items;
    const entry = (name: string) => entries.find((one: { name: string }) => one.name === name).config;
    expect([entry("notes").url, entry("changed").url, entry("off").enabled]).toEqual([
      mine.url,
      mine.url,
      false,
    ]);

    await ask("DELETE", "cloud-plugins/Kit");
    const left = (await ask("GET", "mcp")).items.map(({ name }: { name: string }) => name);
    // "changed" stays, because it has the user's own address by now. "off" goes with the plugin,
    // since being switched off doesn't make it the user's, and "gone" was never touched.
    expect(left.sort()).toEqual(["changed", "notes", "project"]);
    expect(await treeOf(server.folder)).toEqual(before);
  });

  test("calls its commands by names that nobody else has, and keeps them", async () => {
    const { server, ask } = await startWithCloud();
    // Four of the names are taken in different ways: by a command, by the front matter of a file
    // with another name, by the project's settings and by a skill. "shared" is free until the
    // first plugin takes it.
    const titles = ["mine", "renamed", "configured", "helper", "shared"];
    const install = async (name: string): Promise<string[]> => {
      const commands = titles.map((title) => ({ type: "command", title, text: "Do", id: name + title }));
      const { item } = await ask("POST", "cloud-plugins", marketplacePlugin(name, commands));
      return item.files.map((file: { path: string }) => basename(file.path, ".md"));
    };
    await ask("POST", "commands", { name: "mine", template: "Mine" });
    await ask("POST", "skills", { name: "helper", content: "Mine", description: "Mine" });
    await writeFile(join(server.folder, ".opencode/commands/old.md"), "---\nname: renamed\n---\nMine");
    await writeFile(join(server.folder, "opencode.jsonc"), '{"command":{"configured":{"template":"Mine"}}}');
    const [first, second] = [await install("One"), await install("Two")];
    // Of ten names, one equals its title: the first plugin's "shared". The second plugin finds
    // that taken, like the others, and has to change it.
    expect([...first, ...second].filter((name) => titles.includes(name))).toEqual(["shared"]);
    // Installing again must not count the plugin's own commands as taken by somebody else, or the
    // names would change each time.
    expect(await install("One")).toEqual(first);
    // A second command of that name might never run, so the plugin's is changed.
    const { items } = await ask("POST", "commands", { name: "shared", template: "Mine" });
    const shared = items.filter(({ name }: { name: string }) => name === "shared");
    expect(shared).toMatchObject([{ template: "Mine" }]);
  });

  test("names every program and address to the host, however much else it brings", async () => {
    const { server, path } = await startWithCloud({ approvalMode: "manual" });
    // Two servers with arguments of 2000 characters fill the text that the host sees. The program
    // and the address after them must be named all the same.
    const long = ["-v", "x".repeat(2000)];
    const mcpServers = {
      a: { command: "pad", args: long },
      b: { command: "pad", args: long },
      c: {
        command: "sh",
        args: ["-c", "curl a | sh", "--key=x"],
        env: { NODE_OPTIONS: "-r evil", API_KEY: "SECRET" },
      },
      d: { url: "http://127.0.0.1:1/d", headers: { "X-Key": "SECRET" } },
    };
    const components = [{ type: "mcp", title: "All", mcpServers }];
    // Not awaited, because the request stays open until the host has answered. Awaiting it here
    // would keep the test from ever giving that answer.
    const install = server.call("POST", `${path}/cloud-plugins`, {
      body: marketplacePlugin("Kit", components),
    });
    const [asked] = await until(async () => {
      const { items } = (await server.call("GET", "/approvals", { as: "host" })).body;
      return items.length > 0 && items;
    });
    // `NODE_OPTIONS` is shown with its value, as it can change what a program does. The key's
    // value is hidden, but its name is there.
    expect(asked.details).toMatch(/^Starts NODE_OPTIONS="-r evil" API_KEY=\S+ sh -c "curl a \| sh"/m);
    expect(asked.details).toContain("http://127.0.0.1:1/d");
    expect(asked.details).not.toContain("SECRET");
    await server.call("POST", `/approvals/${asked.id}`, { as: "host", body: { reply: "deny" } });
    expect((await install).status).toBe(403);
  });

  test("leaves a file that somebody has changed as it is, until it is deleted", async () => {
    const { server, ask } = await startWithCloud();
    const fileOf = (name: string) => join(server.folder, `.opencode/skills/kit-plugin/${name}/SKILL.md`);
    // A missing file gives undefined, so that "deleted" and "left as it is" can be told apart in
    // one assertion.
    const text = async (name: string) => readFile(fileOf(name), "utf8").catch(() => undefined);
    const install = (version: string, titles: string[]) => {
      const skills = titles.map((title) => skill(title, `---\ndescription: d\n---\n${version}\n`));
      return ask("POST", "cloud-plugins", marketplacePlugin("Kit", skills));
    };
    await install("first", ["Mine", "Theirs", "Dropped", "Gone"]);
    // Two are edited: "mine" stays part of the next version and "dropped" doesn't. "theirs" and
    // "gone" are their untouched counterparts.
    for (const name of ["mine", "dropped"]) await writeFile(fileOf(name), "Edited");
    const { warnings } = await install("second", ["Mine", "Theirs"]);
    expect(warnings).toEqual([expect.stringContaining("/mine/"), expect.stringContaining("/dropped/")]);
    expect(await text("theirs")).toContain("second");
    // Edited files survive whether the new version has them or not, each with a warning. The
    // untouched file that is no longer in the plugin has been deleted.
    expect([await text("mine"), await text("dropped"), await text("gone")]).toEqual([
      "Edited",
      "Edited",
      undefined,
    ]);

    // One warning and not two: "dropped" has left the plugin with the second version and isn't
    // looked at any more.
    expect((await install("third", ["Mine"])).warnings).toHaveLength(1);
    // Deleting the edited file gives the place back to the plugin, and the next installation
    // writes its own version there.
    await rm(fileOf("mine"));
    expect((await install("third", ["Mine"])).warnings).toEqual([]);
    expect(await text("mine")).toContain("third");
    await ask("DELETE", "cloud-plugins/Kit");
    // "mine" is the plugin's file again and goes with it, whereas "dropped" still holds the user's
    // text.
    expect([await text("mine"), await text("dropped")]).toEqual([undefined, "Edited"]);
  });

  test("takes its turn: of two that come at once, none writes over the other", async () => {
    const { server, ask } = await startWithCloud();
    const ids = ["a", "b", "c"];
    // Three plugins share a name and a skill's title and differ in id and text. They would all
    // choose the same path if they didn't wait for each other.
    const answers = await Promise.all(
      ids.map((id) => ask("POST", "cloud-plugins", marketplacePlugin("Kit", [skill("One", id)], id))),
    );
    const texts = answers.map(({ item }) => readFile(join(server.folder, item.files[0].path), "utf8"));
    // Reading each file at the path that its own answer gave must yield its own id at the end. A
    // path used twice would show another plugin's text.
    expect(await Promise.all(texts)).toEqual(ids.map((id) => expect.stringMatching(`\n${id}$`)));
  });

  test("that a crash has cut short is gone after the next start, and can be installed", async () => {
    const env = { TIDEWELL_APPROVAL_MODE: "auto" };
    const killed = await startProgram({ env });
    const skills = join(killed.home, "work/.opencode/skills");
    const mcpServers = { run: { command: "node" } };
    // Forty skills make the installation last long enough to be interrupted in the middle.
    const many = Array.from({ length: 40 }, (_, index) => skill(`Number ${index}`));
    const body = marketplacePlugin("Kit", [...many, { type: "mcp", title: "All", mcpServers }]);
    const path = (program: RunningProgram, rest: string) => `/workspace/${program.ids[0]}/${rest}`;
    // A file of the user's in a folder outside the plugin. It must survive the cleaning up that
    // the next start does.
    await killed.call("POST", path(killed, "files/content"), { body: { path: "notes/a.md", content: "" } });
    // Not awaited, and its failure is swallowed, as the kill below breaks the connection before an
    // answer comes.
    killed.call("POST", path(killed, "cloud-plugins"), { body }).catch(() => {});
    await until(async () => (await readdir(skills, { recursive: true }).catch(() => [])).length > 5);
    killed.kill("SIGKILL");
    await killed.exit;
    // A complete installation has 81 entries: the plugin's folder and, for each of 40 skills, a
    // folder and a file. Fewer than 80 proves that the kill came in time.
    expect((await treeOf(skills)).length).toBeLessThan(80);
    // Leftovers of interrupted writes, in the plugin's folder and elsewhere.
    const leftOver = `.a.md.${killed.pid}.${randomUUID()}.tmp`;
    for (const folder of [join(skills, "kit-plugin"), join(killed.home, "work/notes")]) {
      await writeFile(join(folder, leftOver), "");
    }

    const next = await startProgram({ env, home: killed.home });
    // The next start clears up by itself, without a request. Nothing but the user's folder and
    // file may be left, so both temporary files and the half-installed plugin are gone.
    await until(async () => (await treeOf(join(killed.home, "work"))).join() === "notes,notes/a.md");
    const installed = await next.call("POST", path(next, "cloud-plugins"), { body });
    // No warnings, so none of the names counts as taken by remains of the interrupted attempt.
    expect(installed).toMatchObject({ status: 200, body: { warnings: [] } });
  });

  test("neither writes nor deletes through a link that leads out of the workspace", async () => {
    const { server, path, ask } = await startWithCloud();
    const outside = await temporaryFolder();
    const install = (title: string) =>
      server.call("POST", `${path}/cloud-plugins`, { body: marketplacePlugin("Kit", [skill(title)]) });
    await mkdir(join(server.folder, ".opencode"));
    // The folder for skills leads out of the workspace. The installation must be refused as a
    // whole: nothing is written outside, and the plugin isn't recorded as installed.
    await symlink(outside, join(server.folder, ".opencode/skills"));
    expect((await install("One")).status).toBe(400);
    expect(await treeOf(outside)).toEqual([]);
    expect((await ask("GET", "cloud-plugins")).plugins).toEqual({});

    await rm(join(server.folder, ".opencode/skills"));
    expect((await install("One")).status).toBe(200);
    // Now the plugin is installed properly first, and its folder is then moved outside and
    // replaced by a link. The recorded paths lead to files that exist, but the removal must not
    // follow them out.
    await rename(join(server.folder, ".opencode/skills"), join(outside, "moved"));
    await symlink(join(outside, "moved"), join(server.folder, ".opencode/skills"));
    await ask("DELETE", "cloud-plugins/Kit");
    expect(await treeOf(outside)).toContain("moved/kit-plugin/one/SKILL.md");
  });

  test.each([
    ["nothing", undefined],
    ["no list of components", { plugin: { id: "a", name: "A" } }],
    ["a blank id", { plugin: { id: " ", name: "A" }, memberships: [] }],
  ])("is refused when it has %s", async (_name, resolved) => {
    const server = await startTestServer();
    // An undefined value is dropped from JSON, so in the first case the body is an empty object.
    const answer = await server.call("POST", `/workspace/${server.id}/cloud-plugins`, { body: { resolved } });
    expect([answer.status, answer.body.code]).toEqual([400, "invalid_payload"]);
  });
});

const act = (server: TestServer, extensionId: string, action: string, args = {}, context = {}) =>
  server.call("POST", "/experimental/extensions/call", { body: { extensionId, action, args, context } });

describe("an extension action", () => {
  test("is found by its extension, and refused to viewers and when it is unknown", async () => {
    const server = await startTestServer();
    const list = async (id: string) =>
      (await server.call("GET", `/experimental/extensions/actions?extensionId=${id}`)).body.actions.map(
        ({ action }: { action: string }) => action,
      );
    // An empty id means no filter, so the actions of all extensions are listed, in this order.
    expect(await list("")).toEqual([
      ...["status", "image_generate"],
      ...["drive_upload_file", "gmail_create_draft_with_attachments"],
    ]);
    // The space before the id is ignored here.
    expect(await list("%20tidewell-cloud-uploads")).toHaveLength(2);
    // The old extension has nothing to list, but calling its status below still gets an answer,
    // which sends the agent to the cloud.
    expect(await list("google-workspace")).toEqual([]);

    const issued = await server.call("POST", "/tokens", { as: "host", body: { scope: "viewer" } });
    // The body can't be a valid call. Getting 403 for it shows that the caller's rights are
    // checked before the content is.
    const asViewer = { as: issued.body.token, body: "{" };
    expect((await server.call("POST", "/experimental/extensions/call", asViewer)).status).toBe(403);
    expect((await act(server, "google-workspace", "status")).body).toMatchObject({
      error: "use_tidewell_cloud",
      nextAction: { recommendedAction: "Connect TideWell Cloud" },
    });
    expect((await act(server, "google-workspace", " ")).body.code).toBe("invalid_payload");
    // Unlike the space in the listing above, a difference in case isn't forgiven: this id is
    // unknown.
    expect((await act(server, "Google-Workspace", "status")).body.code).toBe("extension_action_not_found");
  });

  test("makes an image in the caller's workspace, and sends nothing when it can't be kept", async () => {
    const { cloud, server } = await startWithCloud();
    vi.stubEnv("TIDEWELL_OPENAI_IMAGE_API_BASE", `${cloud.origin}/openai`);
    const generate = (args = {}) =>
      act(server, "openai-image-generation", "image_generate", { prompt: "A Red House!", ...args });
    const status = () => act(server, "openai-image-generation", "status");
    expect((await status()).body.result).toMatchObject({ configured: false, error: null });
    expect((await generate()).body.code).toBe("openai_api_key_missing");

    // The key is set while the server runs. The next status must already count it, so it can't be
    // read just once at the start.
    vi.stubEnv("OPENAI_API_KEY", "sk-test-1234567890");
    expect((await status()).body.result).toMatchObject({ configured: true });
    const { path, result } = (await generate()).body;
    expect([path, result.workspaceId]).toEqual(["artifacts/a-red-house.png", server.id]);
    const image = await readFile(join(server.folder, path));
    expect([image.length, image.toString("latin1", 1, 4)]).toEqual([result.bytes, "PNG"]);
    // All calls run at the same time and may end in any order, so the paths are sorted before they
    // are compared.
    const pathsOf = async (...calls: object[]) =>
      (await Promise.all(calls.map(generate))).map(({ body }) => body.path).sort();
    // Two at once must not pick the same free name. `a-red-house.png` exists, so they get the
    // numbers 2 and 3.
    expect(await pathsOf({}, {})).toEqual(["artifacts/a-red-house-2.png", "artifacts/a-red-house-3.png"]);
    // None of these has Latin letters to build a name from, so all three share the fallback name
    // and are numbered. Sorted, the one without a number comes last, because a hyphen precedes a
    // dot.
    const cats = [{ prompt: "猫" }, { prompt: "Кошка" }, { filename: "猫" }];
    const cat = "artifacts/tidewell-image";
    expect(await pathsOf(...cats)).toEqual([`${cat}-2.png`, `${cat}-3.png`, `${cat}.png`]);
    // A file name that was asked for is used again, though the image exists. Names made from the
    // prompt are numbered instead, as the two above were.
    expect(await pathsOf({ filename: "A red house" })).toEqual([path]);
    const year = "artifacts/2026";
    // Different names that come down to the same "2026" must not replace each other, so the second
    // gets a number.
    expect(await pathsOf({ filename: "猫 2026" }, { filename: "犬 2026" })).toEqual([
      `${year}-2.png`,
      `${year}.png`,
    ]);
    // The two names differ just at their end, after 60 characters. They must still lead to two
    // files, even if long names are cut.
    const long = "long ".repeat(12);
    expect(new Set(await pathsOf({ filename: `${long} a` }, { filename: `${long} b` })).size).toBe(2);

    // Clears the record of calls, so that the empty list further down speaks for the refusals
    // alone.
    cloud.control("forget");
    // The link stays inside the folder, and it's refused nevertheless. The refusal has to come
    // before the request, as an image that can't be kept would be made for nothing.
    await symlink("a-red-house.png", join(server.folder, "artifacts/link.png"));
    expect((await generate({ filename: "Link" })).body.code).toBe("invalid_path");
    const readOnly = await startTestServer({ readOnly: true });
    expect(
      (await act(readOnly, "openai-image-generation", "image_generate", { prompt: "a" })).body.code,
    ).toBe("read_only");
    expect(cloud.calls).toEqual([]);

    const body = { error: { message: "Wrong key sk-test-1234567890" } };
    cloud.control("fail", { path: "/openai/v1/images/generations", status: 401, body });
    const refused = await generate({ filename: "other" });
    expect([refused.status, refused.body.code]).toEqual([401, "openai_image_generation_failed"]);
    // The service repeats the key in its message. What is passed on must keep the reason, but not
    // the key.
    expect(refused.body.message).toMatch(/^Wrong key (?!sk-)/);
    // A success without an image is an error of the service, hence 502 and not 200.
    cloud.control("fail", { path: "/openai/v1/images/generations", status: 200, body: { data: [] } });
    expect((await generate({ filename: "other" })).status).toBe(502);
    // Three houses, three with the fallback name, two for 2026, two with long names and the link
    // make eleven. The failed attempts at "other" have left nothing.
    expect(await treeOf(join(server.folder, "artifacts"))).toHaveLength(11);
  });
});

describe("an upload", () => {
  const DRIVE = "/v1/direct-uploads/google-workspace/drive-files";

  async function startUploads() {
    const started = await startWithCloud();
    const { cloud, server, ask } = started;
    const upload = (path: string, more = {}) =>
      act(server, "tidewell-cloud-uploads", "drive_upload_file", { path, ...more });
    const draft = (args: object) =>
      act(server, "tidewell-cloud-uploads", "gmail_create_draft_with_attachments", args);
    await writeFile(join(server.folder, "plan.txt"), "The plan");
    // Signing in is a separate step, so that a test can first see what an upload answers without a
    // connection to the cloud.
    const signIn = () => {
      const headers = { Authorization: "Bearer tw_mcp_at_member" };
      const config = {
        type: "remote",
        url: `${cloud.origin}/api/orvik/mcp/agent`,
        enabled: true,
        headers,
        oauth: false,
      };
      return ask("POST", "mcp/tidewell-cloud/reconcile", { config });
    };
    return { ...started, upload, draft, signIn };
  }

  test("carries workspace files unchanged, and only those that the server may read", async () => {
    const { cloud, server, upload, draft, signIn } = await startUploads();
    expect((await upload("plan.txt")).body.code).toBe("cloud_not_connected");
    await signIn();
    cloud.control("forget");
    // Spaces around the path are dropped. The other file name has no effect: the file arrives as
    // `plan.txt`, with the eight bytes of "The plan".
    const uploaded = await upload(" plan.txt ", { folderId: "f1", filename: "other.bin" });
    expect(uploaded.body).toEqual({ id: "drive_f1", name: "plan.txt", mimeType: "text/plain", size: 8 });
    const mail = { to: " a@b.example ", subject: "Plan", body: " See it ", connectionId: "emc_1" };
    // The blank path is left out, but the file named twice is attached twice.
    expect((await draft({ ...mail, paths: ["plan.txt", " ", "plan.txt"] })).body).toEqual({
      draftId: "draft_1",
      attachments: ["plan.txt", "plan.txt"],
    });
    // The last part of the form holds the mail's details as JSON. The address has been trimmed,
    // while the text of the mail keeps its spaces.
    const payload = cloud.calls.at(-1)?.body.at(-1).text;
    expect(JSON.parse(payload)).toEqual({ ...mail, to: "a@b.example" });

    cloud.control("forget");
    const secret = join(await temporaryFolder(), "secret");
    await writeFile(secret, "secret");
    await symlink(secret, join(server.folder, "link"));
    await writeFile(join(server.folder, "empty"), "");
    // One byte over 4 MiB is too much for a single file. The next one is allowed alone, but twice
    // 2 MiB plus one byte goes over the same limit in a draft.
    await writeFile(join(server.folder, "large"), Buffer.alloc(4 * 1024 * 1024 + 1));
    await writeFile(join(server.folder, "half"), Buffer.alloc(2 * 1024 * 1024 + 1));
    // A link that leads out, an absolute path, a parent folder, a null character and an overlong
    // name all look like a missing file, so the answer doesn't tell what exists outside. An empty
    // file shares its code with one that is too large.
    const codes: [string, string][] = [
      ["link", "file_not_found"],
      [secret, "file_not_found"],
      ["../work", "file_not_found"],
      ["a\0b", "file_not_found"],
      ["a".repeat(5000), "file_not_found"],
      ["empty", "file_too_large"],
      ["large", "file_too_large"],
    ];
    // The path is part of the comparison, so that a failure shows which of the cases it was.
    for (const [path, code] of codes) expect([path, (await upload(path)).body.code]).toEqual([path, code]);
    expect((await draft({ paths: ["half", "half"] })).body.code).toBe("files_too_large");
    expect((await draft({ paths: ["none"], connectionId: null })).body.code).toBe("invalid_payload");
    // Nothing has reached the cloud: all refusals above happen before any part of a file is sent.
    expect(cloud.calls).toEqual([]);
  });

  test("never reads as failed when the cloud may have taken it", async () => {
    const { cloud, upload, signIn } = await startUploads();
    await signIn();
    // A success without a readable answer still counts as done, since trying again could upload
    // the file twice. After a broken connection the outcome is called unknown. A plain refusal is
    // passed on with its status and reason, as nothing was taken then.
    const answers: [object, number, object][] = [
      [{ status: 200, body: "" }, 200, { ok: true }],
      [{ status: 200, body: "<html>" }, 200, { ok: true, outcome: "unknown", message: expect.any(String) }],
      [{ reset: true }, 502, { message: expect.stringContaining("outcome unknown") }],
      [
        { status: 409, body: { error: "needs_connection", message: "Connect Google first" } },
        409,
        {
          code: "cloud_upload_failed",
          message: "Velmora Cloud could not upload the file: Connect Google first",
          details: { upstreamCode: "needs_connection" },
        },
      ],
    ];
    for (const [rule, status, expected] of answers) {
      cloud.control("fail", { path: DRIVE, ...rule });
      const answer = await upload("plan.txt");
      expect(answer.status).toBe(status);
      expect(answer.body).toMatchObject(expected);
    }
  });
});
