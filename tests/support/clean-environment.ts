// Tests see none of the settings of the person who runs them, and no file of their home.
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, vi } from "vitest";

for (const name of Object.keys(process.env)) {
  if (/^(TIDEWELL|OPENCODE|VELMORA|XDG|DEV_ENGINE)_/.test(name)) delete process.env[name];
}

// Each Node program that inherits it would first spend a good part of its start on reading the certificates.
delete process.env.NODE_EXTRA_CA_CERTS;

// Servers start the second-generation engine by themselves; few tests have a use for it.
process.env.TIDEWELL_ENGINE_V2_PREVIEW = "off";

const home = mkdtempSync(join(tmpdir(), "tidewell-home-"));
process.env.HOME = home;
process.env.USERPROFILE = home;

afterAll(() => {
  // The next file may run in the same process.
  vi.useRealTimers();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true, force: true, maxRetries: 5 });
});
