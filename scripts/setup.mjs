// Brings a checkout to the point where everything runs: installed and built. Costs next to nothing when it is.
import { spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import {
  existsSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { build, root } from "./build.mjs";

const installStamp = join(root, "node_modules/.tidewell-installed");
const builtFiles = [
  "dist/tidewell-server.js",
  "apps/page/dist/index.html",
  "node_modules/.bin/tidewell-server",
];
const sourceFolders = ["apps", "packages", "scripts"];
const notSources = new Set(["dist", "node_modules"]);

export async function setUp() {
  checkNode();
  const wanted = hash(readFileSync(join(root, "package-lock.json")));
  if (!isInstalled(wanted)) installAlone(wanted);
  if (!isBuilt()) await build();
}

function checkNode() {
  const [major = 0, minor = 0] = process.versions.node.split(".").map(Number);
  if (major > 20 || (major === 20 && minor >= 19)) return;
  fail(`Node 20.19 or newer is needed; this is ${process.versions.node}.`);
}

function hash(content) {
  return createHash("sha256").update(content).digest("hex");
}

function isInstalled(wanted) {
  return existsSync(installStamp) && readFileSync(installStamp, "utf8") === wanted;
}

/** An installation begins by deleting the one before: two at once would take each other's files away. */
function installAlone(wanted) {
  const lock = join(tmpdir(), `tidewell-setup-${hash(root).slice(0, 12)}`);
  while (!takeLock(lock)) Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 200);
  try {
    if (!isInstalled(wanted)) install(wanted);
  } finally {
    rmSync(lock, { force: true });
  }
}

/** The file holds the id of the process that installs; one that was killed leaves it behind. */
function takeLock(path) {
  try {
    writeFileSync(path, String(process.pid), { flag: "wx" });
    return true;
  } catch (error) {
    if (error.code !== "EEXIST") throw error;
  }
  try {
    process.kill(Number(readFileSync(path, "utf8")) || process.pid, 0);
  } catch (error) {
    if (error.code === "ESRCH") rmSync(path, { force: true });
  }
  return false;
}

function install(wanted) {
  console.error("Installing dependencies…");
  const npm = process.platform === "win32" ? "npm.cmd" : "npm";
  const shell = process.platform === "win32";
  const env = { ...process.env, ...nodeHeaders() };
  const { status } = spawnSync(npm, ["ci"], { cwd: root, env, shell, stdio: ["ignore", 2, 2] });
  if (status !== 0) fail("Installing the dependencies failed. A C++ compiler, make and Python 3 are needed.");
  writeFileSync(installStamp, wanted);
}

/** What the one module that compiles needs. It would fetch them from the internet, but Node often brings them. */
function nodeHeaders() {
  const folder = join(realpathSync(process.execPath), "../..");
  const versionFile = join(folder, "include/node/node_version.h");
  if (process.env.npm_config_nodedir || !existsSync(versionFile)) return {};
  const [, major] = /NODE_MAJOR_VERSION (\d+)/.exec(readFileSync(versionFile, "utf8")) ?? [];
  return process.versions.node.startsWith(`${major}.`) ? { npm_config_nodedir: folder } : {};
}

function isBuilt() {
  if (!builtFiles.every((file) => existsSync(join(root, file)))) return false;
  const builtAt = statSync(join(root, "dist/tidewell-server.js")).mtimeMs;
  return sourceFolders.every((folder) => newestChange(join(root, folder)) <= builtAt);
}

function newestChange(folder) {
  let newest = statSync(folder).mtimeMs;
  for (const entry of readdirSync(folder, { withFileTypes: true })) {
    const path = join(folder, entry.name);
    if (entry.name.endsWith(".test.ts") || notSources.has(entry.name)) continue;
    newest = Math.max(newest, entry.isDirectory() ? newestChange(path) : statSync(path).mtimeMs);
  }
  return newest;
}

function fail(message) {
  console.error(message);
  process.exit(1);
}

if (process.argv[1] === fileURLToPath(import.meta.url)) await setUp();
