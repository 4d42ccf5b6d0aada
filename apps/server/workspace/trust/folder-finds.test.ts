/*
 * Builds real folders, links, pipes and git repositories, and checks what lookIntoFolder reports
 * about them. Before each test a fresh project path is chosen and OPENCODE_CONFIG_DIR is pointed
 * into the same temporary tree, which put then fills. Tests that expect a folder to be let in
 * compare the sorted lines from finds, which fails if a reason is given. Tests that expect a
 * refusal call lookIntoFolder themselves and compare its reason.
 */
import { execFileSync } from "node:child_process";
import { chmod, mkdir, rm, symlink, writeFile } from "node:fs/promises";
import { dirname, join, relative } from "node:path";
import { beforeEach, expect, it, onTestFinished, vi } from "vitest";
import { temporaryFolder } from "../../../../tests/support/server.ts";
import { lookIntoFolder } from "./folder-finds.ts";

let folder: string;

beforeEach(async () => {
  // Two levels below the temporary folder, so that tests can put files above the project. The
  // folder isn't created here: a test must do so with put or mkdir before it runs a command or
  // makes a link in it.
  folder = join(await temporaryFolder(), "around/project");
  vi.stubEnv("OPENCODE_CONFIG_DIR", join(folder, "../../own"));
  onTestFinished(() => void vi.unstubAllEnvs());
});

/**
 * Paths count from the project folder and may climb out of it with "..".
 */
async function put(files: Record<string, string>) {
  for (const [path, text] of Object.entries(files)) {
    await mkdir(dirname(join(folder, path)), { recursive: true });
    await writeFile(join(folder, path), text);
  }
}

/** Returns the finds by name. A program has "!" behind it. */
async function finds(path = folder) {
  const { finds: found, reason } = await lookIntoFolder(path);
  // A refused folder has an empty list of finds too, so without this check a test that expects []
  // would pass for it.
  expect(reason).toBeUndefined();
  const lines = found.map(({ kind, name, isProgram }) => {
    // Files come with their whole path, started programs with a plain name such as "formatter",
    // which must not be made relative.
    const shown = name.startsWith("/") ? relative(folder, name) : name;
    return `${kind} ${shown}${isProgram ? "!" : ""}`;
  });
  return lines.sort();
}

it("finds whatever the engine reads, and tells what runs by itself", async () => {
  // The heads of the Markdown files differ on purpose. "---" and a line feed open plain front
  // matter, so c.md is no program. In d.md two byte order marks come before "---js", and in g a
  // carriage return stands between "---" and "js"; CODE_AT_THE_HEAD skips both, so these two get
  // the "!".
  await put({
    "opencode.json": "{}",
    ".opencode/opencode.jsonc": "{}",
    ".opencode/plugin/a.js": "",
    ".opencode/plugins/lib/part.js": "",
    ".opencode/tools/b.ts": "",
    "AGENTS.md": "",
    ".opencode/agents/deep/c.md": "---\ndescription: d\n---\nHelp",
    ".opencode/mode/d.md": "\uFEFF\uFEFF---js\n{}\n---\n",
    ".opencode/command/e.md": "Wow!`x`",
    ".claude/skills/f/SKILL.md": "---\nname: f\n---\n",
    ".claude/skills/f/node_modules/g/SKILL.md": "---\rjs\n{}\n---\n",
    ".opencode/package.json": '{"dependencies":{"x":"1"}}',
    ".opencode/hooks/h.json": "{}",
    ".git/HEAD": "ref: refs/heads/main\n",
    "../CLAUDE.md": "",
    "../HEAD": "ref: refs/heads/main\n",
    "../.opencode/plugins/i.js": "",
  });
  expect(await finds()).toEqual([
    "agent .opencode/agents/deep/c.md",
    "agent .opencode/mode/d.md!",
    "command .opencode/command/e.md",
    "packages .opencode/package.json",
    "plugin ../.opencode/plugins/i.js!",
    "plugin .opencode/plugin/a.js!",
    "repository ../HEAD",
    "repository .git",
    "settings .opencode/opencode.jsonc!",
    "settings opencode.json!",
    "skill .claude/skills/f/SKILL.md",
    "skill .claude/skills/f/node_modules/g/SKILL.md!",
    "text ../CLAUDE.md",
    "text AGENTS.md",
    "tool .opencode/tools/b.ts!",
    "unknown .opencode/hooks",
  ]);
  // Files in the person's own home folder, or above it, are the person's, unless everybody may write above it.
  const around = dirname(folder);
  // The second row shows that the home itself stays the person's even if everybody may write
  // there. In the last row the home lies deeper, and 0o1777 & 0o002 isn't zero, so the folder
  // around it counts as strange.
  for (const [home, mode, isStrange] of [
    [around, 0o755, false],
    [around, 0o777, false],
    [join(around, "home"), 0o755, false],
    [join(around, "home"), 0o1777, true],
  ] as const) {
    vi.stubEnv("HOME", home);
    await chmod(around, mode);
    // Home and mode are compared along with the result so that a failure names its row.
    expect([home, mode, (await finds()).includes("text ../CLAUDE.md")]).toEqual([home, mode, isStrange]);
  }
  // The folder around is still at 0o1777 and thus searched, but once the project is the home, all
  // finds are dropped.
  vi.stubEnv("HOME", folder);
  expect(await finds()).toEqual([]);
});

it("finds nothing among documents, nor in what the engine and the app leave", async () => {
  expect(await finds()).toEqual([]);
  await put({
    "letter.md": "",
    "package.json": '{"scripts":{"postinstall":"run"}}',
    ".claude/settings.json": "{}",
    ".opencode/.gitignore": "node_modules",
    ".opencode/package-lock.json": "{}",
    ".opencode/package.json": '{"dependencies":{"@opencode-ai/plugin":"1.18.33"}}',
    ".opencode/node_modules/@opencode-ai/plugin/index.js": "",
    ".opencode/tidewell/inbox/x.js": "",
    ".opencode/plans/a.md": "",
  });
  await mkdir(join(folder, ".opencode/node_modules/.bin"));
  await symlink("../@opencode-ai/plugin/index.js", join(folder, ".opencode/node_modules/.bin/a"));
  expect(await finds()).toEqual([]);
});

it("finds the programs that the person's own settings start beside any file", async () => {
  // Only "time" counts: "off" is disabled, and "far" has no command to start.
  const mcp = {
    time: { command: ["python3", "-m", "a"] },
    off: { command: ["b"], enabled: false },
    far: { url: "c" },
  };
  // The only entry of lsp is disabled, so isOn returns false for it, while a plain true turns
  // formatter on.
  await put({
    "../../own/opencode.json": JSON.stringify({ mcp, formatter: true, lsp: { a: { disabled: true } } }),
  });
  await mkdir(folder, { recursive: true });
  expect(await finds()).toEqual([]);
  await put({ "inspect.py": "" });
  expect(await finds()).toEqual(["started formatter", "started the MCP server time"]);
});

it("follows links, also those that lead in a circle", async () => {
  await put({ ".opencode/commands/x": "", "elsewhere/a.md": "" });
  // A link's target counts from the folder that holds the link, so this leads to "elsewhere" in
  // the project.
  await symlink("../../elsewhere", join(folder, ".opencode/commands/linked"));
  await symlink(".", join(folder, ".opencode/commands/round"));
  await symlink("/dev/null", join(folder, "AGENTS.md"));
  expect(await finds()).toEqual(["command .opencode/commands/linked/a.md", "text AGENTS.md"]);
  const link = join(folder, "../../link");
  await symlink(folder, link);
  expect(await finds(link)).toEqual(await finds());
  // The engine comes through one circle, as the system follows only so many links, but never through two.
  await symlink("..", join(folder, ".opencode/commands/up"));
  expect((await lookIntoFolder(folder)).reason).toContain("commands holds more than can be looked at");
});

it("lets in a large repository, even with a link to itself", async () => {
  // The link made below leads from .claude/skills back to the project, so the SKILL.md at its top
  // is found as a skill named "own". The two empty files are there to create their folders.
  await put({ "SKILL.md": "", "code/a": "", ".claude/skills/a": "" });
  execFileSync("sh", ["-c", "seq 3300 | xargs mkdir"], { cwd: join(folder, "code") });
  await symlink("../..", join(folder, ".claude/skills/own"));
  expect(await finds()).toEqual(["skill .claude/skills/own/SKILL.md"]);
});

it("never opens what would hold up the engine, and names it", async () => {
  // Each row makes one obstacle: a pipe without a writer blocks its reader, /dev/zero never ends,
  // and the others have the wrong size or type. The order matters: ".opencode" must be touched as
  // a file before a later row creates it as a folder.
  const faults: [path: string, put: (path: string) => void][] = [
    ["AGENTS.md", (path) => execFileSync("mkfifo", [path])],
    ["CLAUDE.md", (path) => execFileSync("truncate", ["-s", "11M", path])],
    ["opencode.json", (path) => execFileSync("mkdir", [path])],
    [".opencode", (path) => execFileSync("touch", [path])],
    [".claude/skills/a/SKILL.md", (path) => execFileSync("mkfifo", [path])],
    [".opencode/.gitignore", (path) => execFileSync("mkfifo", [path])],
    ["CONTEXT.md", (path) => execFileSync("ln", ["-s", "/dev/zero", path])],
    [".ignore", (path) => execFileSync("ln", ["-s", "/dev/zero", path])],
    ["letters/old/.gitignore", (path) => execFileSync("ln", ["-s", "/dev/zero", path])],
    ["letters/.ignore", (path) => execFileSync("truncate", ["-s", "11M", path])],
  ];
  await mkdir(folder, { recursive: true });
  for (const [name, make] of faults) {
    const path = join(folder, name);
    await mkdir(dirname(path), { recursive: true });
    make(path);
    expect((await lookIntoFolder(folder)).reason).toContain(`can't read ${path}:`);
    // Without this, the next reason could come from the previous obstacle. The option is needed
    // for the row that makes a folder.
    await rm(path, { recursive: true });
  }
  // The engine doesn't read this pipe, so it does no harm.
  await put({ ".claude/skills/a/SKILL.md": "" });
  execFileSync("mkfifo", [join(folder, ".claude/skills/a/pipe")]);
  expect(await finds()).toEqual(["skill .claude/skills/a/SKILL.md"]);
});

it("never opens a folder whose links have the engine's install delete files", async () => {
  const place = join(folder, ".opencode/node_modules/@x");
  await mkdir(dirname(place), { recursive: true });
  // Documents inside the folder are protected as well as those outside.
  for (const documents of [await temporaryFolder(), join(folder, "letters")]) {
    // A name with "@" stands for a folder of packages, so its link must stay within node_modules.
    // That is why even "letters" in the project is refused.
    await symlink(documents, place);
    expect((await lookIntoFolder(folder)).reason).toContain(`${place} leads to ${documents}`);
    await rm(place);
  }
  // This link leads to a package of the same project, which is fine.
  await mkdir(place);
  await symlink("../../../packages/own", join(place, "own"));
  expect(await finds()).toEqual([]);
});

it("never opens a repository that takes a place outside its folder for its own", async () => {
  const around = dirname(folder);
  const git = (place: string, ...args: string[]) => {
    const author = ["-c", "user.name=a", "-c", "user.email=a@a.example", "-c", "protocol.file.allow=always"];
    execFileSync("git", ["-C", place, ...author, ...args], { stdio: "pipe" });
  };
  const reason = async (path: string) => (await lookIntoFolder(path)).reason;
  await put({ "part/a.txt": "", "broken/.git/a": "" });
  git(folder, "init");
  // The worktree and the submodule below need a commit to check out.
  git(folder, "commit", "--allow-empty", "-m", "a");
  git(folder, "worktree", "add", "../side");
  git(folder, "submodule", "add", "./", "module");
  for (const path of ["", "part", "broken", "module", "../side"])
    expect([path, await reason(join(folder, path))]).toEqual([path, undefined]);
  // A repository around it changes nothing.
  git(around, "init");
  // Git counts a relative core.worktree from the .git folder, so "../.." is the folder around the
  // project.
  for (const place of [around, join(around, "beside"), "../.."]) {
    git(folder, "config", "core.worktree", place);
    for (const path of ["", "part", "broken"])
      expect(await reason(join(folder, path))).toContain(`in ${folder} takes`);
  }
  git(folder, "config", "--unset", "core.worktree");
  expect(await reason(folder)).toBeUndefined();
});
