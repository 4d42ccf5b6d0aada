// What a browser or an app that was killed leaves among the temporary files goes with the test file that started it.
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, vi } from "vitest";

const before = process.env.TMPDIR;
// A short name: the paths of sockets below it may have 107 characters.
const folder = mkdtempSync(join(tmpdir(), "tw-"));
process.env.TMPDIR = folder;

afterAll(() => {
  // The next file may run in the same process; what a test put in place of the folder goes first.
  vi.unstubAllEnvs();
  if (before === undefined) delete process.env.TMPDIR;
  else process.env.TMPDIR = before;
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
});
