// The whole check: set-up, lint, types, tests. Closes with "N passed, N failed".
import { spawnSync } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { root } from "./build.mjs";
import { ensureChromium } from "./chromium.mjs";
import { setUp } from "./setup.mjs";

await setUp();
ensureChromium();

const filters = process.argv.slice(2);
const scratch = mkdtempSync(join(tmpdir(), "tidewell-test-"));
const report = join(scratch, "report.json");
const checks = [
  ["Lint", "biome", ["check"]],
  ["Types", "tsc", ["--noEmit", "-p", "."]],
  ["Types of the page", "tsc", ["--noEmit", "-p", "apps/page"]],
  ["Types of the scripts", "tsc", ["--noEmit", "-p", "tsconfig.scripts.json"]],
  [
    "Tests",
    "vitest",
    ["run", "--reporter=default", "--reporter=json", `--outputFile.json=${report}`, ...filters],
  ],
];

let failures = 0;
for (const [name, tool, args] of checks) {
  console.log(`\n${name}`);
  if (run(tool, args) !== 0) failures++;
}
const { passed, failed } = readCounts();
// A failed check that is no test still counts as a failure.
const total = Math.max(failed, failures);
console.log(`\n${passed} passed, ${total} failed`);
process.exitCode = total === 0 && passed > 0 ? 0 : 1;

function run(tool, args) {
  const program = join(root, "node_modules/.bin", tool);
  const shell = process.platform === "win32";
  return spawnSync(program, args, { cwd: root, shell, stdio: ["ignore", "inherit", "inherit"] }).status;
}

function readCounts() {
  try {
    const { numPassedTests, numFailedTests } = JSON.parse(readFileSync(report, "utf8"));
    return { passed: numPassedTests, failed: numFailedTests };
  } catch {
    return { passed: 0, failed: 1 };
  } finally {
    rmSync(scratch, { recursive: true, force: true });
  }
}
