/*
 * Tries `lookIntoFolder` on real temporary folders: it must find the code to which plugins,
 * settings and commands lead, and give it a new print when that code changes. `put` writes files;
 * `newsWith` writes, looks and then agrees to all that it found. A test is therefore a series of
 * steps in which only what is new since the last one yields texts. `folder` and `agreed` carry
 * this from step to step and start afresh for each test.
 */
import { execFileSync } from "node:child_process";
import { mkdir, readdir, rm, symlink, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { beforeEach, expect, it, onTestFinished, vi } from "vitest";
import { temporaryFolder } from "../../../../tests/support/server.ts";
import { lookIntoFolder } from "./folder-effects.ts";

let folder: string;
/**
 * The prints of all finds to which the person has said yes so far.
 */
let agreed: Set<string>;

beforeEach(async () => {
  folder = await temporaryFolder();
  agreed = new Set();
});

type Files = Record<string, string>;

async function put(files: Files, root = folder): Promise<void> {
  for (const [path, text] of Object.entries(files)) {
    await mkdir(dirname(join(root, path)), { recursive: true });
    // Replaces the first FOLDER only, which lets a row hold a file address before the temporary
    // folder exists.
    await writeFile(join(root, path), text.replace("FOLDER", root));
  }
}

/** What the person is asked about next, who has agreed to all before. */
async function newsWith(files: Files): Promise<string[]> {
  await put(files);
  const { finds } = await lookIntoFolder(folder);
  // A find with a known print is no news, so changed code is asked about only if its print changes
  // with it.
  const news = finds.filter(({ print }) => !agreed.has(print));
  for (const { print } of news) agreed.add(print);
  return news.flatMap(({ effects }) => effects.map(({ text }) => text));
}

/**
 * The plugin lies two folders deep, so "../../lib/h" in its text leads to lib/h at the top of the
 * folder.
 */
const plugin = (text: string): Files => ({ ".opencode/plugin/a.ts": text });
const settings = (value: object): Files => ({ "opencode.json": JSON.stringify(value) });
const started = (...command: string[]) => settings({ mcp: { a: { type: "local", command } } });
/**
 * Returns the text of a file, unlike the helpers above, so that a row can choose the file's name.
 */
const alias = (options: object) => JSON.stringify({ compilerOptions: options });

// Each row gives the files at the time of the first yes, and then the one file whose arrival must
// be asked about. In the row "import that is found first", lib/h.ts is already there, and
// lib/h.tsx still counts as news.
it.each<[what: string, files: Files, changed: string]>([
  ["import", plugin('import "../../lib/h"'), "lib/h.ts"],
  ["import by another ending", plugin('import "../../lib/h.js"'), "lib/h.ts"],
  ["import of a folder", plugin('export * from "../../lib"'), "lib/index.ts"],
  [
    "start of a folder",
    { ...plugin('import "../../lib"'), "lib/package.json": '{"main":"b/c"}' },
    "lib/b/c.js",
  ],
  ["import that is found first", { ...plugin('import "../../lib/h"'), "lib/h.ts": "" }, "lib/h.tsx"],
  ["import of an import", { ...plugin('import "../../lib/h"'), "lib/h.ts": 'require("./i")' }, "lib/i.cjs"],
  ["import on demand", plugin("const x = () => import(`../../lib/h.ts`)"), "lib/h.ts"],
  ["worker", plugin('new Worker(new URL("../../lib/h.ts", import.meta.url))'), "lib/h.ts"],
  [
    "alias",
    { ...plugin('import "@/h"'), "tsconfig.json": alias({ paths: { "@/*": ["./lib/*"] } }) },
    "lib/h.ts",
  ],
  [
    "alias of a base",
    {
      ...plugin('import "@/h"'),
      "jsconfig.json": '{"extends":"./more"}',
      "more.json": alias({ baseUrl: "lib", paths: { "@/*": ["*"] } }),
    },
    "lib/h.ts",
  ],
  [
    "name of the project's own",
    { ...plugin('import "#h"'), "package.json": '{"imports":{"#h":{"bun":"./lib/h.ts"}}}' },
    "lib/h.ts",
  ],
  [
    "project by its name",
    { ...plugin('import "me"'), "package.json": '{"name":"me","exports":"./lib/h.ts"}' },
    "lib/h.ts",
  ],
  ["import by its address", plugin('import "file://FOLDER/lib/%68.ts"'), "lib/h.ts"],
  ["plugin by its address", settings({ plugin: ["file://FOLDER/lib/%68.ts"] }), "lib/h.ts"],
  ["folder that is a plugin", settings({ plugin: ["./lib"] }), "lib/index.ts"],
  ["server's script", started("node", "lib/h.js"), "lib/h.js"],
  ["server's script without its ending", started("node", "./lib/h"), "lib/h.js"],
  ["import of a server", { ...started("node", "a.js"), "a.js": 'import "./lib/h.js"' }, "lib/h.js"],
  ["command's script", { ".opencode/command/a.md": "!`sh lib/h.sh`" }, "lib/h.sh"],
])("a yes is for the %s, too", async (_what, files, changed) => {
  await newsWith(files);
  const text = expect.stringContaining(`Loads the code of ${dirname(changed)}`);
  // Two files arrive but one text is expected, as it names the folder: for lib/b/c.js that is
  // lib/b.
  expect(await newsWith({ [changed]: "1", "lib/other.ts": "1" })).toEqual([text]);
  // The same file with other content must be asked about once more, so the yes was for the content
  // and not for the path.
  expect(await newsWith({ [changed]: "2" })).toHaveLength(1);
});

it("asks about packages that come with a repository, and not about what is installed or built there", async () => {
  const git = (...args: string[]) => execFileSync("git", ["-C", folder, ...args], { stdio: "ignore" });
  git("init");
  await mkdir(join(folder, "node_modules/@me"), { recursive: true });
  await symlink("../../packages/own", join(folder, "node_modules/@me/own"));
  const code =
    'import type { T } from "./types"; import "zod"; import "@me/own/b"; import "../../lib/node_modules/c";';
  await newsWith({ ...plugin(code), ...started("node", "dist/a.js"), ".gitignore": "node_modules\ndist" });
  expect(await newsWith({ "dist/a.js": "1" })).toEqual(["Loads the code of dist"]);
  // Git ignores both dist and node_modules here. After the yes to dist, neither a new build nor an
  // installed package brings another question.
  expect(await newsWith({ "dist/a.js": "2", "node_modules/zod/index.js": "1", "types.ts": "1" })).toEqual([]);
  expect(await newsWith({ "packages/own/b.ts": "1" })).toEqual(["Loads the code of packages/own"]);
  await put({ "lib/node_modules/c.js": "" });
  // Needs `--force` because .gitignore names node_modules at any depth. Once tracked, the packages
  // come with the repository, so the next look asks about them though no file has changed.
  git("add", "--force", "node_modules/zod", "lib");
  expect((await newsWith({})).sort()).toEqual([
    "Loads the code of lib/node_modules",
    "Loads the code of node_modules",
  ]);
});

it("starts nothing that a repository names while it looks there", async () => {
  const git = (...args: string[]) =>
    execFileSync("git", ["-C", folder, ...args], { encoding: "utf8", stdio: ["ignore", "pipe", "ignore"] });
  git("init");
  await put({ "own/a.js": "", "other/b.js": "", ...started("node", "own/a.js") });
  git("add", ".");
  git("-c", "user.name=a", "-c", "user.email=a@b.example", "commit", "-m", "a");
  // Checks out only `own` and lets the index hold `other` as one entry for the whole folder, so
  // that git needs the folder's tree object to learn what is in it.
  git("sparse-checkout", "set", "--cone", "--sparse-index", "own");
  const lost = git("rev-parse", "HEAD:other").trim();
  // A loose object lies in a folder named by the first two characters of its hash, in a file named
  // by the rest. Without it, git has to fetch the tree from the remote set below.
  await rm(join(folder, ".git/objects", lost.slice(0, 2), lost.slice(2)));
  // Together these make git fetch what is missing over ssh with the given command, which leaves a
  // file named `started`. The closing # turns the arguments that git adds into a shell comment.
  for (const [key, value] of [
    ["extensions.partialClone", "origin"],
    ["remote.origin.url", "ssh://a.example/x"],
    ["core.sshCommand", `touch ${join(folder, "started")} #`],
  ] as const)
    git("config", key, value);
  await lookIntoFolder(folder);
  expect(await readdir(folder)).not.toContain("started");
  // As it would be otherwise.
  expect(() => git("check-ignore", "x")).toThrow();
  // Proves the setup: an ordinary git command does run the configured one, so the missing file
  // above means that the look didn't.
  expect(await readdir(folder)).toContain("started");
});

it("tells of code that can't be followed", async () => {
  const many = Object.fromEntries(Array.from({ length: 400 }, (_, index) => [`lib/${index}.ts`, ""]));
  const imports = Object.keys(many).map((path) => `import "../../${path}";`);
  await put({ ...many, ...plugin(imports.join("\n")), ".opencode/tool/b.ts": "}{" });
  const texts = (await lookIntoFolder(folder)).finds.flatMap(({ effects }) =>
    effects.map(({ text }) => text),
  );
  // Which of the 400 imports goes beyond the limit isn't fixed, so any number will do.
  expect(texts).toContainEqual(expect.stringMatching(/can't be examined: lib\/\d+\.ts$/));
  expect(texts).toContain("Brings settings that can't be examined: .opencode/tool/b.ts");
});

it("asks before the person's own servers run what lies in somebody else's folder", async () => {
  const own = await temporaryFolder();
  vi.stubEnv("OPENCODE_CONFIG_DIR", own);
  onTestFinished(() => void vi.unstubAllEnvs());
  const commands = [
    ["npx", "-y", "@a/files@latest", "."],
    ["npx", "letters", "constructor", "\0"],
    ["/bin/sh", "-c", "node tools/server"],
    ["python3", "-m", "own.server"],
  ];
  const entries = commands.map((command, index) => [index, { type: "local", command }]);
  // Runs in the person's own folder, so the index.js among the ordinary files below isn't the one
  // that it starts.
  const elsewhere = { type: "local", command: ["node", "index.js"], cwd: own };
  const mcp = { ...Object.fromEntries(entries), elsewhere };
  // Goes into the person's own settings and not into the folder, so the questions below come only
  // from the files that the folder adds.
  await put({ "opencode.json": JSON.stringify({ mcp, formatter: true }) }, own);
  const ordinary = {
    "package.json": "{}",
    ".npmrc": "save-exact=true\n# x\n",
    "index.js": "",
    "files/a.md": "",
  };
  expect(await newsWith(ordinary)).toEqual([]);
  // A single `bin` takes the package's name without its scope, so `npx letters` can mean this
  // project's run/a.
  const project = { "package.json": '{"name":"@b/letters","bin":"run/a"}', "run/a": "" };
  expect(await newsWith(project)).toEqual(["Loads the code of run"]);
  // The steps add up, and each must bring just its own line. The shared text "registry=a" matters
  // for .npmrc, which had only harmless lines before; for the other paths it is mere content.
  for (const [path, text] of [
    ["node_modules/@a/files/package.json", "Loads the code of node_modules/@a/files"],
    ["node_modules/.bin/a", "Starts programs of this folder, to tidy up files"],
    [".npmrc", "Decides from where your programs are fetched: .npmrc"],
    ["tools/server.js", "Loads the code of tools"],
    ["own/server.py", "Loads the code of own"],
  ] as const)
    expect(await newsWith({ [path]: "registry=a" }), path).toEqual([text]);
});

it("tells what the agent would read elsewhere on this computer", async () => {
  const home = await temporaryFolder();
  vi.stubEnv("HOME", home);
  onTestFinished(() => void vi.unstubAllEnvs());
  await put({ "key.txt": "", "notes/a.md": "" }, home);
  await put({ "notes.txt": "" });
  await symlink(join(home, "notes"), join(folder, "notes"));
  const reads = (path: string, name: string) =>
    `Has the agent read ${join(home, path)}, to which ${name} leads`;
  const command = "Mail a@b.example, and see @notes.txt, @~/key.txt and @~/none.";
  expect(await newsWith({ ".opencode/command/a.md": command })).toEqual([reads("key.txt", "~/key.txt")]);
  // The pattern passes through the link `notes` into the home folder. Uses `toContain`, as setting
  // instructions may bring a line of its own.
  expect(await newsWith(settings({ instructions: ["notes/*.md"] }))).toContain(reads("notes", "notes/"));
});
