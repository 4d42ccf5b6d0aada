import { execFileSync } from "node:child_process";
import { createHash } from "node:crypto";
import {
  linkSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import {
  confinedDirectory,
  existingSha,
  openVerifiedForRead,
  openVerifiedForWrite,
  SYMLINK_REFUSED,
  WRITE_CHANGED,
  WRITE_OCCUPIED,
  type WriteMode,
  writeVerifiedFile,
} from "./verified-files.ts";

/** An attack that runs right after the next check of a path. */
const attack = vi.hoisted(() => ({ next: () => {} }));
vi.mock("node:fs/promises", async (original) => {
  const fs = await original<typeof import("node:fs/promises")>();
  const lstat = async (path: string, options: { bigint: true }) => {
    const stats = await fs.lstat(path, options);
    const { next } = attack;
    attack.next = () => {};
    next();
    return stats;
  };
  return { ...fs, lstat };
});

const MODES: WriteMode[] = ["create", "replace"];
let base: string;
let inside: string;
let outside: string;

beforeEach(() => {
  base = realpathSync(mkdtempSync(join(tmpdir(), "verified-files-")));
  inside = join(base, "inside");
  outside = join(base, "outside");
  for (const folder of [inside, outside]) mkdirSync(folder);
  writeFileSync(join(outside, "secret"), "secret");
});

afterEach(() => rmSync(base, { recursive: true }));

/** Moves the checked directory away, and puts a link to the outside in its place. */
function swapDirectory(): string {
  const moved = join(base, "moved");
  renameSync(inside, moved);
  symlinkSync(outside, inside);
  return moved;
}

describe("directories", () => {
  test("are created below the root, whose own path may lead through a link", async () => {
    symlinkSync(inside, join(base, "link"));
    const directory = await confinedDirectory(join(base, "link"), join(base, "link/a/b"));
    expect(directory).toBe(join(inside, "a/b"));
  });

  test.each(["a link", "a file"])("are not created through %s", async (what) => {
    if (what === "a link") symlinkSync(outside, join(inside, "a"));
    else writeFileSync(join(inside, "a"), "");
    await expect(confinedDirectory(inside, join(inside, "a/b"))).rejects.toThrow(SYMLINK_REFUSED);
    expect(readdirSync(outside)).toEqual(["secret"]);
  });

  test("are not entered when a link takes their place after the check", async () => {
    mkdirSync(join(inside, "a"));
    attack.next = () => {
      renameSync(join(inside, "a"), join(base, "moved"));
      symlinkSync(outside, join(inside, "a"));
    };
    await expect(confinedDirectory(inside, join(inside, "a"))).rejects.toThrow(SYMLINK_REFUSED);
  });

  test("are shared by all who create them at once", async () => {
    const directories = Array.from({ length: 8 }, () => confinedDirectory(inside, join(inside, "a/b/c")));
    expect(new Set(await Promise.all(directories))).toEqual(new Set([join(inside, "a/b/c")]));
  });
});

describe("reading", () => {
  test("gives a regular file and refuses everything else", async () => {
    writeFileSync(join(inside, "file"), "text");
    symlinkSync(join(outside, "secret"), join(inside, "link"));
    linkSync(join(outside, "secret"), join(inside, "hard"));
    execFileSync("mkfifo", [join(inside, "pipe")]);

    const handle = await openVerifiedForRead(inside, join(inside, "file"));
    expect(await handle.readFile("utf8")).toBe("text");
    await handle.close();
    const refusals: [path: string, message: RegExp][] = [
      [join(inside, "link"), /ELOOP/],
      [join(inside, "hard"), /^hard has more than one hard link; refusing to read it\.$/],
      [join(inside, "pipe"), /^pipe is not a regular file\.$/],
      [inside, /^inside is not a regular file\.$/],
    ];
    for (const [path, message] of refusals) {
      await expect(openVerifiedForRead(inside, path)).rejects.toThrow(message);
      expect(await existingSha(inside, path)).toBe("");
    }
  });

  test("refuses a file that lies outside", async () => {
    const refusal = "secret changed underneath the read; refusing to use it.";
    await expect(openVerifiedForRead(inside, join(outside, "secret"))).rejects.toThrow(refusal);
  });

  test("tells by the digest what is there, without reading on in a huge file", async () => {
    const path = join(inside, "file");
    expect(await existingSha(inside, path, 4)).toBeNull();
    writeFileSync(path, "text");
    const digest = createHash("sha256").update("text").digest("hex");
    expect(await existingSha(inside, path, 4)).toBe(digest);
    truncateSync(path, 2 ** 36);
    expect(await existingSha(inside, path, 4)).not.toBe(digest);
  });
});

describe("writing", () => {
  test("creates a private file once and replaces it in place", async () => {
    const path = join(inside, "file");
    await writeVerifiedFile(inside, "file", "a long first text", "create");
    await expect(writeVerifiedFile(inside, "file", "second", "create")).rejects.toThrow("EEXIST");
    expect(readFileSync(path, "utf8")).toBe("a long first text");

    const { ino, mode } = lstatSync(path);
    expect(mode & 0o777).toBe(0o600);
    await writeVerifiedFile(inside, "file", "third", "replace");
    expect(readFileSync(path, "utf8")).toBe("third");
    expect(lstatSync(path).ino).toBe(ino);
  });

  test.each([
    ["symbolic", symlinkSync],
    ["hard", linkSync],
  ])("leaves a planted %s link and its target alone", async (_, plant) => {
    plant(join(outside, "secret"), join(inside, "file"));
    const planted = lstatSync(join(inside, "file"));
    await expect(writeVerifiedFile(inside, "file", "text", "replace")).rejects.toThrow(WRITE_OCCUPIED);
    expect(lstatSync(join(inside, "file"))).toMatchObject({ ino: planted.ino, nlink: planted.nlink });
    expect(readFileSync(join(outside, "secret"), "utf8")).toBe("secret");
  });

  test("leaves a file alone that gets a second name after the check", async () => {
    writeFileSync(join(inside, "file"), "first");
    attack.next = () => linkSync(join(inside, "file"), join(outside, "hard"));
    await expect(writeVerifiedFile(inside, "file", "text", "replace")).rejects.toThrow(WRITE_OCCUPIED);
    expect(readFileSync(join(outside, "hard"), "utf8")).toBe("first");
  });

  test.each(MODES)("puts nothing into a directory that was swapped before (%s)", async (mode) => {
    const moved = swapDirectory();
    await expect(writeVerifiedFile(inside, "new", "text", mode)).rejects.toThrow(WRITE_CHANGED);
    await expect(writeVerifiedFile(inside, "secret", "text", mode)).rejects.toThrow();
    expect(readFileSync(join(outside, "new"), "utf8")).toBe("");
    expect(readFileSync(join(outside, "secret"), "utf8")).toBe("secret");
    expect(readdirSync(moved)).toEqual([]);
  });

  test("stays with the verified file when the directory is swapped afterwards", async () => {
    const { handle, created } = await openVerifiedForWrite(inside, "file", "create");
    const moved = swapDirectory();
    await handle.writeFile("text");
    await handle.close();
    expect(created).toBe(true);
    expect(readFileSync(join(moved, "file"), "utf8")).toBe("text");
    expect(readdirSync(outside)).toEqual(["secret"]);
  });
});
