/*
 * Checks that a path is rewritten to the spelling on disk, where an accented letter may be one
 * character or a letter with a separate mark.
 */
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../../../tests/support/server.ts";
import { spellAsThere } from "./spelled-paths.ts";

test("a name is found in either form of its letters, and a new one stays as it is", async () => {
  const folder = await temporaryFolder();
  const mac = join(folder, "Büro".normalize("NFD"), "Jänner.csv".normalize("NFD"));
  await mkdir(join(mac, ".."));
  await writeFile(mac, "");
  await writeFile(join(folder, "für.md"), "");
  const spelled = async (filePath: string) => {
    const args = { filePath };
    await spellAsThere(args, folder);
    return args.filePath;
  };
  expect(await spelled("Büro/Jänner.csv")).toBe(mac);
  // The file is new, but its folder exists, so only the folder's part takes the stored form.
  expect(await spelled(join(folder, "Büro/neu ü.csv"))).toBe(join(mac, "../neu ü.csv"));
  expect(await spelled("für.md".normalize("NFD"))).toBe(join(folder, "für.md"));
  // A name that fits as written isn't even made absolute.
  expect(await spelled("für.md")).toBe("für.md");
  expect(await spelled("Öl.md")).toBe("Öl.md");
});
