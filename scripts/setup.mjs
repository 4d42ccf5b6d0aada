// Brings a checkout to the point where everything runs: installed and built. Costs next to nothing when it is.
import { spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import {
  accessSync,
  constants,
  existsSync,
  lstatSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { build, root } from "./build.mjs";

const installStamp = join(root, "node_modules/.tidewell-installed");
const lock = join(root, ".setup-lock");
const builtFiles = [
  "dist/tidewell-server.js",
  "apps/page/dist/index.html",
  "tools/dev-engine/dist/mcp-client.mjs",
  "node_modules/.bin/tidewell-server",
];
const sourceFolders = ["apps", "docs", "packages", "scripts", "tools"];
const notSources = new Set(["dist", "node_modules"]);

export async function setUp() {
  checkNode();
  const wanted = hash(readFileSync(join(root, "package-lock.json")));
  if (isInstalled(wanted) && isBuilt()) return;
  // An installation that belongs to somebody else, such as one for all users, is used as it is.
  if (!isWritable() && isInstalled(wanted) && isComplete()) return;
  waitForLock();
  try {
    if (!isInstalled(wanted)) install(wanted);
    if (!isBuilt()) await build();
  } finally {
    rmSync(lock, { force: true });
  }
}

function checkNode() {
  const [major = 0, minor = 0] = process.versions.node.split(".").map(Number);
  if (major > 20 || (major === 20 && minor >= 19)) return;
  fail(`Node 20.19 or newer is needed; this is ${process.versions.node}.`);
}

function isWritable() {
  try {
    accessSync(root, constants.W_OK);
    return true;
  } catch {
    return false;
  }
}

function hash(content) {
  return createHash("sha256").update(content).digest("hex");
}

function isInstalled(wanted) {
  return existsSync(installStamp) && readFileSync(installStamp, "utf8") === wanted;
}

/** Two set-ups at once would take each other's files away. */
function waitForLock() {
  let isWaiting = false;
  while (!takeLock()) {
    if (!isWaiting) console.error(`Another set-up is at work in this folder. If none is, delete ${lock}`);
    isWaiting = true;
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 200);
  }
}

/** The file holds the id of the process that sets up; one that was killed leaves it behind. */
function takeLock() {
  try {
    writeFileSync(lock, String(process.pid), { flag: "wx" });
    return true;
  } catch (error) {
    if (error.code !== "EEXIST") throw error;
  }
  try {
    const owner = Number(readFileSync(lock, "utf8"));
    // Without an id it is just being written. With this one's it is older: in containers ids come again.
    if (owner !== process.pid) {
      process.kill(owner || process.pid, 0);
      return false;
    }
  } catch (error) {
    if (error.code !== "ESRCH") return false;
  }
  rmSync(lock, { force: true });
  return takeLock();
}

function install(wanted) {
  console.error("Installing dependencies…");
  // Whatever the person has told npm: the build needs the development dependencies.
  npm(["ci", "--include=dev", "--include=optional", "--no-audit", "--no-fund"]);
  writeFileSync(installStamp, wanted);
}

function npm(args) {
  const isWindows = process.platform === "win32";
  const { status } = spawnSync(isWindows ? "npm.cmd" : "npm", args, {
    cwd: root,
    shell: isWindows,
    stdio: ["ignore", 2, 2],
  });
  if (status !== 0) fail("Installing the dependencies failed.");
}

function isComplete() {
  return builtFiles.every((file) => existsSync(join(root, file)));
}

function isBuilt() {
  if (!isComplete()) return false;
  // The link is the last thing that a build makes.
  const builtAt = lstatSync(join(root, "node_modules/.bin/tidewell-server")).mtimeMs;
  return sourceFolders.every((folder) => newestChange(join(root, folder)) <= builtAt);
}

/** A file that was copied here may bear an older date; the time of its arrival tells. */
function newestChange(folder) {
  let newest = statSync(folder).ctimeMs;
  for (const entry of readdirSync(folder, { withFileTypes: true })) {
    const path = join(folder, entry.name);
    if (entry.name.endsWith(".test.ts") || notSources.has(entry.name)) continue;
    newest = Math.max(newest, entry.isDirectory() ? newestChange(path) : statSync(path).ctimeMs);
  }
  return newest;
}

function fail(message) {
  console.error(message);
  process.exit(1);
}

if (process.argv[1] === fileURLToPath(import.meta.url)) await setUp();
