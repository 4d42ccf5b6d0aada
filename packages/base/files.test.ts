/*
 * Runs `editTextFile`, `makeRoom` and `writeFileAtomic` on a real disk, in a temporary folder that
 * is made anew for each test and removed after it. The tests look at what a caller could lose:
 * edits made at the same time, the old content after a failure, and a file's mode, owner and kind.
 * Several also list the folder, to see that no helper file is left in it.
 */
import { execFileSync } from "node:child_process";
import {
  chmodSync,
  chownSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { editTextFile, makeRoom, writeFileAtomic } from "./files.ts";

let folder: string;
let path: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "tidewell-files-"));
  path = join(folder, "file");
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

const options = { maxBytes: 100 };

test("edits at once, also under another name, all survive, and so does what another program saves", async () => {
  // The target is relative, so the link leads to `path` in the same folder. Edits 1 and 3 go
  // through the link, the others through the file.
  symlinkSync("file", join(folder, "link"));
  writeFileSync(path, "");
  let saved = false;
  // The callback itself writes to the file, after its text was read and before the result is
  // stored. It does so only in the first call for piece "3", so a repeated edit can succeed.
  const append =
    (piece: string) =>
    (text = "") => {
      // Saves in between, as an editor might.
      if (piece === "3" && !saved) writeFileSync(path, `${text}|saved|`);
      saved ||= piece === "3";
      return text + piece;
    };
  const names = ["file", "link"];
  await Promise.all(
    ["0", "1", "2", "3", "4"].map((piece, index) =>
      editTextFile(join(folder, names[index % 2] ?? ""), append(piece), options),
    ),
  );
  const text = readFileSync(path, "utf8");
  expect(text).toContain("|saved|");
  // The edits may finish in any order, so the pieces are sorted before they are compared.
  expect([...text.replace("|saved|", "")].sort().join("")).toBe("01234");
  expect(readdirSync(folder).sort()).toEqual(["file", "link"]);
});

test("content takes the place on the disk that was made for it", async () => {
  writeFileSync(path, "old");
  const room = await makeRoom(path, 5000);
  const { ino, size } = statSync(room);
  expect(size).toBe(5000);
  await writeFileAtomic(path, "nëw", { mode: 0o600, room });
  // The same inode shows that the reserved file itself has become `path`. Its 5000 bytes must have
  // shrunk to the new text, as nothing follows "nëw".
  expect([readFileSync(path, "utf8"), statSync(path).ino]).toEqual(["nëw", ino]);
  expect(readdirSync(folder)).toEqual(["file"]);
});

test("an edit that never meets a quiet moment is given up, and nothing is lost", async () => {
  let saves = 0;
  // Every call changes the file under its own edit, so no attempt finds it as it was read.
  const edit = () => {
    writeFileSync(path, String(++saves));
    return "edited";
  };
  await expect(editTextFile(path, edit, options)).rejects.toMatchObject({
    status: 409,
    code: "file_changed",
  });
  // The last of these saves must remain, not "edited".
  expect(readFileSync(path, "utf8")).toBe(String(saves));
});

test.each([
  ["bytes that are no UTF-8", Buffer.from("caf\xe9", "latin1"), "not_utf8_text"],
  ["more than the limit", Buffer.alloc(101, "x"), "FILE_TOO_LARGE"],
])("%s are refused and stay", async (_name, bytes, code) => {
  // A lone 0xe9 at the end begins a letter in UTF-8 that never continues, and 101 bytes are one
  // above `maxBytes`.
  writeFileSync(path, bytes);
  await expect(editTextFile(path, () => "", options)).rejects.toMatchObject({ status: 422, code });
  expect(readFileSync(path)).toEqual(bytes);
});

test("a name of any length that the file system takes can be written", async () => {
  // 127 letters of two bytes make 254, just below the usual limit of 255 for a name. A helper file
  // named by adding a suffix to this would already be too long.
  const long = join(folder, "é".repeat(127));
  await writeFileAtomic(long, "a");
  expect(readFileSync(long, "utf8")).toBe("a");
  const longer = writeFileAtomic(`${long}-longer`, "a");
  await expect(longer).rejects.toMatchObject({ status: 400, code: "path_too_long" });
});

test.runIf(process.platform === "linux")(
  "a place where no folder can be made is a failure, not a wait",
  async () => {
    // The link leads to a folder that doesn't exist and can't be made, since `/proc` belongs to
    // the kernel.
    symlinkSync("/proc/none/file", path);
    await expect(writeFileAtomic(path, "a")).rejects.toMatchObject({ code: "ENOENT" });
  },
);

test.skipIf(process.platform === "win32")(
  "a team may write in a project's new folders for the agent, and in no others",
  async () => {
    const modeOf = (name: string) => statSync(join(folder, name)).mode & 0o7777;
    mkdirSync(join(folder, "usual"));
    // The mode of an ordinary new folder depends on the umask, so it is measured here and not
    // assumed.
    const usual = modeOf("usual");
    await writeFileAtomic(join(folder, "usual/.opencode/skills/a/SKILL.md"), "");
    expect(modeOf("usual/.opencode")).toBe(usual);
    // From here the project folder is writable for its group and has the setgid bit (0o2000),
    // which new folders inside take over. Folders under `.opencode` must get the group's write
    // permission too, while `config/opencode` gets only the inherited bit.
    chmodSync(folder, 0o2775);
    for (const name of [".opencode/skills/a", "config/opencode"])
      await writeFileAtomic(join(folder, name, "file"), "");
    expect([".opencode", ".opencode/skills/a"].map(modeOf)).toEqual([0o2775, 0o2775]);
    expect(modeOf("config/opencode")).toBe(0o2000 | usual);
    // An explicit `dirMode` wins over the sharing with the group, even under `.opencode`.
    await writeFileAtomic(join(folder, ".opencode/own/file"), "", { dirMode: 0o700 });
    expect(modeOf(".opencode/own")).toBe(0o2700);
  },
);

test.skipIf(process.platform === "win32")("a file keeps mode and owner, and a pipe its place", async () => {
  writeFileSync(path, "");
  // A usual umask would take write permission for others from a new file, so 0o666 survives only
  // if the mode is set explicitly.
  for (const mode of [0o640, 0o666]) {
    // Only root may give a file to another user. Without root, the test compares the current
    // owner.
    if (process.getuid?.() === 0) chownSync(path, 1234, 1234);
    chmodSync(path, mode);
    const { uid, gid } = statSync(path);
    await writeFileAtomic(path, "a");
    // 0o100000 is the part of the mode that marks a regular file.
    expect(statSync(path)).toMatchObject({ uid, gid, mode: 0o100000 | mode });
  }
  // The pipe stands for devices, too. If this failed with a real one, the whole computer would lose it.
  const pipe = join(folder, "pipe");
  // Node has no function of its own that makes a named pipe.
  execFileSync("mkfifo", [pipe]);
  const write = writeFileAtomic(pipe, "a", { mode: 0o600 });
  await expect(write).rejects.toMatchObject({ code: "NOT_REGULAR_FILE" });
  expect(statSync(pipe).isFIFO()).toBe(true);
});
