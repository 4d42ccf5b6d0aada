// Builds the program once before the tests that run it, unless the build is up to date.
import { execFileSync } from "node:child_process";
import { rm } from "node:fs/promises";
import { endProcessesOf } from "./processes.ts";
import { sharedProfiles } from "./shared-profiles.ts";

export default function build(): () => Promise<void> {
  execFileSync(process.execPath, ["scripts/setup.mjs"], { stdio: "inherit" });
  return async () => {
    const profiles = sharedProfiles(process.pid);
    // End the browsers first, as they would go on writing there.
    await endProcessesOf(`TIDEWELL_TEST_PROFILES=${profiles}`);
    await rm(profiles, { recursive: true, force: true, maxRetries: 20 });
  };
}
