/*
 * Checks that a set of changes to files ends as all or nothing, after a crash as well as after a
 * failure midway. The crash is staged: the first test writes by hand the records that an ended
 * process would have kept, beside files in various states, so these records must have the very
 * format that the undoing reads. The second test lets real calls fail at their last file, then
 * runs the undoing on what they kept.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { mkdir, readdir, readFile, utimes, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { unfinishedChangesDir } from "@tidewell/paths";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../../../tests/support/server.ts";
import { changeInPlace, undoInterruptedChanges } from "./change-in-place.ts";

test("what a crash has cut short is as before, and what somebody has saved since stays", async () => {
  const folder = await temporaryFolder();
  const kept = unfinishedChangesDir();
  await mkdir(kept, { recursive: true });
  const time = Date.now();
  // The old text, the new one, what is there, what it becomes, and whether the old text comes to lie beside it.
  const files: [string, string | undefined, string, string | undefined, string | undefined, boolean?][] = [
    ["half", "one two three", "1 2 3 4 5 6 7 8 9", "1 2 3 4 three", "one two three"],
    ["longer", "one two", "one two three", "one two th", "one two"],
    ["done", "one two", "2", "2", "one two"],
    ["saved since", "one two", "2", "mine", "mine", true],
    ["saved later", "a=1 b=1", "a=2 b=2", "a=2 b=1", "a=2 b=1", true],
    ["moved", "one two", "2", undefined, undefined, true],
    ["new", undefined, "one two", "one", undefined],
    ["new, and used", undefined, "one two", "one, and more", "one, and more"],
    ["never begun", undefined, "one two", undefined, undefined],
  ];
  // Null stands for a file that did not exist before. The lengths count characters but are read as
  // bytes, so the texts must stay ASCII.
  const sizes = files.map(([name, old, text]) => [join(folder, name), old?.length ?? null, text.length]);
  const texts = files.map(([, old = "", text]) => old + text).join("");
  // No process has an id as high as this.
  const dead = `${2 ** 30}-${time}`;
  await writeFile(join(kept, `${dead}-a`), `${JSON.stringify(sizes)}\n${texts}`);
  const whole = join(folder, "whole");
  // A record of its own: its only file holds the whole new text, so nothing was cut short and it
  // stays. "done" is complete too, but shares its record with cut files and is taken back.
  await writeFile(join(kept, `${dead}-whole`), `${JSON.stringify([[whole, 3, 3]])}\noldnew`);
  await writeFile(whole, "new");
  // Its drive may come back.
  await writeFile(join(kept, `${dead}-b`), `${JSON.stringify([[join(folder, "away/a"), 3, 3]])}\noldnew`);
  await writeFile(join(kept, `${process.pid}-${time}-c`), "of a change that goes on");
  for (const [name, , , left] of files) if (left !== undefined) await writeFile(join(folder, name), left);
  const later = new Date(time + 60_000);
  // Each byte of "a=2 b=1" fits the old or the new text, so only the time gives the save away: 60
  // seconds exceed the 10 allowed for a change.
  await utimes(join(folder, "saved later"), later, later);

  // Several programs may start at once.
  await Promise.all([undoInterruptedChanges(), undoInterruptedChanges()]);
  const there = await readdir(folder);
  for (const [name, old, , , expected, isBeside = false] of files) {
    const text = await readFile(join(folder, name), "utf8").catch(() => undefined);
    const beside = there.filter((one) => one.startsWith(`${name} (before `));
    expect([name, text, beside.length]).toEqual([name, expected, Number(isBeside)]);
    for (const one of beside) expect(await readFile(join(folder, one), "utf8")).toBe(old);
  }
  expect(await readFile(whole, "utf8")).toBe("new");
  // Left are the record for the missing folder, under a new name, and that of the running process.
  expect(await readdir(kept)).toHaveLength(2);
});

test("if one of several files can't be written, the others are as before", async () => {
  const folder = await temporaryFolder();
  for (const name of ["a", "b"]) await writeFile(join(folder, name), "old");
  const change = (name: string, before?: string) => ({
    path: join(folder, name),
    before: before === undefined ? undefined : Buffer.from(before),
    content: Buffer.from("a new text"),
  });
  // New files go first, so sub/c and a are already written when b fails.
  const changes = [change("a", "old"), change("b", "something else"), change("sub/c")];
  await expect(changeInPlace(changes)).rejects.toThrow("b was changed meanwhile");
  expect(await readdir(folder, { recursive: true })).toEqual(["a", "b", "sub"]);
  expect(await readFile(join(folder, "a"), "utf8")).toBe("old");

  // Somebody saves one of them before another one fails. The next start must not undo what was then done anew.
  const a = join(folder, "a");
  const failing = {
    ...change("b"),
    // While the writes are sorted and kept, a still holds "old". Read again at b's turn, this
    // finds the new text in a and replaces it, so a can't be taken back.
    get before() {
      if (readFileSync(a, "utf8") === "a new text") writeFileSync(a, "theirs");
      return Buffer.from("something else");
    },
  };
  await expect(changeInPlace([change("c"), change("a", "old"), failing])).rejects.toThrow("b was changed");
  await changeInPlace([change("c"), change("a", "theirs")]);
  const kept = unfinishedChangesDir();
  // What this process has kept counts as that of an earlier one.
  for (const name of await readdir(kept)) await utimes(join(kept, name), 1, 1);
  // Had the failed call's full record survived, b, still "old", would make it look cut short, and
  // a and c would be undone.
  await undoInterruptedChanges();
  for (const name of ["a", "c"]) expect(await readFile(join(folder, name), "utf8")).toBe("a new text");
});
