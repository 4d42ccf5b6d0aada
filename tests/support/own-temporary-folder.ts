// Gives each test file its own temporary folder. Files that a killed browser or app has left there are removed with it.
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, vi } from "vitest";

const before = process.env.TMPDIR;
// A short name, as paths of sockets in the folder can have only 107 characters.
const folder = mkdtempSync(join(tmpdir(), "tw-"));
process.env.TMPDIR = folder;

afterAll(() => {
  // Restore the variable, as the next test file may run in the same process. First undo the changes that tests have
  // made to it.
  vi.unstubAllEnvs();
  if (before === undefined) delete process.env.TMPDIR;
  else process.env.TMPDIR = before;
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
});
