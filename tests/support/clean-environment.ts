// Hides the settings of the person who runs the tests, and the files of their home.
import { mkdtempSync } from "node:fs";
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, vi } from "vitest";

for (const name of Object.keys(process.env)) {
  if (/^(TIDEWELL|OPENCODE|VELMORA|XDG|DEV_ENGINE)_/.test(name)) delete process.env[name];
}

// Every Node program that inherits this variable reads the certificates first, which takes a good part of its start.
delete process.env.NODE_EXTRA_CA_CERTS;

// Few tests need the second-generation engine, which servers start by themselves.
process.env.TIDEWELL_ENGINE_V2_PREVIEW = "off";

const home = mkdtempSync(join(tmpdir(), "tidewell-home-"));
process.env.HOME = home;
process.env.USERPROFILE = home;

afterAll(async () => {
  // Reset everything, as the next test file may run in the same process.
  vi.useRealTimers();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
  vi.unstubAllEnvs();
  await rm(home, { recursive: true, force: true, maxRetries: 20 });
});
