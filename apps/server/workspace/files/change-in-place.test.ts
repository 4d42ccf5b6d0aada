import { mkdir, readdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { unfinishedChangesDir } from "@tidewell/paths";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../../../tests/support/server.ts";
import { changeInPlace, undoInterruptedChanges } from "./change-in-place.ts";

test("what a crash has cut short is taken back, unless somebody has saved the file since", async () => {
  const folder = await temporaryFolder();
  const kept = unfinishedChangesDir();
  await mkdir(kept, { recursive: true });
  const files = [
    // The old text, the new one, what the crash left, and what it becomes.
    ["half", "one two three", "1 2 3 4 5 6 7 8 9", "1 2 3 4 three", "one two three"],
    ["longer", "one two", "one two three", "one two th", "one two"],
    ["done", "one two", "2", "2", "one two"],
    ["saved since", "one two", "2", "mine", "mine"],
    ["new", undefined, "one two", "one", undefined],
    ["new, and used", undefined, "one two", "one, and more", "one, and more"],
    ["never begun", undefined, "one two", undefined, undefined],
  ] as const;
  const sizes = files.map(([name, old, text]) => [join(folder, name), old?.length ?? null, text.length]);
  const texts = files.map(([, old = "", text]) => old + text).join("");
  // No process has an id as high as this.
  await writeFile(join(kept, `${2 ** 30}-a`), `${JSON.stringify(sizes)}\n${texts}`);
  const whole = join(folder, "whole");
  await writeFile(join(kept, `${2 ** 30}-c`), `${JSON.stringify([[whole, 3, 3]])}\noldnew`);
  await writeFile(whole, "new");
  await writeFile(join(kept, `${process.pid}-b`), "of a change that goes on");
  for (const [name, , , left] of files) if (left !== undefined) await writeFile(join(folder, name), left);

  await undoInterruptedChanges();
  for (const [name, , , , expected] of files) {
    const text = await readFile(join(folder, name), "utf8").catch(() => undefined);
    expect([name, text]).toEqual([name, expected]);
  }
  expect(await readFile(whole, "utf8")).toBe("new");
  expect(await readdir(kept)).toEqual([`${process.pid}-b`]);
});

test("if one of several files can't be written, the others are as before", async () => {
  const folder = await temporaryFolder();
  for (const name of ["a", "b"]) await writeFile(join(folder, name), "old");
  const change = (name: string, before?: string) => ({
    path: join(folder, name),
    before: before === undefined ? undefined : Buffer.from(before),
    content: Buffer.from("a new text"),
  });
  const changes = [change("a", "old"), change("b", "something else"), change("sub/c")];
  await expect(changeInPlace(changes)).rejects.toThrow("b was changed meanwhile");
  expect(await readdir(folder, { recursive: true })).toEqual(["a", "b", "sub"]);
  expect(await readFile(join(folder, "a"), "utf8")).toBe("old");
});
