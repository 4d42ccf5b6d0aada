// Gives each test file its own temporary folder. Files that a killed browser or app has left there are removed with it.
import { mkdtempSync } from "node:fs";
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, vi } from "vitest";

const before = process.env.TMPDIR;
// A short name, as paths of sockets in the folder can have only 107 characters.
const folder = mkdtempSync(join(tmpdir(), "tw-"));
process.env.TMPDIR = folder;

afterAll(async () => {
  // Restore the variable, as the next test file may run in the same process. First undo the changes that tests have
  // made to it.
  vi.unstubAllEnvs();
  if (before === undefined) delete process.env.TMPDIR;
  else process.env.TMPDIR = before;
  // Unlike `rm`, `rmSync` wouldn't look again for what an ending process has written meanwhile.
  await rm(folder, { recursive: true, force: true, maxRetries: 20 });
});
