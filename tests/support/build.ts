// Builds the program once before the tests that run it, unless it is up to date.
import { execFileSync } from "node:child_process";

export default function build(): void {
  execFileSync(process.execPath, ["scripts/setup.mjs"], { stdio: "inherit" });
}
