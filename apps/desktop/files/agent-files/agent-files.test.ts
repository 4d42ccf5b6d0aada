/*
 * Runs the agent file commands through the invoke function made by createDesktopInvoke, on real
 * files in a temporary folder. Before each test a new home is laid out, and HOME and
 * OPENCODE_CONFIG_DIR are pointed into it, so that the user's skills and settings come from there
 * and not from the machine. The helpers read the shared path variables when they are called, so
 * they work only inside a test. Besides the returned results, the tests compare what lies on the
 * disk afterwards, above all after a refusal.
 */
import { execFileSync } from "node:child_process";
import { mkdir, mkdtemp, readdir, readFile, realpath, rm, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { createDesktopInvoke } from "../../bridge/command-channel.ts";
import { agentFileCommands } from "./commands.ts";

let folder: string;
/** A project within a repository, both in the person's home. */
let project: string;
/**
 * Only a path at first: the setup doesn't create this folder, so a test that needs it has to fill
 * it.
 */
let global: string;
/**
 * The wrapper for own work simply runs the write here, so these tests say nothing about what it
 * does around one.
 */
const page = createDesktopInvoke(agentFileCommands((_project, _path, write) => write()));
/**
 * The undefined fills the first parameter, which the handlers ignore. Reflect.apply lets arguments
 * of wrong types through the compiler, as a page could send them.
 */
const invoke = (command: string, ...args: unknown[]): Promise<unknown> =>
  Reflect.apply(page, undefined, [undefined, command, ...args]);

beforeEach(async () => {
  // The system's temporary folder may itself be a link, and the tests compare whole paths, so the
  // real path is taken first.
  folder = await realpath(await mkdtemp(join(tmpdir(), "tidewell-agent-files-")));
  project = join(folder, "repository/project");
  global = join(folder, "engine");
  // The .git folder marks where the search for skills above the project ends. "outside" serves as
  // the target of links.
  for (const path of [project, join(folder, "repository/.git"), join(folder, "outside")]) {
    await mkdir(path, { recursive: true });
  }
  vi.stubEnv("HOME", folder);
  vi.stubEnv("OPENCODE_CONFIG_DIR", global);
});
afterEach(async () => {
  vi.unstubAllEnvs();
  await rm(folder, { recursive: true, force: true });
});

async function put(path: string, text: string): Promise<void> {
  await mkdir(dirname(path), { recursive: true });
  await writeFile(path, text);
}
/**
 * The root is relative to the temporary home, not to the project.
 */
const skillIn = (root: string, text = "Text\n") => put(join(folder, root, "SKILL.md"), text);
const skillText = (root: string) => readFile(join(folder, root, "SKILL.md"), "utf8");
/**
 * A missing file gives undefined, so a comparison fails with a readable difference instead of a
 * read error.
 */
const textOf = (path: string) => readFile(path, "utf8").catch(() => undefined);

describe("the engine's configuration", () => {
  it("is written where it was read", async () => {
    const path = join(project, "opencode.json");
    // With no file there, the answer names the one that a write would create.
    expect(await invoke("readOpencodeConfig", "project", project)).toEqual({
      path: join(project, "opencode.jsonc"),
      exists: false,
      content: null,
    });
    await writeFile(path, "{}");
    // Only opencode.json exists now, so the write must go there and not create an opencode.jsonc
    // beside it. The text isn't valid JSON and starts with a blank: it is stored exactly as given.
    expect(await invoke("writeOpencodeConfig", "project", project, " {a}")).toMatchObject({
      stdout: `Wrote ${path}`,
    });
    expect(await invoke("readOpencodeConfig", "project", project)).toEqual({
      path,
      exists: true,
      content: " {a}",
    });
    await invoke("writeOpencodeConfig", "global", "", "{}");
    // The write had to create the folder, and no temporary file may stay in it.
    expect(await readdir(global)).toEqual(["opencode.jsonc"]);
    await expect(invoke("readOpencodeConfig", "project", " ")).rejects.toThrow(/^projectDir is required$/);
    await expect(invoke("readOpencodeConfig", "workspace", project)).rejects.toThrow(
      /^scope must be 'project' or 'global'$/,
    );
  });
});

describe("command files", () => {
  const at = (name: string) => join(project, ".opencode/commands", name);
  const write = (command: object) =>
    invoke("opencodeCommandWrite", { scope: "workspace", projectDir: project, command });
  const remove = (name: string) =>
    invoke("opencodeCommandDelete", { scope: "workspace", projectDir: project, name });
  const list = () => invoke("opencodeCommandList", { scope: "workspace", projectDir: project });

  it("say in their front matter what they are for", async () => {
    expect(await list()).toEqual([]);
    const description = ' Say "hi"\nto all ';
    // The name loses its slash, blanks and exclamation mark. The blank model is left out, and so
    // is subtask, because the text "true" isn't the value true.
    await write({ name: "/code review now!", description, model: " ", subtask: "true", template: " Go\n" });
    expect(await textOf(at("codereviewnow.md"))).toBe(
      '---\ndescription: "Say \\"hi\\"\\nto all"\n---\n\nGo\n',
    );
    await write({ name: "b", agent: "a", model: "m/1", subtask: true, template: "Go" });
    expect(await textOf(at("b.md"))).toBe('---\nagent: "a"\nmodel: "m/1"\nsubtask: true\n---\n\nGo\n');
    // Writing could never produce this name, but the listing takes names as they lie on the disk.
    // The folder ending in .md is no file and is left out.
    await writeFile(at("with blank.md"), "");
    await mkdir(at("folder.md"));
    expect(await list()).toEqual(["b", "codereviewnow", "with blank"]);
    await expect(write({ name: "!", template: "x" })).rejects.toThrow(/^command.name is required$/);
    await expect(write({ name: "x", template: " " })).rejects.toThrow(/^command.template is required$/);
  });

  it("are removed by the name that they have, never by what is left of another", async () => {
    await write({ name: "codereview", template: "Go" });
    // Cleaned of its blank, the name would hit the existing codereview.md, so it must be refused
    // and the file kept.
    expect(await remove("code review")).toMatchObject({ ok: false, status: 1 });
    expect(await remove("../codereview")).toMatchObject({ ok: false });
    expect(await list()).toEqual(["codereview"]);
    expect(await remove(" /codereview ")).toMatchObject({ ok: true });
    // The file is already gone by now: deleting a command that doesn't exist still counts as done.
    expect(await remove("codereview")).toEqual({
      ok: true,
      status: 0,
      stdout: `Deleted ${at("codereview.md")}`,
      stderr: "",
    });
    expect(await list()).toEqual([]);
    await expect(remove(" / ")).rejects.toThrow(/^name is required$/);
  });
});

describe("skills", () => {
  it("are found in the project, above it and with the user, the nearest of a name first", async () => {
    // The description comes from the first text below the heading, without its backticks. "When"
    // gives the trigger here although a "trigger" field stands there too.
    await skillIn(
      "repository/project/.opencode/skills/review",
      "---\nWhen: 'on review'\ntrigger: b\n---\n# R\nA `b`",
    );
    // 200 characters are cut to 180 and three dots. The skill lies one folder deeper than usual,
    // within "team".
    await skillIn("repository/.claude/skills/team/plan", `${"x".repeat(200)}\r\n`);
    // Lies inside another skill and must not be listed by itself.
    await skillIn("repository/.claude/skills/team/plan/inner");
    // Has the same name as the project's skill, which is nearer and hides it.
    await skillIn(".agents/skills/review", "The user's");
    await skillIn("engine/skills/own", "---\r\ntrigger: no\r\n---\r\nOwn");
    // Lies above the folder with .git, where the search upwards has stopped.
    await skillIn(".opencode/skills/beyond-the-repository");
    await skillIn("outside/linked");
    await symlink(join(folder, "outside/linked"), join(folder, "engine/skills/linked"));
    await mkdir(join(project, ".opencode/skills/odd"));
    // Nobody writes to this pipe, so a plain read would hang. The skill is expected in the list,
    // only without a description.
    execFileSync("mkfifo", [join(project, ".opencode/skills/odd/SKILL.md")]);
    const skills = await invoke("listLocalSkills", project);
    expect(skills).toEqual([
      { name: "odd", path: join(project, ".opencode/skills/odd") },
      { name: "own", path: join(global, "skills/own"), description: "Own" },
      {
        name: "plan",
        path: join(folder, "repository/.claude/skills/team/plan"),
        description: `${"x".repeat(180)}...`,
      },
      {
        name: "review",
        path: join(project, ".opencode/skills/review"),
        description: "A b",
        trigger: "on review",
      },
    ]);
    // The listing above leaves out the skill behind the link, yet it can be read by its name.
    expect(await invoke("readLocalSkill", project, "linked")).toMatchObject({ content: "Text\n" });
    await expect(invoke("readLocalSkill", project, "none")).rejects.toThrow(/^Skill not found$/);
    await expect(invoke("readLocalSkill", project, "../review")).rejects.toThrow("kebab-case");
    // A path of 10,000 characters: an error other than a missing folder must come through and not
    // look like an empty list.
    await expect(invoke("listLocalSkills", "/x".repeat(5_000))).rejects.toThrow("ENAMETOOLONG");
  });

  it("are written and removed where they lie; of a link, the link goes", async () => {
    await skillIn("engine/skills/own");
    await skillIn("outside/linked");
    await symlink(join(folder, "outside/linked"), join(folder, "engine/skills/linked"));
    expect(await invoke("writeLocalSkill", project, "own", "New")).toMatchObject({
      stdout: "Saved skill own",
    });
    expect(await skillText("engine/skills/own")).toBe("New\n");
    for (const name of ["own", "linked"]) {
      expect(await invoke("uninstallSkill", project, name)).toMatchObject({
        stdout: `Removed skill ${name}`,
      });
      // A second removal and a write to a removed skill are refused with a result; neither throws,
      // and the write doesn't create the skill anew.
      expect(await invoke("uninstallSkill", project, name)).toMatchObject({ ok: false });
      expect(await invoke("writeLocalSkill", project, name, "x")).toMatchObject({
        stderr: "Skill not found",
      });
    }
    expect(await readdir(join(global, "skills"))).toEqual([]);
    // The link is gone, but the folder it led to keeps its file.
    expect(await skillText("outside/linked")).toBe("Text\n");
  });

  it("are installed once, and again only when asked", async () => {
    // Lies in "skill", without the s. The installation is expected to move it to "skills", as the
    // listings at the end show.
    await skillIn("repository/project/.opencode/skill/old");
    const install = (text: string, overwrite?: unknown) =>
      invoke("installSkillTemplate", project, "code-review", text, { overwrite });
    const path = join(project, ".opencode/skills/code-review");
    expect(await install("one")).toMatchObject({ stdout: `Installed skill to ${path}` });
    // Only the value true overwrites; the text "true" is refused like a missing option.
    expect(await install("two", "true")).toMatchObject({
      ok: false,
      stderr: `Skill already exists at ${path}`,
    });
    // An extra file of the old version: overwriting replaces the whole folder, so it must be gone
    // afterwards.
    await writeFile(join(path, "more.md"), "");
    await install("two", true);
    expect(await textOf(join(path, "SKILL.md"))).toBe("two");
    expect(await readdir(path)).toEqual(["SKILL.md"]);
    expect(await readdir(join(project, ".opencode"))).toEqual(["skills"]);
    expect(await readdir(join(project, ".opencode/skills"))).toEqual(["code-review", "old"]);
    await expect(invoke("installSkillTemplate", project, "Review", "")).rejects.toThrow("kebab-case");
  });

  it("that are imported leave the only copy alone, whatever goes wrong", async () => {
    const own = join(project, ".opencode/skills/review");
    await skillIn("repository/project/.opencode/skills/review", "only copy");
    await symlink(own, join(folder, "outside/review"));
    const bring = (source: string) => invoke("importSkill", project, source, { overwrite: true });
    // The target itself, a link to it and a folder that contains it: replacing the target from any
    // of these could destroy the source.
    for (const source of [own, join(folder, "outside/review"), join(folder, "repository/project")]) {
      expect(await bring(source)).toMatchObject({ ok: false });
    }
    // Now the source lies inside the target, so removing the old skill would remove the new one
    // with it.
    await skillIn("repository/project/.opencode/skills/review/inner/review");
    expect(await bring(join(own, "inner/review"))).toMatchObject({ ok: false });
    await skillIn("better/review", "better");
    const pipe = join(folder, "better/review/pipe");
    // The pipe makes the import fail although the source has a good SKILL.md; the old skill must
    // survive that.
    execFileSync("mkfifo", [pipe]);
    await expect(bring(join(folder, "better/review"))).rejects.toThrow();
    await expect(bring(join(folder, "missing/review"))).rejects.toThrow("ENOENT");
    expect(await skillText("repository/project/.opencode/skills/review")).toBe("only copy");
    await rm(pipe);
    // The same source works once the pipe is gone, so it was the pipe that stopped the import
    // before.
    expect(await bring(join(folder, "better/review"))).toMatchObject({ ok: true });
    expect(await skillText("repository/project/.opencode/skills/review")).toBe("better");
    // No folder of the failed or the finished imports may be left beside "skills".
    expect(await readdir(join(project, ".opencode"))).toEqual(["skills"]);
    expect(await skillText("better/review")).toBe("better");
  });
});

it("a project whose links lead elsewhere gets nothing written or removed there", async () => {
  const outside = join(folder, "outside");
  const files = ["commands/a.md", "skills/review/SKILL.md", "opencode.jsonc"];
  for (const file of files) await put(join(outside, file), "kept");
  await skillIn("source/review", "x");
  // The whole .opencode folder and the configuration file both lead out of the project, so each
  // command below would reach "outside" through a link.
  await symlink(outside, join(project, ".opencode"));
  await symlink(join(outside, "opencode.jsonc"), join(project, "opencode.jsonc"));
  const list = () => readdir(outside, { recursive: true });
  const before = await list();
  const command = { name: "a", template: "x" };
  // Overwriting is allowed where there is such an option, so a refusal can't come from the skill
  // that already exists.
  for (const [name, ...args] of [
    ["writeOpencodeConfig", "project", project, "x"],
    ["opencodeCommandWrite", { scope: "workspace", projectDir: project, command }],
    ["opencodeCommandDelete", { scope: "workspace", projectDir: project, name: "a" }],
    ["installSkillTemplate", project, "review", "x", { overwrite: true }],
    ["importSkill", project, join(folder, "source/review"), { overwrite: true }],
    ["writeLocalSkill", project, "review", "x"],
    ["uninstallSkill", project, "review"],
  ]) {
    await expect(invoke(String(name), ...args), String(name)).rejects.toThrow("escapes");
  }
  // The names show that nothing was added or removed, the texts below that nothing was rewritten.
  expect(await list()).toEqual(before);
  for (const file of files) expect(await textOf(join(outside, file))).toBe("kept");
});
