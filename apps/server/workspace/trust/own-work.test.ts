/*
 * Checks on real files in a temporary folder how a person's own writes are told from other
 * changes, and when two texts count as the same file. The first test runs a write through
 * `withOwnWork` and compares what reaches the guard. The second writes pairs of texts to one path
 * and compares their fingerprints.
 */
import { mkdir, rm, symlink, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { beforeEach, expect, it } from "vitest";
import { temporaryFolder } from "../../../../tests/support/server.ts";
import type { OwnChange } from "../../platform/model/types.ts";
import { fingerprint, withOwnWork } from "./own-work.ts";

let folder: string;

beforeEach(async () => {
  folder = await temporaryFolder();
});

async function put(path: string, text: string) {
  await mkdir(dirname(join(folder, path)), { recursive: true });
  await writeFile(join(folder, path), text);
}

it("notes what a write makes or changes for the engine, wherever links lead, and nothing that comes meanwhile", async () => {
  await put("AGENTS.md", "old");
  await put(".opencode/agents/same.md", "same");
  await symlink(".opencode", join(folder, "link"));
  let noted: readonly OwnChange[] = [];
  const guard = {
    async noteOwn(_path: string, changes: readonly OwnChange[]) {
      noted = changes;
    },
  };
  // Must be taken before the write, as the file's old text is gone afterwards.
  const before = await fingerprint("text", join(folder, "AGENTS.md"));
  const written = [
    "letter.md",
    "AGENTS.md",
    "link/plugins/a.js",
    ".opencode/agents/same.md",
    ".opencode/x/y",
  ];
  const write = async () => {
    await put("letter.md", "Dear");
    await put("AGENTS.md", "new");
    await put("link/plugins/a.js", "run()");
    await put(".opencode/x/y", "");
    // Named as written, but gone when the files are listed again, so it isn't noted.
    await rm(join(folder, ".opencode/agents/same.md"));
    // Missing from `written`, so it stands for what a command leaves meanwhile and mustn't be
    // noted.
    await put(".opencode/plugins/unpacked.js", "run()");
    return "written";
  };
  const places = written.map((path) => join(folder, path));
  expect(await withOwnWork(guard, folder, write, () => places)).toBe("written");
  // The link is resolved to `.opencode`, and `.opencode/x` stands for the file `y` in it. The
  // order counts, too.
  expect(noted).toEqual([
    { path: join(folder, ".opencode/plugins/a.js"), before: undefined, after: expect.any(String) },
    { path: join(folder, "AGENTS.md"), before, after: expect.any(String) },
    { path: join(folder, ".opencode/x"), before: undefined, after: expect.any(String) },
  ]);
});

it.each([
  ["settings", '{\n  "username": "me"\n}\n', '{\n  "$schema": "https://a/b.json",\n  "username": "me"\n}\n'],
  ["settings", "{}", '{\n  "$schema": "https://a/b.json",}'],
  [
    "packages",
    '{"dependencies":{"x":"1"}}',
    '{ "dependencies": { "x": "1", "@opencode-ai/plugin": "1.18.33" } }',
  ],
])("knows %s again to which the engine has added what it always adds", async (kind, own, completed) => {
  const path = join(folder, "file.json");
  const of = async (text: string) => {
    await writeFile(path, text);
    return fingerprint(kind, path);
  };
  expect(await of(completed)).toBe(await of(own));
  // A further member must still count: taking out `$schema` leaves `plugin` in the text, so the
  // hash differs.
  expect(await of(completed.replace("{", '{"plugin":["x"],'))).not.toBe(await of(own));
});
