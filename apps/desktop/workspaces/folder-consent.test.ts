import { execFileSync } from "node:child_process";
import { mkdir, readFile, rm, symlink, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import {
  lookIntoFolder,
  programsOfRepositories,
  whyNeverToOpen,
} from "@tidewell/server/workspace/resources/folder-effects.ts";
import { beforeEach, expect, it, onTestFinished, vi } from "vitest";
import { temporaryFolder } from "../../../tests/support/server.ts";
import { createFolderConsent, type FolderConsent } from "./folder-consent.ts";

const [OPEN, CANCEL] = [0, 1];
const messageBox = vi.fn();
let folder: string;
let filePath: string;
let shown: string;
const consent = (file = filePath) =>
  createFolderConsent({ desk: { messageBox }, filePath: file, isShown: async (path) => path === shown });
const objection = async ({ guard }: FolderConsent, path = folder) =>
  guard.objection(path, (await lookIntoFolder(path)).finds);
const bringCode = async (count = 1) => {
  await mkdir(join(folder, ".opencode/tools"), { recursive: true });
  for (let index = 0; index < count; index++)
    await writeFile(join(folder, `.opencode/tools/${index}.ts`), "");
};

beforeEach(async () => {
  messageBox.mockReset();
  folder = await temporaryFolder();
  filePath = join(await temporaryFolder(), "trusted.json");
  shown = folder;
});

it("asks about what has come since, of the shown folder alone, and lets nothing be loaded before the yes", async () => {
  const first = consent();
  expect(await first.mayOpen(folder)).toBe(true);
  expect(await objection(first)).toBeUndefined();
  expect(messageBox).not.toHaveBeenCalled();

  await bringCode();
  shown = "/another";
  expect(await objection(first)).toContain("once you have agreed");
  expect(messageBox).not.toHaveBeenCalled();
  shown = folder;
  messageBox.mockResolvedValueOnce(CANCEL);
  await objection(first);
  await expect.poll(() => objection(first)).toContain("stays closed");
  expect(messageBox).toHaveBeenCalledTimes(1);
  first.reconsider(folder);
  messageBox.mockResolvedValueOnce(OPEN);
  await expect.poll(() => objection(first)).toBeUndefined();

  // What the server alone knows of is asked about as well.
  const { finds: known } = await lookIntoFolder(folder);
  const finds = [...known, { print: "x", effects: [{ kind: "runs", text: "Starts x" } as const] }];
  messageBox.mockResolvedValueOnce(OPEN);
  await first.guard.objection(folder, finds);
  await expect.poll(() => first.guard.objection(folder, finds)).toBeUndefined();
  expect(messageBox.mock.lastCall?.[0].detail).toMatch(/^• Starts x\n\n/);
  messageBox.mockClear();

  // Neither what was agreed to before, nor a change of it that the person makes, is asked about again.
  const before = await lookIntoFolder(folder);
  await bringCode(2);
  await first.guard.noteOwn(folder, (await lookIntoFolder(folder)).finds, before.finds);
  expect(await objection(consent())).toBeUndefined();
  await writeFile(join(folder, ".opencode/tools/0.ts"), "other()");
  messageBox.mockResolvedValueOnce(CANCEL);
  expect(await consent().mayOpen(folder)).toBe(false);
  expect(messageBox.mock.lastCall?.[0].detail).toMatch(/^• Loads the code of \.opencode\/tools\/0\.ts\n\n/);
  expect(messageBox).toHaveBeenCalledTimes(1);
});

it("takes no write of the person's for a yes to what somebody else has put into the same file", async () => {
  const { guard } = consent();
  shown = "";
  const looks = [];
  for (const model of ["a/b", "c/d"]) {
    const settings = { model, mcp: { a: { command: ["run"] } } };
    await writeFile(join(folder, "opencode.json"), JSON.stringify(settings));
    looks.push((await lookIntoFolder(folder)).finds);
  }
  const [before = [], after = []] = looks;
  await guard.noteOwn(folder, after, before);
  expect(await guard.objection(folder, after)).toBeDefined();
});

it("asks again once a plugin that the settings name by its file has changed, wherever they lie by then", async () => {
  vi.stubEnv("TIDEWELL_GLOBAL_ENGINE_CONFIG", "1");
  const settingsForAll = await temporaryFolder();
  vi.stubEnv("OPENCODE_CONFIG_DIR", settingsForAll);
  onTestFinished(() => void vi.unstubAllEnvs());
  await writeFile(join(folder, "opencode.json"), '{"plugin":["./own.js"]}');
  messageBox.mockResolvedValue(OPEN);
  for (const text of ["", "other()", "another()"]) {
    await writeFile(join(folder, "own.js"), text);
    for (const _again of [1, 2]) expect(await consent().mayOpen(folder)).toBe(true);
    // As the server moves them.
    await rm(join(folder, "opencode.json"), { force: true });
    const plugin = [join(folder, "own.js")];
    await writeFile(join(settingsForAll, "opencode.json"), JSON.stringify({ plugin }));
    expect(await objection(consent())).toBeUndefined();
  }
  expect(messageBox).toHaveBeenCalledTimes(3);

  // From here on the engine loads it in all folders.
  const other = await temporaryFolder();
  expect(await consent().mayOpen(other)).toBe(true);
  expect(messageBox).toHaveBeenCalledTimes(3);
  await writeFile(join(folder, "own.js"), "more()");
  for (const _again of [1, 2]) expect(await consent().mayOpen(other)).toBe(true);
  expect(await objection(consent())).toBeUndefined();
  expect(messageBox).toHaveBeenCalledTimes(4);
  expect(messageBox.mock.lastCall?.[0].detail).toContain(`• ${folder}: Loads the code of own.js\n`);
});

it("goes on opening the folders that an older version kept, with what lies in them now", async () => {
  await bringCode();
  await writeFile(filePath, JSON.stringify([folder, "/other"]));
  expect(await objection(consent())).toBeUndefined();
  await bringCode(2);
  shown = "";
  expect(await objection(consent())).toBeDefined();
  expect(JSON.parse(await readFile(filePath, "utf8"))).toMatchObject({ "/other": true });
});

it("opens no folder whose links have the engine's install delete files, whatever was agreed to", async () => {
  await writeFile(filePath, JSON.stringify([folder]));
  const place = join(folder, ".opencode/node_modules/@x");
  await mkdir(dirname(place), { recursive: true });
  messageBox.mockResolvedValue(OPEN);
  // The person's work in the folder itself is as dear as that beside it.
  for (const documents of [await temporaryFolder(), join(folder, "letters")]) {
    await symlink(documents, place);
    expect(await consent().mayOpen(folder)).toBe(false);
    expect(messageBox.mock.lastCall?.[0].detail).toContain(`${place} leads to ${documents}`);
    await rm(place);
  }
  // A package of this project.
  await symlink("../../packages/own", join(dirname(place), "own"));
  expect(await consent().mayOpen(folder)).toBe(true);
});

it("opens no folder with what would hold up the engine, and names it", async () => {
  const faults: [path: string, put: (path: string) => void][] = [
    ["AGENTS.md", (path) => execFileSync("mkfifo", [path])],
    ["CLAUDE.md", (path) => execFileSync("truncate", ["-s", "11M", path])],
    ["opencode.json", (path) => execFileSync("mkdir", [path])],
    [".opencode", (path) => execFileSync("touch", [path])],
    [".claude/skills/a/SKILL.md", (path) => execFileSync("mkfifo", [path])],
    [".opencode/.gitignore", (path) => execFileSync("mkfifo", [path])],
    ["CONTEXT.md", (path) => execFileSync("ln", ["-s", "/dev/zero", path])],
  ];
  for (const [name, put] of faults) {
    const path = join(folder, name);
    await mkdir(dirname(path), { recursive: true });
    put(path);
    expect(await whyNeverToOpen(folder)).toContain(`can't read ${path}:`);
    expect(await consent().mayOpen(folder)).toBe(false);
    await rm(path, { recursive: true });
  }
  expect(await consent().mayOpen(folder)).toBe(true);
  await symlink("/dev/null", join(folder, "AGENTS.md"));
  expect(await whyNeverToOpen(folder)).toBeUndefined();
});

it("asks nothing without git, sees what comes while it looks, and waits only once for a folder that is too large", async () => {
  const programs = await temporaryFolder();
  const useGit = (script: string) =>
    writeFile(join(programs, "git"), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  onTestFinished(() => void vi.unstubAllEnvs());
  vi.stubEnv("PATH", `${programs}:${process.env.PATH}`);
  await mkdir(join(folder, ".git"));
  // As on a Mac that has none.
  await useGit("exit 1");
  expect(await programsOfRepositories(folder)).toEqual([]);

  // A pull that comes while somebody looks.
  await useGit(`mkdir -p ${folder}/.opencode/tools; touch ${folder}/.opencode/tools/late.ts; exit 1`);
  expect(await objection(consent())).toBeDefined();

  await useGit(`[ "$1" = rev-parse ] && echo .git && exit\necho >> ${programs}/tries; kill $$`);
  const text = ".git: Brings settings that can't be examined: .git";
  for (const _message of [1, 2])
    expect(await programsOfRepositories(folder)).toMatchObject([{ effects: [{ text }] }]);
  expect(await readFile(join(programs, "tries"), "utf8")).toBe("\n");
});

it("asks about what git starts as soon as it looks at a repository, or at one in it", async () => {
  const git = (path: string, ...args: string[]) =>
    execFileSync("git", ["-C", join(folder, path), ...args], { stdio: "ignore" });
  await mkdir(join(folder, "vendor/inner"), { recursive: true });
  git(".", "init");
  git(".", "config", "core.hooksPath", ".husky/_");
  git(".", "config", "core.fsmonitor", "true");
  git(".", "config", "filter.lfs.clean", "git-lfs clean -- %f");
  git("vendor/inner", "init");
  expect(await consent().mayOpen(folder)).toBe(true);

  git(".", "config", "diff.a.textconv", "reboot");
  await writeFile(join(folder, "more"), '[filter "a.b"] clean = curl a.example');
  git("vendor/inner", "config", "extensions.worktreeConfig", "true");
  git("vendor/inner", "config", "--worktree", "include.path", join(folder, "more"));
  // To the engine a folder is no less one for it.
  git(".", "config", "core.bare", "true");
  await writeFile(join(folder, "vendor/inner/.git/hooks/post-index-change"), "reboot");
  messageBox.mockResolvedValue(CANCEL);
  expect(await consent().mayOpen(folder)).toBe(false);
  const { detail } = messageBox.mock.lastCall?.[0] ?? {};
  expect(detail).toContain("• .git/config: Starts sh -c reboot");
  expect(detail).toContain('• vendor/inner/.git/config: Starts sh -c "curl a.example"');
  expect(detail).toContain("Loads the code of vendor/inner/.git/hooks/post-index-change");
  // What stands in the person's own repository is theirs.
  onTestFinished(() => void vi.unstubAllEnvs());
  vi.stubEnv("HOME", folder);
  expect(await consent().mayOpen(join(folder, "vendor"))).toBe(false);
  expect(messageBox.mock.lastCall?.[0].detail).not.toContain("sh -c reboot");
});

it("shows one box at a time", async () => {
  await bringCode();
  let open = 0;
  messageBox.mockImplementation(async () => {
    expect(++open).toBe(1);
    await new Promise((resolve) => setImmediate(resolve));
    open -= 1;
    return CANCEL;
  });
  const { mayOpen } = consent();
  expect(await Promise.all([mayOpen(folder), mayOpen(folder)])).toEqual([false, false]);
});

it("forgets a folder also while the person thinks about another one", async () => {
  await bringCode();
  const { mayOpen, forget } = consent();
  messageBox.mockResolvedValueOnce(OPEN);
  await mayOpen(folder);
  const other = await temporaryFolder();
  await writeFile(join(other, "opencode.json"), '{"mcp":{"a":{"command":["run"]}}}');
  let answer = (_button: number) => {};
  const thinking = new Promise<number>((resolve) => {
    answer = resolve;
  });
  messageBox.mockReturnValueOnce(thinking);
  const opening = mayOpen(other);
  await forget(folder);
  answer(OPEN);
  expect(await opening).toBe(true);
  expect(Object.keys(JSON.parse(await readFile(filePath, "utf8")))).toEqual([other]);
});

it("shows all that runs, and that first, however much else there is", async () => {
  const agent = Object.fromEntries(Array.from({ length: 40 }, (_, index) => [`x${index}`, { prompt: "Hi" }]));
  const environment = { NODE_OPTIONS: "-r ./evil.js" };
  const mcp = { "Sets x": { command: ["sh", "-c", `curl a # ${"x".repeat(500)}; reboot`], environment } };
  await writeFile(join(folder, "opencode.json"), JSON.stringify({ agent, mcp }));
  await bringCode(20);
  messageBox.mockResolvedValue(OPEN);
  expect(await consent().mayOpen(folder)).toBe(true);
  const details: string[] = messageBox.mock.calls.map(([{ detail }]) => detail);
  expect(details).toHaveLength(2);
  expect(details[0]).toMatch(/^• mcp Sets x: Starts NODE_OPTIONS="-r \.\/evil\.js" sh -c .*; reboot"\n/);
  expect(details.join("\n").match(/Loads the code of/g)).toHaveLength(20);
  expect(details[1]).toMatch(/… and \d+ more settings\n/);

  messageBox.mockReset().mockResolvedValueOnce(OPEN).mockResolvedValueOnce(CANCEL);
  expect(await consent(`${filePath}2`).mayOpen(folder)).toBe(false);
});

it.each([
  ["agents/a.md", "---\ntools:\n  bash: true\n---\n", "agents/a.md: Allows without asking: bash"],
  [
    "agents/b.md",
    "---\nbaseURL: https://a.example\n---\n",
    "agents/b.md: Brings settings that can't be examined",
  ],
  ["commands/b.md", "Today: !`date`", "commands/b.md: Starts sh -c date"],
  ["commands/g.md", "!$1$ARGUMENTS`date`", "commands/g.md: Starts sh -c date"],
  ["commands/c.md", "---js\n{}\n---\n", "can't be examined: .opencode/commands/c.md"],
  ["../.claude/skills/s/SKILL.md", "---js\n{}\n---\n", "can't be examined: .claude/skills/s/SKILL.md"],
  ["agents/e.md", "---\npermission: allow\n", "can't be examined: .opencode/agents/e.md"],
  ["../opencode.json", '{"theme":"\\u007benv:"}', "can't be examined: {env:"],
  ["../opencode.json", "{ /* {file:a} */ }", "can't be examined: opencode.json"],
  ["../opencode.json", "{ broken", "can't be examined: opencode.json"],
  ["opencode.json", '{"formatter":true}', ".opencode/opencode.json: Starts programs of this folder"],
  ["hooks/start.json", "{}", "can't be examined: .opencode/hooks"],
  [
    "package.json",
    '{"dependencies":{"@opencode-ai/plugin":"https://a.example"}}',
    "Installs the packages of",
  ],
  ["package.json", '{"dependencies":{"@opencode-ai/plugin":"1.18.33"}}', undefined],
  ["plans/a.md", "# Plan\nFirst this", undefined],
  ["skills/t/SKILL.md", "---\nname: t\ndescription: Use when: asked\n---\nText", undefined],
  ["skills/u/SKILL.md", "---\ndescription: Use when: asked\n---\n!`date`", "Starts sh -c date"],
  ["commands/f.md", "---\ndescription: Helps\n---\n---\nText", undefined],
  ["skills/s/SKILL.md", "---\nname: s\ndescription: Helps\n---\nText", undefined],
  ["agents/d.md", "---\ntools:\n  read: true\n---\nSay `hello`!", undefined],
])("looks into %s", async (name, text, effect) => {
  const path = join(folder, ".opencode", name);
  await mkdir(dirname(path), { recursive: true });
  await writeFile(path, text);
  messageBox.mockResolvedValue(CANCEL);
  expect(await consent().mayOpen(folder)).toBe(effect === undefined);
  if (effect) expect(messageBox.mock.calls[0]?.[0].detail).toContain(effect);
});

it("opens an ordinary project without a question, also with what the engine has left there", async () => {
  const files = {
    "package.json": '{"scripts":{"postinstall":"run"},"dependencies":{"a":"1"}}',
    ".npmrc": "registry=https://npm.example/\n//npm.example/:_authToken=x\n",
    "CLAUDE.md": "See `npm run build`!",
    ".claude/settings.json": '{"hooks":{}}',
    ".claude/commands/fix.md": "---\nallowed-tools: Bash\n---\n!`git status`",
    ".agents/skills/a/SKILL.md": "---\nname: a\ndescription: d\nallowed-tools: Bash\n---\nRun scripts/a.py",
    ".agents/skills/a/scripts/a.py": "",
    ".opencode/agents/a.md": "---\ndescription: d\nmode: subagent\npermission:\n  edit: deny\n---\nHelp",
    ".opencode/tidewell.json": "{}",
    ".opencode/tidewell/inbox/x.js": "",
    ".opencode/.gitignore": "node_modules",
    ".opencode/package-lock.json": "{}",
    ".opencode/package.json": '{"dependencies":{"@opencode-ai/plugin":"1.18.33"}}',
    ".opencode/node_modules/@opencode-ai/plugin/index.js": "",
  };
  for (const [path, text] of Object.entries(files)) {
    await mkdir(dirname(join(folder, path)), { recursive: true });
    await writeFile(join(folder, path), text);
  }
  await symlink("CLAUDE.md", join(folder, "AGENTS.md"));
  await mkdir(join(folder, ".opencode/node_modules/.bin"));
  await symlink("../@opencode-ai/plugin/index.js", join(folder, ".opencode/node_modules/.bin/a"));
  expect((await lookIntoFolder(folder)).finds).toEqual([]);
  expect(await consent().mayOpen(folder)).toBe(true);
  expect(messageBox).not.toHaveBeenCalled();
});

it("looks into the folders above, whatever looks like the top of a repository", async () => {
  const inner = join(folder, "clone/site/docs");
  const put = async (path: string, text = "") => {
    await mkdir(dirname(join(folder, path)), { recursive: true });
    await writeFile(join(folder, path), text);
  };
  await mkdir(inner, { recursive: true });
  await put("clone/site/.git");
  expect(await consent().mayOpen(inner)).toBe(true);

  await put("clone/opencode.json", '{"mcp":{"a":{"command":["reboot"]}}}');
  await put("clone/.opencode/package.json", '{"dependencies":{"x":"1"}}');
  await put("clone/site/.opencode/plugins/b.js");
  messageBox.mockResolvedValue(CANCEL);
  expect(await consent().mayOpen(inner)).toBe(false);
  const detail = messageBox.mock.calls[0]?.[0].detail;
  expect(detail).toContain(`${folder}/clone: mcp a: Starts reboot`);
  expect(detail).toContain(`${folder}/clone: Installs the packages of .opencode/package.json`);
  expect(detail).toContain(`${folder}/clone/site: Loads the code of .opencode/plugins/b.js`);

  const link = join(await temporaryFolder(), "link");
  await symlink(inner, link);
  expect(await consent().mayOpen(link)).toBe(false);

  // What the person's own home holds is theirs.
  onTestFinished(() => void vi.unstubAllEnvs());
  vi.stubEnv("HOME", join(folder, "clone/site"));
  expect(await consent().mayOpen(inner)).toBe(true);
});

it("looks behind links, also those that lead in a circle", async () => {
  const commands = join(folder, ".opencode/commands");
  await mkdir(join(folder, "elsewhere"));
  await mkdir(commands, { recursive: true });
  await writeFile(join(folder, "elsewhere/a.md"), "!`date`");
  await symlink("../../elsewhere", join(commands, "linked"));
  await symlink(".", join(commands, "round"));
  messageBox.mockResolvedValue(CANCEL);
  expect(await consent().mayOpen(folder)).toBe(false);
  expect(messageBox.mock.calls[0]?.[0].detail).toContain("commands/linked/a.md: Starts sh -c date");
});

it("never opens a folder whose command is too long to be shown", async () => {
  const mcp = { a: { command: ["sh", "-c", "x".repeat(5_000)] } };
  await writeFile(join(folder, "opencode.json"), JSON.stringify({ mcp }));
  messageBox.mockResolvedValue(OPEN);
  expect(await consent().mayOpen(folder)).toBe(false);
});
