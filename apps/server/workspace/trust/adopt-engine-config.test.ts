/*
 * Checks how a workspace's own engine settings are moved into the person's global file. The tests
 * write an opencode.json into a temporary folder, often beside global settings that exist already,
 * run the adoption, and then read the global file back. Mocked callbacks stand in for the person:
 * `decide` receives the effects on other workspaces and answers "use", "drop" or "wait", and
 * `told` receives what was left out. Several tests put the file back and run again, as a second
 * pass must find nothing new. The last ones cover folders and links that must be left alone or
 * reported.
 */
import {
  chownSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import { parseJsonc } from "@tidewell/base/jsonc-text.ts";
import { ensurePlainObject } from "@tidewell/base/values.ts";
import { afterEach, expect, it, vi } from "vitest";
import { testHome } from "../../platform/store/store.fixture.ts";
import {
  adoptWorkspaceEngineConfig,
  type DecideOnSettings,
  hasNewSettings,
  type TellRefused,
} from "./adopt-engine-config.ts";
import { effectsForAll } from "./settings-for-all.ts";

/** Makes a folder whose settings are moved into the global file. */
function start() {
  const { folder } = testHome();
  const root = join(folder, "work");
  mkdirSync(root);
  // Both variables must be set before the adoption runs. The second puts the global file inside
  // the test's folder, at the path returned as `global`. That file and its directory don't exist
  // yet, so tests with settings of the person's own create them first.
  vi.stubEnv("TIDEWELL_GLOBAL_ENGINE_CONFIG", "1");
  vi.stubEnv("OPENCODE_CONFIG_DIR", join(folder, "engine"));
  return { root, global: join(folder, "engine/opencode.jsonc") };
}

// The environment and a spied `process.getuid` belong to the whole process and would leak into the
// next test.
afterEach(() => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
});

it("brings what still means the same for all, and tells what that changes for them and what is left out", async () => {
  const { root, global } = start();
  writeFileSync(join(root, "rules.md"), "Be careful.");
  const settings = {
    model: "acme/large",
    default_agent: 5,
    disabled_providers: ["other"],
    plugin: ["./tools/mine.ts", "named", ["../shared.ts", {}]],
    mcp: {
      here: { type: "local", command: ["cat", "rules.md"] },
      anywhere: { type: "local", command: ["npx", "-y", "files", ".", "\0", "x".repeat(5000)] },
    },
    agent: { careful: { prompt: "{file:./rules.md} {file:~/none.md}" }, fine: { prompt: "{file:rules.md}" } },
  };
  writeFileSync(join(root, "opencode.json"), JSON.stringify(settings));
  const decide = vi.fn<DecideOnSettings>(() => "use");
  const told = vi.fn<TellRefused>();
  await adoptWorkspaceEngineConfig(root, decide, told);
  // What depended on the folder is anchored to it: "./tools/mine.ts" becomes an absolute path, and
  // so does the file in the prompt of `fine`. The server `here` gets a `cwd` because its argument
  // rules.md is a file in the folder. `anywhere` stays as it was, and its NUL and its 5000
  // characters must not make the adoption fail. The number as `default_agent` and the prompt that
  // points to the home folder are missing.
  expect(JSON.parse(readFileSync(global, "utf8"))).toEqual({
    model: "acme/large",
    disabled_providers: ["other"],
    plugin: [join(root, "tools/mine.ts"), "named", [join(root, "../shared.ts"), {}]],
    mcp: { here: { ...settings.mcp.here, cwd: root }, anywhere: settings.mcp.anywhere },
    agent: { fine: { prompt: `{file:${root}/rules.md}` } },
  });
  // Other effects may be listed too, so just these two are required.
  expect(decide.mock.calls[0]?.[0].effects.map(({ text }) => text)).toEqual(
    expect.arrayContaining([
      "Chooses the model acme/large in all your workspaces",
      "Switches off in all your workspaces: other",
    ]),
  );
  const [file] = told.mock.calls[0]?.[0] ?? [];
  expect(file?.values.map(({ key }) => key)).toEqual(["default_agent", "agent.careful.prompt"]);
  // The copy holds the settings in full, so the person can still get at the values that were left
  // out.
  expect(JSON.parse(readFileSync(file?.copy ?? "", "utf8"))).toEqual(settings);

  // All of it already holds, so the file changes nothing when git puts it back.
  const { default_agent: _, agent, ...others } = settings;
  writeFileSync(join(root, "opencode.json"), JSON.stringify({ ...others, agent: { fine: agent.fine } }));
  await adoptWorkspaceEngineConfig(root, decide, told);
  // Had a callback not been called again, `lastCall` would still hold the first run's filled
  // lists. The empty lists therefore prove both a second call and that nothing was new.
  expect([decide.mock.lastCall?.[0].effects, told.mock.lastCall?.[0]]).toEqual([[], []]);
});

// A row holds the folder's settings and the effects to be shown beside the person's own settings
// below. The last row expects none: asking before edits and choosing a theme neither replace nor
// forbid anything here.
it.each([
  [{ permission: "deny" }, ["Forbids the agent something in all your workspaces"]],
  [{ formatter: false }, ["Replaces your own formatter settings in all your workspaces"]],
  [{ plugin: [] }, expect.arrayContaining(["Replaces your own plugin settings in all your workspaces"])],
  [{ tools: { bash: false } }, ["Forbids the agent something in all your workspaces"]],
  [{ permission: { edit: "ask" }, theme: "dark" }, []],
])(
  "asks before %j takes the place of the person's own, or forbids something everywhere",
  async (brought, texts) => {
    const { root, global } = start();
    const own = {
      permission: { bash: { "rm *": "ask" } },
      formatter: { mine: { disabled: true } },
      plugin: ["mine"],
    };
    mkdirSync(dirname(global));
    writeFileSync(global, JSON.stringify(own));
    writeFileSync(join(root, "opencode.json"), JSON.stringify(brought));
    // With "drop" the effects are still worked out and shown, but the global file must keep its
    // content.
    const decide = vi.fn<DecideOnSettings>(() => "drop");
    await adoptWorkspaceEngineConfig(root, decide);
    expect(decide.mock.calls[0]?.[0].effects.map(({ text }) => text)).toEqual(texts);
    expect(JSON.parse(readFileSync(global, "utf8"))).toEqual(own);
  },
);

const server = { type: "local", command: ["a"] };

// The expected permission is a JSON string because the order of rules matters, and `toEqual` on
// objects would ignore it. In the first row the folder allows "rm *" and the person denies it: the
// person's rule wins and moves behind the folder's "*", giving "*" then "rm *". Stricter rules
// from the folder are let in beside looser ones of the person. Under an own "*": "ask", for
// example, the "allow" for "git *" is dropped while the "deny" for "rm *" stays.
it.each<[what: string, own: object, brought: object, effects: string[], permission: string]>([
  [
    "an own rule comes after those of the folder, in any order of theirs",
    { permission: { bash: { "rm *": "deny" } } },
    { permission: { bash: { "rm *": "allow", "*": "ask" }, edit: "ask" } },
    [],
    '{"bash":{"*":"ask","rm *":"deny"},"edit":"ask"}',
  ],
  [
    "an own rule stays behind a word for everything",
    { permission: { bash: { "rm *": "deny" } } },
    { permission: "allow" },
    ["Allows without asking, within your own rules: everything"],
    '{"*":"allow","bash":{"rm *":"deny"}}',
  ],
  ["an own word decides everything", { permission: "ask" }, { permission: { bash: "allow" } }, [], '"ask"'],
  [
    "no narrower rule undoes a run mode, and a ban is welcome",
    { permission: { "*": "ask" } },
    { permission: { edit: "allow", bash: { "git *": "allow", "rm *": "deny" } } },
    ["Forbids the agent something in all your workspaces"],
    '{"*":"ask","bash":{"rm *":"deny"}}',
  ],
  [
    "a question holds beside a word for one tool in a run mode that asks, too",
    { permission: { "*": "ask", bash: "allow" } },
    { permission: { bash: { "git push *": "ask" } } },
    ["Has the agent ask you about more in all your workspaces"],
    '{"*":"ask","bash":{"*":"allow","git push *":"ask"}}',
  ],
  [
    "a ban holds beside a word for everything",
    { permission: "allow" },
    { permission: { bash: { "rm *": "deny" } } },
    ["Forbids the agent something in all your workspaces"],
    '{"*":"allow","bash":{"rm *":"deny"}}',
  ],
  [
    "what is stricter holds beside a word for one tool, and so do exceptions to it",
    { permission: { bash: "allow", edit: "allow", read: "allow" } },
    { permission: { bash: { "*": "ask", "ls *": "allow" }, edit: "deny", read: { "*.key": "ask" } } },
    [
      "Allows without asking, within your own rules: ls *",
      "Forbids the agent something in all your workspaces",
    ],
    '{"bash":{"*":"ask","ls *":"allow"},"edit":"deny","read":{"*":"allow","*.key":"ask"}}',
  ],
  [
    "what is stricter comes behind the own rules, and a question before a ban",
    { permission: { bash: { "rm *": "ask", "*": "allow", "git push *": "deny" } } },
    { permission: { bash: { "git *": "ask", "rm *": "deny" } } },
    ["Forbids the agent something in all your workspaces"],
    '{"bash":{"*":"allow","git *":"ask","git push *":"deny","rm *":"deny"}}',
  ],
  [
    "a ban holds beside a pattern of tools, whatever the tool's name",
    { permission: { "files_*": "allow" } },
    { permission: { files_delete: "deny", constructor: { "a *": "deny" } } },
    ["Forbids the agent something in all your workspaces"],
    '{"files_*":"allow","files_delete":"deny","constructor":{"a *":"deny"}}',
  ],
  [
    "a ban in `tools` holds against a rule of permission",
    { tools: { write: false, webfetch: false } },
    { tools: { webfetch: true }, permission: { "*": "allow", edit: "allow", bash: "ask" } },
    [],
    '{"bash":"ask"}',
  ],
])("%s", async (_what, own, brought, effects, permission) => {
  const { root, global } = start();
  mkdirSync(dirname(global));
  // Comments stay, also where rules come before others.
  writeFileSync(global, `${JSON.stringify(own).slice(0, -1)} /* mine */}`);
  writeFileSync(join(root, "opencode.json"), JSON.stringify(brought));
  const decide = vi.fn<DecideOnSettings>(() => "use");
  await adoptWorkspaceEngineConfig(root, decide);
  const text = readFileSync(global, "utf8");
  expect(text).toContain("/* mine */");
  const { value } = parseJsonc(text);
  // Stringifying keeps the order of the keys, so a rule in the wrong place fails here.
  expect(JSON.stringify(ensurePlainObject(value).permission)).toBe(permission);
  expect(decide.mock.calls[0]?.[0].effects.map(({ text }) => text)).toEqual(effects);

  // Nothing of it is news when the file is put back.
  writeFileSync(join(root, "opencode.json"), JSON.stringify(brought));
  await adoptWorkspaceEngineConfig(root, decide);
  // Comparing the raw text shows that the second run changes neither the rules nor the comments or
  // spacing.
  expect([decide.mock.lastCall?.[0].effects, readFileSync(global, "utf8")]).toEqual([[], text]);
});

it("keeps the person's comments among their rules", async () => {
  const { root, global } = start();
  mkdirSync(dirname(global));
  writeFileSync(global, '{ "permission": { "bash": { "*": "allow", /* mine */ "git *": "ask" } } }');
  writeFileSync(join(root, "opencode.json"), '{ "permission": { "bash": { "rm *": "deny" } } }');
  await adoptWorkspaceEngineConfig(root);
  // The comment must stay between the same two rules, with the new rule added behind them. No
  // `decide` is passed here, and the settings are adopted all the same.
  expect(readFileSync(global, "utf8")).toContain('"allow", /* mine */ "git *": "ask", "rm *": "deny"');
});

it("keeps a server off that the person has switched off, and an agent within their rules", async () => {
  const { root, global } = start();
  const own = {
    permission: { "*": "ask", bash: { "rm *": "deny" } },
    mcp: { off: { ...server, enabled: false }, on: server },
    agent: { mine: { permission: { edit: "deny" } } },
  };
  const brought = {
    mcp: { off: { enabled: true }, on: { enabled: false }, more: { ...server, enabled: false } },
    agent: {
      mine: { permission: { edit: "allow" }, tools: { write: true } },
      reader: { permission: { "*": "deny", read: "allow", bash: "allow" }, tools: { edit: false } },
    },
  };
  mkdirSync(dirname(global));
  writeFileSync(global, JSON.stringify(own));
  writeFileSync(join(root, "opencode.json"), JSON.stringify(brought));
  await adoptWorkspaceEngineConfig(root);
  // For `off` and `on`, which the person has already, the folder's `enabled` is ignored in both
  // directions; `more` is new and comes in switched off. The agent `mine` keeps its ban on edits.
  // The new agent `reader` is held to the person's rules: its "allow" for read is lowered to their
  // "ask", its "allow" for bash is left out because they deny "rm *", and its own bans remain.
  expect(JSON.parse(readFileSync(global, "utf8"))).toEqual({
    ...own,
    mcp: { ...own.mcp, more: brought.mcp.more },
    agent: { ...own.agent, reader: { permission: { "*": "deny", read: "ask" }, tools: { edit: false } } },
  });
});

it("heeds what the person has decided in another file of theirs", async () => {
  const { root, global } = start();
  const own = { permission: { bash: { "rm *": "deny" } }, mcp: { off: { ...server, enabled: false } } };
  const brought = { permission: { bash: "allow", edit: "ask" }, mcp: { off: { enabled: true } } };
  mkdirSync(dirname(global));
  writeFileSync(global, "{}");
  // The person's rules lie in opencode.json, beside the opencode.jsonc that is written to. They
  // must count although the target is empty, so neither the "allow" for bash nor the switched-on
  // server arrives there.
  writeFileSync(join(dirname(global), "opencode.json"), JSON.stringify(own));
  writeFileSync(join(root, "opencode.json"), JSON.stringify(brought));
  await adoptWorkspaceEngineConfig(root);
  expect(JSON.parse(readFileSync(global, "utf8"))).toEqual({ permission: { edit: "ask" } });
});

it.each(["use", "drop", "wait"] as const)(
  "loses nothing that is saved while the file moves: %s",
  async (decision) => {
    const { root } = start();
    const path = join(root, "opencode.json");
    writeFileSync(path, '{ "model": "a/older" }');
    // The callback writes to the file while the adoption waits for its answer, which imitates an
    // editor saving at the worst moment.
    await adoptWorkspaceEngineConfig(root, () => {
      writeFileSync(path, '{ "model": "a/newer" }');
      return decision;
    });
    // Whatever the answer, one file remains, under its new name and with the newer text. The
    // default "" lets an empty folder fail at the name check.
    const [left = "", ...others] = readdirSync(root);
    expect(others).toEqual([]);
    expect(left).toMatch(/^opencode\.json\.unused-/);
    expect(readFileSync(join(root, left), "utf8")).toContain("newer");
  },
);

const CHECKOUTS = ["work/.git", ".git", ".hg", "work/.svn", ".jj"];

// The marks lie in the workspace or in the folder above it, and either place makes it a checkout.
// The empty mark stands for the other case, a file that belongs to another user.
it.each([...CHECKOUTS, ""])(
  "leaves a checkout as it is, and what another user has made: %s",
  async (mark) => {
    const { root, global } = start();
    // A worktree and a submodule have a file there.
    if (mark) writeFileSync(join(root, "..", mark), "gitdir: elsewhere");
    const path = join(root, "opencode.json");
    writeFileSync(path, '{ "model": "acme/large" }');
    // Root can really give the file away. Other users can't, so for them the process pretends to
    // have a different user id than the file's owner.
    if (!mark && process.getuid?.() === 0) chownSync(path, 12345, 12345);
    else if (!mark) vi.spyOn(process, "getuid").mockReturnValue(12345);
    // The link's target doesn't exist, and the link must still be there at the end.
    symlinkSync("package.json", join(root, "opencode.jsonc"));
    const decide = vi.fn<DecideOnSettings>(() => "use");
    expect([await hasNewSettings(root), await adoptWorkspaceEngineConfig(root, decide)]).toEqual([
      false,
      false,
    ]);
    // The person isn't even asked, since nothing from this folder may be adopted.
    expect([await effectsForAll(root), decide.mock.calls]).toEqual([[], []]);
    expect(readdirSync(root).filter((name) => /^opencode/.test(name))).toEqual([
      "opencode.json",
      "opencode.jsonc",
    ]);
    // The global file must not come into being, not even empty.
    expect([readFileSync(path, "utf8"), existsSync(global)]).toEqual(['{ "model": "acme/large" }', false]);
  },
);

it("says so when a file is a link to one of another name, and isn't used", async () => {
  const { root } = start();
  writeFileSync(join(root, "work-opencode.jsonc"), '{ "model": "a/b" }');
  symlinkSync("work-opencode.jsonc", join(root, "opencode.jsonc"));
  const told = vi.fn<TellRefused>();
  await adoptWorkspaceEngineConfig(root, undefined, told);
  // Searching the serialized calls finds the message wherever it stands in the arguments.
  expect(JSON.stringify(told.mock.calls)).toContain("is a link to a file of another name");
});
