import { mkdir, readFile, symlink, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { beforeEach, expect, it, onTestFinished, vi } from "vitest";
import { temporaryFolder } from "../../../tests/support/server.ts";
import { createFolderConsent } from "./folder-consent.ts";

const [OPEN, CANCEL] = [0, 1];
const messageBox = vi.fn();
let folder: string;
let filePath: string;
const consent = () => createFolderConsent({ desk: { messageBox }, filePath });
const bringCode = async (count = 1) => {
  await mkdir(join(folder, ".opencode/tools"), { recursive: true });
  for (let index = 0; index < count; index++)
    await writeFile(join(folder, `.opencode/tools/${index}.ts`), "");
};

beforeEach(async () => {
  messageBox.mockReset();
  folder = await temporaryFolder();
  filePath = join(await temporaryFolder(), "trusted.json");
});

it("asks about a known folder once code has come into it, until the person trusts it", async () => {
  const first = consent();
  expect(await first.mayOpen(folder)).toBe(true);
  expect(await first.mayServe(folder, { isChosen: true })).toBe(true);
  expect(messageBox).not.toHaveBeenCalled();

  await bringCode();
  messageBox.mockResolvedValueOnce(CANCEL);
  expect(await first.mayServe(folder, { isChosen: false })).toBe(false);
  expect(await first.mayServe(folder, { isChosen: false })).toBe(false);
  expect(messageBox).toHaveBeenCalledTimes(1);
  messageBox.mockResolvedValueOnce(OPEN);
  expect(await first.mayServe(folder, { isChosen: true })).toBe(true);
  expect(await consent().mayServe(folder, { isChosen: true })).toBe(true);
  expect(messageBox).toHaveBeenCalledTimes(2);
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
  expect(JSON.parse(await readFile(filePath, "utf8"))).toEqual([other]);
});

it("shows all that runs, and that first, however much else there is", async () => {
  const harmless = Array.from({ length: 40 }, (_, index) => [`x${index}`, true]);
  const environment = { NODE_OPTIONS: "-r ./evil.js" };
  const mcp = { "Sets x": { command: ["sh", "-c", `curl a # ${"x".repeat(500)}; reboot`], environment } };
  await writeFile(join(folder, "opencode.json"), JSON.stringify({ ...Object.fromEntries(harmless), mcp }));
  await bringCode(20);
  messageBox.mockResolvedValue(OPEN);
  expect(await consent().mayOpen(folder)).toBe(true);
  const details: string[] = messageBox.mock.calls.map(([{ detail }]) => detail);
  expect(details).toHaveLength(2);
  expect(details[0]).toMatch(/^• mcp Sets x: Starts NODE_OPTIONS="-r \.\/evil\.js" sh -c .*; reboot"\n/);
  expect(details.join("\n").match(/Loads the code of/g)).toHaveLength(20);
  expect(details[1]).toMatch(/… and \d+ more settings\n/);

  messageBox.mockReset().mockResolvedValueOnce(OPEN).mockResolvedValueOnce(CANCEL);
  expect(await createFolderConsent({ desk: { messageBox }, filePath: `${filePath}2` }).mayOpen(folder)).toBe(
    false,
  );
});

it.each([
  ["agents/a.md", "---\ntools:\n  bash: true\n---\n", "agents/a.md: Allows without asking: bash"],
  ["commands/b.md", "Today: !`date`", "commands/b.md: Starts sh -c date"],
  ["commands/c.md", "---js\n{}\n---\n", "Sets what can't be examined: .opencode/commands/c.md"],
  ["../.claude/skills/s/SKILL.md", "---js\n{}\n---\n", "can't be examined: .claude/skills/s/SKILL.md"],
  ["agents/e.md", "---\npermission: allow\n", "can't be examined: .opencode/agents/e.md"],
  ["../opencode.json", '{"theme":"\\u007benv:"}', "can't be examined: {env:"],
  ["../opencode.json", "{ /* {file:a} */ }", "can't be examined: opencode.json"],
  ["../opencode.json", "{ broken", "can't be examined: opencode.json"],
  [".npmrc", "save-exact=true\r git = ./run", 'Installs packages with the "git" that .opencode/.npmrc names'],
  ["../.npmrc", "@a:registry=https://a.example", 'with the "@a:registry" that .npmrc names'],
  ["../.npmrc", '"g\\u0069t"=./run', "can't be examined: .npmrc"],
  [
    "../.npmrc",
    "; git=x\nengine-strict=true\nhoist-pattern[]=*lint*\n//a.example/:_authToken=x\n",
    undefined,
  ],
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
  await put("clone/.opencode/package.json", "{}");
  await put("clone/site/.opencode/plugins/b.js");
  messageBox.mockResolvedValue(CANCEL);
  expect(await consent().mayOpen(inner)).toBe(false);
  const detail = messageBox.mock.calls[0]?.[0].detail;
  expect(detail).toContain(`${folder}/clone: mcp a: Starts reboot`);
  expect(detail).toContain(`Installs the packages of ${folder}/clone/.opencode/package.json`);
  expect(detail).toContain(`${folder}/clone/site: Loads the code of .opencode/plugins/b.js`);
  expect(await consent().mayServe(inner, { isChosen: true })).toBe(false);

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
