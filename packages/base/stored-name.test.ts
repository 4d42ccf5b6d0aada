/*
 * Stores names with composed and decomposed letters on a real disk, asks for them in both forms,
 * and expects the path as it was stored.
 */
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../tests/support/server.ts";
import { asStored } from "./stored-name.ts";

test("finds a file in either form of its letters, folder by folder", async () => {
  const root = await temporaryFolder();
  const [composed, decomposed] = ["Größe", "Größe"].map((name, index) =>
    name.normalize(index ? "NFD" : "NFC"),
  );
  // The folder and the file use different forms, so neither form of the whole path matches, and
  // each name must be resolved by itself.
  const path = join(root, `${decomposed}`, `${composed}.md`);
  await mkdir(join(root, `${decomposed}`));
  await writeFile(path, "");
  for (const form of ["NFC", "NFD"]) expect(await asStored(path.normalize(form))).toBe(path);
  const missing = join(root, "fehlt ä.md");
  expect(await asStored(missing)).toBe(missing);
  const isNew = join(root, `${decomposed}`, "neu.md");
  expect(await asStored(isNew.normalize("NFC"))).toBe(isNew);
  // This single name mixes both forms, so where the disk tells them apart, only the list of the
  // folder's names leads to it.
  const mixed = join(root, `${composed}, ${decomposed}`);
  await writeFile(mixed, "");
  for (const form of ["NFC", "NFD"]) expect(await asStored(mixed.normalize(form))).toBe(mixed);
});
