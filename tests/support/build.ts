// Builds the program once before the tests that run it, unless it is up to date.
import { execFileSync } from "node:child_process";
import { rmSync } from "node:fs";
import { sharedProfiles } from "./shared-profiles.ts";

export default function build(): () => void {
  execFileSync(process.execPath, ["scripts/setup.mjs"], { stdio: "inherit" });
  return () => rmSync(sharedProfiles(process.pid), { recursive: true, force: true, maxRetries: 5 });
}
