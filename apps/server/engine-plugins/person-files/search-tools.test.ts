/*
 * Runs the plugin's grep and glob tools on temporary folders and checks their printed answers, the
 * questions they ask and the files they leave out. Each test hands its files to `start`, which
 * writes them, puts the search program first in PATH and starts the plugin with a client that
 * supplies the agent's rules. The `run` it returns calls a tool and removes the temporary folder
 * from the answer, so that results compare as relative names. Where questions matter, one `asked`
 * list collects them over several calls and plugins, so its checks depend on the order of the
 * searches.
 */
import { mkdir, readFile, symlink, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { encodeText } from "@tidewell/base/encoded-text.ts";
import { processAlive } from "@tidewell/base/process-alive.ts";
import iconv from "iconv-lite";
import { expect, onTestFinished, test, vi } from "vitest";
import { pinnedSearchProgram } from "../../../../scripts/pinned-programs.mjs";
import { temporaryFolder } from "../../../../tests/support/server.ts";
import { clientWithModel, startPlugin } from "../engine.fixture.ts";
import { definePlugin } from "../plugin-host.ts";
import { personFiles } from "./index.ts";

const rule = (permission: string, pattern: string, action: string) => ({ permission, pattern, action });
/**
 * Later rules have to win here: the first one allows everything, so the two behind it would
 * otherwise have no effect.
 */
const RULES = [rule("*", "*", "allow"), rule("external_directory", "*", "ask"), rule("read", "*.env", "ask")];

async function start(
  files: Record<string, string | Buffer>,
  program = pinnedSearchProgram() ?? "",
  rules = RULES,
) {
  // `searchProgram` takes the first `rg` along PATH, so this folder must come before the inherited
  // ones.
  vi.stubEnv("PATH", `${dirname(program)}:${process.env.PATH}`);
  // Restores every stubbed variable, so it also undoes the HOME that some tests stub after
  // `start`.
  onTestFinished(() => void vi.unstubAllEnvs());
  const folder = await temporaryFolder();
  for (const [name, content] of Object.entries(files)) {
    await mkdir(dirname(join(folder, name)), { recursive: true });
    // A string is written as UTF-8. Content in another encoding has to come as a Buffer.
    await writeFile(join(folder, name), content);
  }
  // The session's own rule concerns only `task`, so reading and searching depend on the rules of
  // `build`. An agent with another name gets none of these.
  const client = clientWithModel(0, {
    "/agent": [{ name: "build", permission: rules }],
    "/session/ses_1": { permission: [rule("task", "*", "deny")] },
  });
  const engine = await startPlugin(definePlugin(personFiles), folder, {}, client);
  const run = async (tool: string, args: object, abort?: AbortSignal, call?: object) => {
    const { output } = Object(await engine.run(tool, args, abort, call));
    return String(output).replaceAll(`${folder}/`, "");
  };
  return { folder, run };
}

test("a text is found in whatever form a person's programs have saved it", async () => {
  const words = "Kunde;Betrag\r\nMüller;5\r\nŻółć;7\r\n";
  const { run } = await start({
    "a.csv": words,
    "mac.csv": words.normalize("NFD"),
    "notes.txt": Buffer.from(`\ufeff${words}`, "utf16le"),
    "sub/bank.csv": iconv.encode("Kunde;Betrag\r\nMüller;5\r\n", "Windows-1252"),
    "polish.xml": iconv.encode(`<?xml version="1.0" encoding="windows-1250"?>\n${words}`, "windows-1250"),
    "log.txt": Buffer.concat([
      Buffer.from("Größe, Größe, Größe "),
      Buffer.of(0xfc),
      Buffer.from("\nBetrag \n"),
    ]),
    "program.bin": Buffer.from("Betrag\0M\xfcller", "latin1"),
    "letter.rtf": encodeText({ text: "{\\rtf1 Grüße, Żółw 👍}", encoding: "UTF-8", hasMark: false }),
    ".gitignore": "",
  });
  // Keeps two kinds of lines from the answer: file names, which start at the margin and end with a
  // colon, and the number and text behind "Line ".
  const found = async (pattern: string, more: object = {}) =>
    (await run("grep", { pattern, ...more })).match(/^\S.*(?=:$)|(?<=Line )\d+: .*/gm);
  // The line from mac.csv keeps its "u" with separate dots: both forms are found, but the text
  // isn't rewritten. program.bin has the word too, but behind a zero byte, and must not appear.
  expect(await found("Müller")).toEqual([
    ...["a.csv", "2: Müller;5", "mac.csv", `2: ${"Müller".normalize("NFD")};5`, "notes.txt", "2: Müller;5"],
    ...["polish.xml", "3: Müller;5", "sub/bank.csv", "2: Müller;5"],
  ]);
  // A set stands for one character, so it can't match the two that mac.csv has for "ü". Four files
  // remain, with a name and a line each: 8.
  expect(await found("^M[äöü]ller")).toHaveLength(8);
  // These lines end with \r\n, so `$` must fit before the \r as well, and a pattern that names the
  // \r must still match. Five files give 10 entries.
  for (const lineEnd of ["$", "\\r$", "\r"]) expect(await found(`;5${lineEnd}`)).toHaveLength(10);
  // In bank.csv "ü" is the single byte fc, which isn't valid UTF-8. `looserPattern` lets the dot
  // in `M.ller` match such a byte too, and replaces `\b` with an empty group. For `\x{fc}` it
  // returns undefined, so that pattern must succeed without it.
  for (const pattern of [
    "M.ller",
    "\\bM\\p{L}{5}\\b",
    "M[^a-z]l",
    "M\\x{fc}l",
    "(?i)^mÜ",
    "\\P{N}ller",
    "\\w{6};5\\s*$",
  ])
    expect(await found(pattern, { path: "sub" })).toEqual(["sub/bank.csv", "2: Müller;5"]);
  // RTF can hold letters as signed 16-bit numbers. "👍" has two UTF-16 halves, d83d and dc4d, for
  // which `alsoByNumber` looks as -10179 and -9139.
  for (const pattern of ["Grüße, ", "^\\{\\\\rtf1 Gr.*Żółw", "👍"])
    expect(await found(pattern)).toEqual(["letter.rtf", expect.stringContaining("1: {\\rtf1 Gr")]);
  expect(await found("(?i)żÓ..;", { include: "*.xml" })).toEqual(["polish.xml", "4: Żółć;7"]);
  // The stray byte fc on the first line makes the file invalid as UTF-8, yet the line after it
  // must be found.
  expect(await found("Betrag", { path: "log.txt" })).toEqual(["log.txt", "2: Betrag"]);
  expect(await found("Betrag", { include: "*.{csv,txt}" })).toHaveLength(10);
  expect(await run("grep", { pattern: "Meier" })).toBe("No files found");
  // The program's own message has to reach the agent; `search` throws it when the program ends
  // with 2 and has found nothing.
  await expect(run("grep", { pattern: "(" })).rejects.toThrow("unclosed group");
});

test("files are found by their names in either form, and some of many", async () => {
  const mac = "Brief Müller.txt".normalize("NFD");
  // "ä" as one Latin-1 byte, then two lines that match `a`. The 101 files thus hold 202 matches,
  // well over the 100 that an answer shows.
  const latin = Buffer.from("\xe4\na\na", "latin1");
  const many = Object.fromEntries(Array.from({ length: 101 }, (_, index) => [`many/${index}.md`, latin]));
  const { run, folder } = await start({
    ...{ [`sub/${mac}`]: "", "Müller.txt": "", ".git/HEAD": "", ".github/workflows/ci.yml": "" },
    ...{ [`Büro/${mac}`]: "", ...many },
  });
  expect(await run("glob", { pattern: "*Müller*" })).toBe(`Büro/${mac}\nMüller.txt\nsub/${mac}`);
  for (const pattern of ["Büro/*Müller*", "./Büro/*", `${folder}/Büro/*.txt`])
    expect(await run("glob", { pattern })).toBe(`Büro/${mac}`);
  // Letters inside braces make `globs` pass two whole patterns, one for each form, instead of
  // nesting braces.
  expect(await run("glob", { pattern: "{Müller,Meier}*" })).toBe("Müller.txt");
  expect(await run("glob", { pattern: ".github/**/*.yml" })).toBe(".github/workflows/ci.yml");
  expect(await run("glob", { pattern: "*.txt", path: "sub" })).toBe(`sub/${mac}`);
  expect(await run("glob", { pattern: "**/[!0-9]*.txt" })).toBe(`Büro/${mac}\nMüller.txt\nsub/${mac}`);
  // The 101 names alone would make 101 lines. It is 102 with 100 names, an empty line and a note.
  expect((await run("glob", { pattern: "*.md" })).split("\n")).toHaveLength(102);
  expect(await run("grep", { pattern: "a" })).toMatch(/^Found 100 matches\n[\s\S]*\n\(Results truncated/);
  vi.stubEnv("HOME", folder);
  expect(await run("glob", { pattern: "~/Büro/*.txt" })).toBe(`Büro/${mac}`);
});

test("a search asks about other folders, and ends with its turn", async () => {
  const elsewhere = await temporaryFolder();
  const program = join(elsewhere, "rg");
  const started = join(elsewhere, "started");
  // `exec` keeps the shell's process number for `sleep`, so the number written down is that of the
  // process that must die. Without it, killing the shell could leave `sleep` running.
  await writeFile(program, `#!/bin/sh\necho $$ >> ${started}\nexec sleep 600\n`, { mode: 0o700 });
  const { run, folder } = await start({}, program);
  await symlink(elsewhere, join(folder, "link"));
  const asked: unknown[] = [];
  const ask = async (request: object) => void asked.push(request);
  const stop = new AbortController();
  const search = run("grep", { pattern: "a", path: "link" }, stop.signal, { ask });
  const pids = () =>
    readFile(started, "utf8").then(
      (text) => text.trim().split("\n").map(Number),
      () => [],
    );
  // One grep starts the program twice. Stopping before both have written their numbers would leave
  // one of them unchecked.
  await expect.poll(pids).toHaveLength(2);
  stop.abort();
  await expect(search).rejects.toThrow("aborted");
  for (const pid of await pids()) await expect.poll(() => processAlive(pid)).toBe(false);
  // The signal is already aborted here, but the question about the other folder still comes first,
  // as the last entry below shows.
  const beside = run("glob", { pattern: `../${basename(elsewhere)}/*.md` }, stop.signal, { ask });
  await expect(beside).rejects.toThrow("aborted");
  expect(asked).toMatchObject([
    { permission: "external_directory", patterns: [`${elsewhere}/*`] },
    { permission: "grep", patterns: ["a"], metadata: { pattern: "a", path: "link" } },
    { permission: "external_directory", patterns: [`${elsewhere}/*`] },
  ]);
});

test("a search leaves out what may only be read with a question, until that is named", async () => {
  const rules = [
    ...[...RULES, rule("read", "*.env.example", "allow"), rule("read", "*/letters/*", "deny")],
    rule("external_directory", "*/copies/*", "deny"),
  ];
  const names = [
    ".env",
    ".env.example",
    "a.txt",
    "copies/b.txt",
    "letters/.env",
    "letters/c.txt",
    "sub/.env",
  ];
  const isOpen = (name: string) => /example|a.txt/.test(name);
  // The files to be left out have 2000 matching lines each. If they were dropped only after
  // counting, they could use up the limit of 100 and crowd out the open files.
  const files = Object.fromEntries(names.map((name) => [name, "KEY=1\n".repeat(isOpen(name) ? 1 : 2000)]));
  const { run, folder } = await start(
    { ...files, "sub/d.env": Buffer.from("KEY=\xfc", "latin1") },
    undefined,
    rules,
  );
  const asked: unknown[] = [];
  const call = { ask: async (request: object) => void asked.push(request) };
  const found = async (args: object) =>
    new Set((await run("grep", { pattern: "KEY", ...args }, undefined, call)).match(/^\S.*(?=:$)/gm));
  expect(await found({})).toEqual(new Set([".env.example", "a.txt"]));
  expect(await found({ include: "*.txt" })).toEqual(new Set(["a.txt"]));
  // A list of names shows no content, so letters/c.txt appears although reading it is denied.
  // copies/b.txt doesn't, as its whole folder is forbidden.
  expect(await run("glob", { pattern: "**/*.txt" })).toBe("a.txt\nletters/c.txt");
  expect(asked).toMatchObject([{ permission: "grep" }, { permission: "grep" }]);
  expect(await found({ path: "sub/.env" })).toEqual(new Set(["sub/.env"]));
  // Questions about reading name paths relative to the root, here `/`, so the leading slash is
  // missing.
  const patterns = [join(folder, "sub/.env").slice(1)];
  expect(asked.slice(2)).toMatchObject([{ permission: "read", patterns }, { permission: "grep" }]);
  // Where each file needs a question, one for the folder is enough.
  const careful = await start(files, undefined, [...RULES, rule("read", "*", "ask")]);
  expect(await careful.run("grep", { pattern: "KEY", include: "a.txt" }, undefined, call)).toContain("KEY=1");
  expect(asked.slice(4)).toMatchObject([
    { permission: "read", patterns: [careful.folder.slice(1)] },
    { permission: "grep" },
  ]);
  // With "Ask before everything", a yes to all searches must not open these files either.
  const few = { ".env": "KEY=1\n", "a.txt": "KEY=1\n" };
  const strict = await start(few, undefined, [...RULES, rule("*", "*", "ask")]);
  const opened = await strict.run("grep", { pattern: "KEY" }, undefined, call);
  expect(new Set(opened.match(/^\S.*(?=:$)/gm))).toEqual(new Set(["a.txt"]));
  expect(await strict.run("grep", { pattern: "KEY", path: ".env" }, undefined, call)).toContain("KEY=1");
  const env = [join(strict.folder, ".env").slice(1)];
  // `splice` also removes these three entries, so that the next check can start at 6 again.
  expect(asked.splice(6)).toMatchObject([
    { permission: "grep" },
    { permission: "read", patterns: env },
    { permission: "grep" },
  ]);
  // An agent may know one folder only, and a question about a search is none about these files.
  const limited = await start(files, undefined, [
    ...[...RULES, rule("grep", "*", "ask"), rule("read", "*", "deny")],
    ...[rule("read", "*/letters/*", "allow"), rule("read", "*.env", "ask")],
  ]);
  // Reading the folder is denied as a whole, so `searchLimits` counts it as 0 and compares each
  // file with that: letters/c.txt is allowed (0) and stays, letters/.env asks (1) and a.txt is
  // denied (2), so both drop out.
  const seen = await limited.run("grep", { pattern: "KEY" }, undefined, call);
  expect(new Set(seen.match(/^\S.*(?=:$)/gm))).toEqual(new Set(["letters/c.txt"]));
  expect(asked.slice(6)).toMatchObject([{ permission: "grep" }]);
  await expect(
    limited.run("grep", { pattern: "KEY" }, undefined, { ...call, agent: "gone" }),
  ).rejects.toThrow("which files may be read");
});

test("a search of the whole home leaves out what programs keep there, until the place is named", async () => {
  const names = [
    ".netrc",
    ".ssh/config",
    "letter.txt",
    "shop/.env",
    "shop/.github/ci.yml",
    "snap/mail/Inbox",
  ];
  // Braces are special in glob patterns, so this folder's name checks that paths are taken
  // literally.
  const { run, folder } = await start(Object.fromEntries(names.map((name) => [`a{d}a/${name}`, "Müller"])));
  const home = join(folder, "a{d}a");
  const found = async (path: string, include?: string) =>
    (await run("grep", { pattern: "Müller", path, include })).match(/(?<=^a\{d\}a\/).*(?=:$)/gm);
  const open = names.filter((name) => name !== "shop/.env");
  // HOME still points elsewhere, so this is an ordinary folder and its hidden files are searched.
  expect(await found(home)).toEqual(open);
  await symlink(home, join(folder, "link"));
  // HOME is a link to the folder, so a comparison of the bare paths wouldn't recognize it as the
  // home.
  vi.stubEnv("HOME", join(folder, "link"));
  // Searching the folder above the home must leave out the same files. Hidden folders deeper down,
  // as in shop, still count.
  for (const path of [home, folder]) expect(await found(path)).toEqual(["letter.txt", "shop/.github/ci.yml"]);
  for (const name of open) expect(await found(`~/${name}`)).toEqual([name]);
  expect(await found(join(home, ".ssh"))).toEqual([".ssh/config"]);
  const list = async (pattern: string, path = home) =>
    (await run("glob", { pattern, path })).replaceAll("a{d}a/", "").split("\n\n");
  const note = `(Left out: what is hidden right in ${basename(home)}, and its folder snap. `;
  for (const [pattern, files] of [
    ["**/*", "letter.txt\nshop/.env\nshop/.github/ci.yml"],
    ["{letter.txt,.netrc}", "letter.txt"],
    ["**/{package.json,.env}", "shop/.env"],
    ["{*,.*}/**", "shop/.env\nshop/.github/ci.yml"],
    [".ssh/*", "No files found"],
  ] as const)
    expect(await list(pattern), pattern).toEqual([files, expect.stringContaining(note)]);
  expect(await run("grep", { pattern: "Meier", path: home })).toContain(`No files found\n\n${note}`);
  expect(await list("*", "~/.ssh")).toEqual([".ssh/config"]);
  expect(await list("~/.ssh/*")).toEqual([".ssh/config"]);
});
