// Prepares a checkout, so that everything in it can run: installs and builds. If nothing is to be done, this takes next
// to no time.
import { spawn, spawnSync } from "node:child_process";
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
  leaveToOwner();
  const wanted = hash(readFileSync(join(root, "package-lock.json")));
  if (isInstalled(wanted) && isBuilt()) return;
  // Use another user's installation, such as one for everybody, as it is.
  if (!isWritable()) {
    if (isInstalled(wanted) && isComplete()) return;
    fail(
      `${root} has to be set up, but you may not write there. Let its owner do it, or use a copy of your own.`,
    );
  }
  waitForLock();
  try {
    if (!isInstalled(wanted)) install(wanted);
    if (!isBuilt()) await build();
  } finally {
    rmSync(lock, { force: true });
  }
}

/**
 * Gives what is made here with `sudo` to the folder's owner, who could otherwise neither build again nor work in the
 * agent's folder. Where root works by itself, as in a container, the files stay root's: Git refuses it repositories of
 * others.
 */
export function leaveToOwner(folder = root) {
  const { uid, gid } = statSync(folder);
  if (process.getuid?.() !== 0 || uid === 0 || Number(process.env.SUDO_UID) !== uid) return;
  // Run `find` twice: now, for what an earlier start may have left, and again when this process has ended. The shell
  // knows that by the end of its input, even if the process was killed. With `-h`, a link itself changes its owner, not
  // the file to which it leads. With `-xdev`, other drives that are mounted here stay as they are.
  const line = 'set -- find "$2" -xdev -user 0 -exec chown -h "$1" {} +; "$@"; read -r _; "$@"';
  spawn("sh", ["-c", line, "sh", `${uid}:${gid}`, folder], {
    detached: true,
    stdio: ["pipe", "ignore", "ignore"],
  }).unref();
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

/** Waits for another set-up. Two at once would remove each other's files. */
function waitForLock() {
  let isWaiting = false;
  while (!takeLock()) {
    if (!isWaiting) console.error(`Another set-up is at work in this folder. If none is, delete ${lock}`);
    isWaiting = true;
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 200);
  }
}

/** Takes the lock: a file with the id of the process that sets up. A killed process leaves the file behind. */
function takeLock() {
  try {
    writeFileSync(lock, String(process.pid), { flag: "wx" });
    return true;
  } catch (error) {
    if (error.code !== "EEXIST") throw error;
  }
  try {
    const owner = Number(readFileSync(lock, "utf8"));
    // An empty file is just being written. One with this process's own id is old, as ids repeat in containers.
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
  // The build needs the development dependencies, even if npm is configured to omit them.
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
  if (status !== 0)
    fail("Installing the dependencies failed; npm says why. It needs the internet and 1 GB of disk.");
}

function isComplete() {
  return builtFiles.every((file) => existsSync(join(root, file)));
}

function isBuilt() {
  if (!isComplete()) return false;
  // A build makes this link last, so its time is that of the build.
  const builtAt = lstatSync(join(root, "node_modules/.bin/tidewell-server")).mtimeMs;
  return sourceFolders.every((folder) => newestChange(join(root, folder)) <= builtAt);
}

/**
 * Returns the time of the newest change. Uses the time of the entry's change, as a copied file may have an older date.
 */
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
