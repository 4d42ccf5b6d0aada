/*
 * Runs the copy functions against real temporary folders, with one small CSV as the attachment.
 * The tests follow a copy from its making to its end: where its result belongs, which mode it
 * gets, and when it goes. The last test depends on its order, since conversations must be noted
 * before they are forgotten, one after the other.
 */
import { existsSync } from "node:fs";
import { chmod, stat, symlink, truncate, utimes, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../../../tests/support/server.ts";
import {
  addCopy,
  changedCopies,
  forgetCopies,
  keepCopiesOfMoved,
  noteCopy,
  placeForResult,
  removeUnsentCopy,
} from "./kept-copies.ts";

const file = { name: "Export.csv", bring: (path: string) => writeFile(path, "Clara;5000") };
const add = (folder: string) => addCopy(folder, file);

test("what becomes of a copy has one place, which no other copy shares", async () => {
  const folder = await temporaryFolder();
  const copies = await Promise.all([add(folder), add(folder)]);
  const places = copies.map((path) => placeForResult(path, folder));
  // Two copies made within one second collide on the folder name, and the second gets "-2". If the
  // second turns over between them, neither has a suffix.
  expect(places).toEqual(
    copies.map(() => expect.stringMatching(/\/Export \(\d{4}-\d\d-\d\d-\d{6}(-2)?\)\.csv$/)),
  );
  expect(new Set(places).size).toBe(2);
  expect(places.map((place) => dirname(place ?? ""))).toEqual([folder, folder]);

  const [path = ""] = copies;
  const link = join(await temporaryFolder(), "home");
  await symlink(join(path, "../../../.."), link);
  // The last four parts are the folder for all copies, the copy's own folder, "copy" and the name,
  // so a path through a link still counts.
  expect(placeForResult(join(link, path.split("/").slice(-4).join("/")), folder)).toBe(places[0]);
  for (const other of [join(folder, "Export.csv"), join(path, "../../state"), join(path, "../../../x")])
    expect(placeForResult(other, folder)).toBeUndefined();
  expect(placeForResult(path, `${folder}/below`)).toBeUndefined();

  const moved = await temporaryFolder();
  // The path keeps the former folder name, which is found by resolving the new name's link.
  await keepCopiesOfMoved(moved, folder);
  expect(placeForResult(path, moved)).toBe(join(moved, basename(places[0] ?? "")));
});

test("a copy has the mode of the person's file, and stays writable", async () => {
  const folder = await temporaryFolder();
  const original = join(folder, "Export.csv");
  const modeOf = async (path: string) => (await stat(path)).mode & 0o7777;
  // The original doesn't exist yet at the first call, so that copy keeps the mode of any newly
  // written file.
  const copied = async () => modeOf(await addCopy(folder, { ...file, original }));
  const usual = await copied();
  await writeFile(original, "");
  expect(usual).toBe(await modeOf(original));
  // Special bits are cut off and the owner's read and write bits added: 0o444 becomes 0o644.
  for (const [mode, expected] of [
    [0o660, 0o660],
    [0o444, 0o644],
    [0o6755, 0o755],
  ] as const) {
    await chmod(original, mode);
    expect(await copied()).toBe(expected);
  }
});

test("a copy ends with its last conversation, unless the agent has worked on it", async () => {
  const folder = await temporaryFolder();
  const [left, restored, changed, widened] = [
    await add(folder),
    await add(folder),
    await add(folder),
    await add(folder),
  ];
  for (const path of [restored, changed, widened])
    for (const id of ["ses_1", "ses_2"]) await noteCopy(folder, path, id);
  await noteCopy(folder, join(folder, "Export.csv"), "ses_1");
  // A backup keeps whole seconds only.
  const second = Math.floor((await stat(restored)).mtimeMs / 1000);
  await utimes(restored, second, second);
  // The size falls from 10 bytes to 3, which shows even within the same second.
  await truncate(changed, 3);
  await writeFile(join(dirname(widened), "Export.pdf"), "");

  await forgetCopies(folder, ["ses_1"]);
  expect([left, restored, changed, widened].map((path) => existsSync(path))).toEqual([
    true,
    true,
    true,
    true,
  ]);
  expect((await changedCopies(folder, "ses_2")).sort()).toEqual(
    [changed, widened].map((path) => dirname(path)).sort(),
  );
  await forgetCopies(folder, ["ses_2"]);
  for (const path of [left, changed]) await removeUnsentCopy(folder, path);
  expect([left, restored, changed, widened].map((path) => existsSync(path))).toEqual([
    false,
    false,
    true,
    true,
  ]);
});
