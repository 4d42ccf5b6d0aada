/*
 * Runs the choice of a temporary folder and its later repair against real folders, with different
 * things already lying under the expected name. Needs a system with user ids and a usable `/tmp`.
 */
import { chmod, mkdir, rm, stat, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, it } from "vitest";
import { temporaryFolder as scratchFolder } from "../../../../tests/support/server.ts";
import { keepTemporaryFolder, temporaryFolder } from "./temporary-folder.ts";

const OWN = `tidewell-${process.getuid?.()}`;

const modeOf = async (path: string) => (await stat(path)).mode & 0o777;

it("is one that only this user can enter, whatever lies there, and is closed again when it was cleared away", async () => {
  const [closed, elsewhere] = [await scratchFolder(), await scratchFolder()];
  // Expected where a file or a link holds the name, since neither can serve as the closed folder.
  const spare = join(closed, "opencode/temporary", OWN);
  const cases: [prepare: (own: string) => unknown, expected?: string][] = [
    [() => {}],
    [(own) => mkdir(own, { mode: 0o755 })],
    [(own) => writeFile(own, ""), spare],
    [(own) => symlink(elsewhere, own), spare],
  ];
  for (const [prepare, expected] of cases) {
    const shared = await scratchFolder();
    // Open to everybody, so the shared folder itself is not chosen and one inside it is needed.
    await chmod(shared, 0o1777);
    await prepare(join(shared, OWN));
    const TMPDIR = (await temporaryFolder({ TMPDIR: shared, XDG_DATA_HOME: closed })) ?? "";
    expect(TMPDIR).toBe(expected ?? join(shared, OWN));
    await rm(TMPDIR, { recursive: true });
    await keepTemporaryFolder({ TMPDIR });
    expect([await modeOf(TMPDIR), await modeOf(join(TMPDIR, "opencode"))]).toEqual([0o700, 0o700]);

    await rm(TMPDIR, { recursive: true });
    // A link in the folder's place must be refused, even though it leads to a folder of the same
    // user.
    await symlink(elsewhere, TMPDIR);
    await expect(keepTemporaryFolder({ TMPDIR })).rejects.toThrow("can't be used any more");
    await rm(TMPDIR);
  }
  expect(await temporaryFolder({ TMPDIR: closed })).toBe(closed);
  // An engine that was started by another program may have the system's own folder.
  await chmod(elsewhere, 0o1777);
  // The name isn't `OWN`, so the mode stays as it was.
  await keepTemporaryFolder({ TMPDIR: elsewhere });
  expect(await modeOf(elsewhere)).toBe(0o777);
  // A path that doesn't resolve falls back to `/tmp`.
  expect(await temporaryFolder({ TMPDIR: join(closed, "missing") })).toBe(join("/tmp", OWN));
});
