/*
 * Puts the launch functions to work on real files, links and pipes in a new temporary folder for
 * each test. The desk passed to them only notes its calls in `shown`, so a test checks both the
 * answer it gets and what the desk was asked to do. The later tests point HOME at the same folder,
 * so that program entries and icons written there are found. The programs they start are shell
 * scripts that write down their arguments, and the tests poll for that text because it arrives
 * some time after the start.
 */
import { execFileSync } from "node:child_process";
import { chmod, mkdir, mkdtemp, readFile, realpath, rm, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { addCopy } from "@tidewell/server/engine/calls/kept-copies.ts";
import { ownPathOf } from "@tidewell/types/attached-path.ts";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { HAS_DRIVES, plugIn } from "../../../../tests/support/drive.ts";
import { temporaryFolder } from "../../../../tests/support/server.ts";
import { getApplicationsForFile, openWithApp } from "./applications.ts";
import { getFileIcon } from "./icons.ts";
import { openFileInWorkspace, openPath, revealItemInDir } from "./open-files.ts";

let folder: string;
let work: string;
let shown: string[];
const desk = {
  async openPath(path: string) {
    // Throws before anything is noted, so a failed opening leaves no line in `shown`, and the
    // message has to come back as the answer's `error`.
    if (path.endsWith(".odp")) throw new Error("No program was found that opens this");
    shown.push(`open ${path}`);
  },
  showInFolder: async (path: string) => void shown.push(`show ${path}`),
};

beforeEach(async () => {
  // The launch code opens real paths. If the system's temporary folder lay behind a link,
  // comparisons with an unresolved `folder` would fail.
  folder = await realpath(await mkdtemp(join(tmpdir(), "tidewell-open-")));
  work = join(folder, "work");
  shown = [];
  await mkdir(join(work, "inner"), { recursive: true });
  for (const name of ["outside.md", "work/plan.md", "work/strange.odp"])
    await writeFile(join(folder, name), "");
  await symlink("../outside.md", join(work, "link-out.md"));
  await symlink("plan.md", join(work, "link-in.md"));
  await symlink(work, join(folder, "work-link"));
  // Node has no call that makes a named pipe. A pipe exists, yet `isFile()` is false for it.
  execFileSync("mkfifo", [join(work, "pipe")]);
});
afterEach(async () => {
  // Without this, a stubbed HOME or PATH would carry over into the next test.
  vi.unstubAllEnvs();
  await rm(folder, { recursive: true, force: true });
});

// Each row has a target below `work`, the answer, and the desk's line without the folder; a row
// with no third value expects no call. `link-in.md` is opened under its real path, while
// `link-out.md` is shown under the link's own name, because revealing starts again from the given
// path. "." is the workspace itself, which counts as outside. For the overlong name and the one
// with a zero character, the file system's own error becomes "not found".
it.each([
  ["plan.md", { ok: true, action: "opened" }, "open work/plan.md"],
  ["link-in.md", { ok: true, action: "opened" }, "open work/plan.md"],
  ["link-out.md", { ok: true, action: "revealed" }, "show work/link-out.md"],
  ["../outside.md", { ok: true, action: "revealed" }, "show outside.md"],
  [".", { ok: true, action: "revealed" }, "show work"],
  ["inner", { ok: false, error: "This is not a file." }],
  ["pipe", { ok: false, error: "This is not a file." }],
  ["missing.md", { ok: false, error: "The file was not found." }],
  ["strange.odp", { ok: false, error: "No program was found that opens this" }],
  ["x".repeat(10_000), { ok: false, error: "The file was not found." }],
  ["a\0b", { ok: false, error: "The file was not found." }],
])("opens a workspace's own files alone: %#", async (target, answer, effect?: string) => {
  // The second root is a link to the first, while the targets still go through `work`. They count
  // as inside only because root and target are both resolved before they are compared.
  for (const root of [work, join(folder, "work-link")]) {
    expect(await openFileInWorkspace(desk, root, join(work, target))).toEqual(answer);
  }
  const effects = shown.map((line) => line.replace(`${folder}/`, ""));
  expect(effects).toEqual(effect ? [effect, effect] : []);
});

it("opens documents, and only shows whatever may be a program", async () => {
  // Returns the distinct outcomes, so a single ending that is treated differently adds a second
  // element and fails the comparison. A refusal would add `false`.
  const open = async (endings: string) => {
    const names = endings.split(" ").map((ending) => join(work, `a.${ending}`));
    const actions = [];
    for (const path of names) {
      await writeFile(path, "");
      // `Object` gives up the union type, so `action` can be read although a refusal has none.
      const { ok, action } = Object(await openFileInWorkspace(desk, work, path));
      actions.push(ok && action);
    }
    return new Set(actions);
  };
  const documents =
    "pdf docx xlsx pptx doc xls odt ods rtf csv txt md json xml html svg png JPG mp3 mp4 zip eml docm vsdx gpx kml";
  expect(await open(documents)).toEqual(new Set(["opened"]));
  // `lua` and `ymp` have text types, which the pattern of documents excludes by name. For
  // `pdf.bat` the last ending counts, not the one before it.
  const programs =
    "vbs hta vbe wsf js jse ps1 url lnk jar MSI exe scr reg desktop AppImage sh py pyo lua ymp run jnlp pdf.bat x";
  expect(await open(programs)).toEqual(new Set(["revealed"]));
});

it("opens an attached file itself, wherever it lies, and its copy once it is gone, but runs nothing", async () => {
  vi.stubEnv("TIDEWELL_DATA_DIR", join(folder, "data"));
  const original = join(folder, "outside.md");
  const copy = await addCopy(work, { name: "outside.md", original, bring: (path) => writeFile(path, "") });
  const open = () => openFileInWorkspace(desk, work, ownPathOf(copy));
  await open();
  await rm(original);
  await open();
  await writeFile(join(work, "run.jar"), "");
  // The attached path now leads to a program. Attached files skip the check for the workspace, but
  // the type is taken from the real path, `run.jar`, so the file is only shown, under its attached
  // name.
  await symlink(join(work, "run.jar"), original);
  await open();
  expect(shown).toEqual([`open ${original}`, `open ${copy}`, `show ${original}`]);

  await mkdir(join(folder, "copy"));
  await writeFile(join(folder, "copy/other.md"), "");
  // Begins in the folder of copies, but the two ".." lead back out to `copy/other.md`, so it must
  // not pass as an attached file. It is a plain text because `join` would fold the dots away.
  const other = `${folder}/data/conversation-files/../../copy/other.md`;
  expect(await openFileInWorkspace(desk, work, other)).toMatchObject({ action: "revealed" });
});

it.runIf(HAS_DRIVES)("tells of a drive that hangs, whatever letters the file's name has", async () => {
  vi.stubEnv("TIDEWELL_FOLDER_ANSWER_MS", "500");
  const place = await temporaryFolder();
  const drive = await plugIn(join(place, "drive"), "work/");
  const root = join(place, "drive/work");
  await drive.hang();
  // `pathOnDisk` asks the folder before it looks for the stored form of the name, so an accent
  // makes no difference to the answer.
  for (const name of ["plan.md", "Übersicht.md"]) {
    const file = join(root, name);
    const answer = await openFileInWorkspace(desk, root, file);
    expect(answer).toEqual({ ok: false, error: "The drive with this workspace doesn't answer." });
    // Here the workspace answers and only the file's drive is silent, so the error comes from
    // `pathOnDisk` and names the file instead of the workspace.
    const error = `The drive with ${file} doesn't answer.`;
    expect(await openFileInWorkspace(desk, work, file)).toEqual({ ok: false, error });
    expect([await revealItemInDir(desk, file), await openPath(desk, file)]).toEqual([error, error]);
  }
  drive.goOn();
});

it("takes files by their address, and leaves all other addresses alone", async () => {
  const plan = join(work, "plan.md");
  const address = pathToFileURL(plan).href;
  expect(await openPath(desk, address)).toBe("");
  expect(await openFileInWorkspace(desk, work, address)).toMatchObject({ ok: true });
  expect(shown).toEqual([`open ${plan}`, `open ${plan}`]);
  for (const other of ["https://site.test/x", "tidewell://connect", "mailto:a@b.test", "file://host/x"]) {
    expect(await openPath(desk, other)).not.toBe("");
    expect(await openFileInWorkspace(desk, work, other)).toMatchObject({ ok: false });
  }
  // A bare name is refused, not looked up in the workspace.
  expect(await openFileInWorkspace(desk, work, "plan.md")).toMatchObject({ ok: false });
  expect(await openPath(desk, "")).toBe("Path is required.");
  expect(shown).toHaveLength(2);
});

it("shows a file in its folder, and the folder alone when the file is gone", async () => {
  expect(await revealItemInDir(desk, join(work, "plan.md"))).toBeUndefined();
  expect(await revealItemInDir(desk, join(work, "gone.md"))).toBeUndefined();
  expect(shown).toEqual([`show ${join(work, "plan.md")}`, `open ${work}`]);
  const lost = join(work, "gone/gone.md");
  expect(await revealItemInDir(desk, lost)).toBe(`Could not find "${lost}" on disk.`);
  // The folder of a bare name is ".", which exists. Only the check for an absolute path keeps the
  // app's current folder from being opened.
  expect(await revealItemInDir(desk, "gone.md")).toContain("Could not find");
  expect(await revealItemInDir(desk, "")).toBe("Path is required.");
});

it("lists the person's programs, and starts one with the real file", async () => {
  const entries = join(folder, ".local/share/applications");
  const program = join(folder, "notes app");
  const seen = join(folder, "seen");
  // Writes the number of arguments, then one per line. The text goes to another file first and is
  // then moved, so the poll can't read half of it.
  await writeFile(
    program,
    `#!/bin/sh\nprintf '%s\\n' "$#" "$@" > "${seen}.new"; mv "${seen}.new" "${seen}"\n`,
  );
  await chmod(program, 0o755);
  await mkdir(entries, { recursive: true });
  // The name's trailing space is dropped in the list, and the space within the program's path is
  // kept although nothing quotes it.
  await writeFile(join(entries, "notes.desktop"), `[Desktop Entry]\nName=Notes \nExec=${program} %F\n`);
  await writeFile(join(entries, "nameless.desktop"), "Exec=/bin/true\n");
  // A plain read of a pipe that nobody writes to would wait without end, so the list has to get
  // past this entry.
  execFileSync("mkfifo", [join(entries, "pipe.desktop")]);
  vi.stubEnv("HOME", folder);
  // The machine's own programs may be listed too, so only those from the temporary folder are
  // compared.
  const own = (await getApplicationsForFile("any")).filter(({ appPath }) => appPath.startsWith(folder));
  expect(own).toEqual([{ name: "Notes", appPath: program, icon: null }]);
  expect(await getApplicationsForFile("")).toEqual([]);

  expect(await openWithApp(join(work, "link-in.md"), program, work)).toBeUndefined();
  // The link was given, but the program receives the real file. Until the script has run there is
  // nothing to read, which the `catch` turns into an empty text.
  await expect.poll(() => readFile(seen, "utf8").catch(() => "")).toBe(`1\n${join(work, "plan.md")}\n`);
  const plan = join(work, "plan.md");
  expect(await openWithApp(plan, `"${program}" --new`, work)).toBeUndefined();
  await expect.poll(() => readFile(seen, "utf8")).toBe(`2\n--new\n${plan}\n`);
  expect(await openWithApp(plan, `${program} --new`, work)).toContain("ENOENT");
  expect(await openWithApp(join(work, "link-out.md"), program, work)).toContain("outside");
  expect(await openWithApp(plan, "", work)).toBe("Target and app path are required.");
});

it("starts each program with what its entry says, in a terminal where it needs one", async () => {
  const bin = join(folder, "bin");
  const entries = join(folder, ".local/share/applications");
  await Promise.all([mkdir(bin), mkdir(entries, { recursive: true })]);
  vi.stubEnv("HOME", folder);
  // The scripts come first, and the rest of the path stays so that they still find `mv`.
  vi.stubEnv("PATH", `${bin}:${process.env.PATH}`);
  for (const name of ["notes", "xdg-terminal-exec"]) {
    const seen = join(folder, name);
    await writeFile(
      join(bin, name),
      `#!/bin/sh\nprintf '[%s]' "$@" > "${seen}.new"; mv "${seen}.new" "${seen}"\n`,
    );
    await chmod(join(bin, name), 0o755);
  }
  // A shell would run the part in brackets. The name has to arrive as it is, as one argument.
  const odd = join(work, "$(touch x).md");
  await writeFile(odd, "");
  // The brackets in the last column show where each argument ends. `%i` becomes two arguments,
  // `%m` vanishes, `%c` is the entry's name and `%%` a single percent sign. In the third row `%f`
  // stands among other quoted words: it is left out there, and the file comes last as an argument
  // of its own. With `Terminal=true` the whole command is handed to `xdg-terminal-exec`.
  for (const [line, more, program, words] of [
    ["notes --file=%f %i %m", "Icon=pen", "notes", `[--file=${odd}][--icon][pen]`],
    ['notes "%u" --called %c --all=100%%', "", "notes", `[${odd}][--called][My notes][--all=100%]`],
    ['notes "echo %f; date" -x', "", "notes", `[echo ; date][-x][${odd}]`],
    ["notes -R %F", "Terminal=true", "xdg-terminal-exec", `[notes][-R][${odd}]`],
  ] as const) {
    // Each row overwrites the same entry, so the list must reflect the file as it is now.
    const entry = `[Desktop Entry]\nName=My notes\nExec=${line}\n${more}\n`;
    await writeFile(join(entries, "notes.desktop"), entry);
    const found = (await getApplicationsForFile("any")).find(({ name }) => name === "My notes");
    expect(await openWithApp(odd, found?.appPath ?? "", work)).toBeUndefined();
    await expect.poll(() => readFile(join(folder, program), "utf8").catch(() => "")).toBe(words);
  }
});

it("finds the desktop's picture for a kind of file", async () => {
  const themed = join(folder, ".local/share/icons/Test/48x48");
  const picture = Buffer.from("89504e470d0a1a0a00", "hex");
  await mkdir(join(themed, "mimetypes"), { recursive: true });
  // A Markdown file has the type `text/markdown`, and the picture's name has a dash for the slash.
  await writeFile(join(themed, "mimetypes/text-markdown.png"), picture);
  await writeFile(join(themed, "mimetypes/application-x-odd.png"), "no picture");
  vi.stubEnv("HOME", folder);
  const address = `data:image/png;base64,${picture.toString("base64")}`;
  expect(await getFileIcon(join(work, "plan.md"), "small")).toBe(address);
  for (const path of ["", join(work, "missing.md"), "x".repeat(10_000)]) {
    expect(await getFileIcon(path, "normal")).toBeNull();
  }
});
