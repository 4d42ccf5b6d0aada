// Runs all checks: set-up, lint, types and tests. The last line is "N passed, N failed".
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { text } from "node:stream/consumers";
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
  ["Types of what runs in pages", "tsc", ["--noEmit", "-p", "tsconfig.page-scripts.json"]],
];
const reporters = ["--reporter=default", "--reporter=json", `--outputFile.json=${report}`];

// Run beside the tests, which leave the processor idle now and then.
const checking = checks.map(async ([name, tool, args]) => {
  const { status, output } = await run(tool, args, "pipe");
  const outcome = `\n${name}: ${status === 0 ? "in order" : "failed"}`;
  console.log(`${outcome}\n${output}`);
  return { status, outcome };
});
const { status } = await run("vitest", ["run", ...reporters, ...filters], "inherit");
const failedChecks = (await Promise.all(checking)).filter((check) => check.status !== 0);
// Repeat the outcomes, as their first lines are far above by now.
for (const { outcome } of failedChecks) console.log(outcome);
const failures = failedChecks.length + (status === 0 ? 0 : 1);
const { passed, failed } = readCounts();
// A failed check that isn't a test counts as a failure, too.
const total = Math.max(failed, failures);
console.log(`\n${passed} passed, ${total} failed`);
process.exitCode = total === 0 && passed > 0 ? 0 : 1;

async function run(tool, args, output) {
  const program = join(root, "node_modules/.bin", tool);
  const shell = process.platform === "win32";
  const child = spawn(program, args, { cwd: root, shell, stdio: ["ignore", output, output] });
  const ended = once(child, "close");
  const texts = [child.stdout, child.stderr].map((stream) => (stream ? text(stream) : ""));
  const [status] = await ended;
  return { status, output: (await Promise.all(texts)).join("") };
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
