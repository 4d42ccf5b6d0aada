// Installs a verified executable of the second-generation engine. Only this file of the package is unpacked, and none
// of the package's scripts ever runs.
import { execFile } from "node:child_process";
import { createHash } from "node:crypto";
import { chmod, lstat, mkdir, mkdtemp, rename, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { promisify } from "node:util";
import { readBoundedBody } from "@tidewell/base/bounded-body.ts";
import { deadlineSignal } from "@tidewell/base/deadline.ts";
import { exists } from "@tidewell/base/own-files.ts";
import { externalFetch, type Transport } from "@tidewell/base/transports.ts";
import { isRecord } from "@tidewell/base/values.ts";
import { ENGINE_V2_ARTIFACTS, type EngineV2Artifact, type EngineV2Artifacts } from "./artifacts.ts";

const DOWNLOAD_TIMEOUT_MS = 180_000;
const UNPACK_TIMEOUT_MS = 60_000;
const MAX_ARCHIVE_BYTES = 512 * 1024 * 1024;

const run = promisify(execFile);

/**
 * What is left out falls back to the built-in table, the external transport and the limit of 512
 * MiB.
 */
export interface InstallOptions {
  artifacts?: EngineV2Artifacts;
  download?: Transport;
  maxArchiveBytes?: number;
  /** Ends the installation, and removes its files. */
  signal?: AbortSignal;
}

/** Returns the path of the executable. It is downloaded only if the cache has none. */
export async function installOpencodeV2Binary(
  cacheRoot: string,
  version: string,
  options: InstallOptions = {},
): Promise<string> {
  const { artifacts = ENGINE_V2_ARTIFACTS } = options;
  // The digests belong to one version only, so any other is refused before disk or network is
  // touched.
  if (version !== artifacts.version) throw new Error(`No verified OpenCode v2 artifacts for ${version}`);
  const key = platformKey();
  // Looks at the table's own entries only, so that a key can't hit something inherited from the
  // object prototype.
  const artifact = Object.hasOwn(artifacts.platforms, key) ? artifacts.platforms[key] : undefined;
  if (!artifact) throw new Error(`OpenCode v2 does not support ${key}`);

  const name = process.platform === "win32" ? "opencode2.exe" : "opencode2";
  const folder = join(cacheRoot, version, key);
  const target = join(folder, name);
  // A file at this path is returned without being hashed again. This function puts one there only
  // by the final rename, after the digest was checked. The digest is thus needed only for a new
  // download.
  if (await exists(target)) return target;
  const { integrity } = artifact;
  if (!integrity) {
    throw new Error(`The digest of OpenCode v2 ${version} for ${key} is not known, so it cannot be verified`);
  }

  for (const path of [cacheRoot, folder]) await makePrivateDirectory(path);
  // Staging lies inside the target's folder, so the rename below stays on one file system and
  // needs no copying.
  const staging = await mkdtemp(join(folder, ".install-"));
  try {
    const archive = await downloadVerified({ ...artifact, integrity }, options);
    // The program appears under its final name only when it is verified, unpacked and executable.
    // A broken installation therefore never leaves a partial file that the next call would take
    // for a cached one.
    await rename(await unpack(archive, staging, name, options.signal), target);
  } finally {
    // Runs after success, too, as the packed archive still lies there.
    await rm(staging, { recursive: true, force: true });
  }
  return target;
}

export interface Machine {
  platform: string;
  arch: string;
  /** Whether the process runs on the GNU C library. */
  glibc: boolean;
}

/**
 * Builds the key used in the artifact table: Windows on x64 gives "windows-x64-baseline", and
 * Linux on arm64 without glibc gives "linux-arm64-musl".
 */
export function platformKey(machine: Machine = thisMachine()): string {
  const system = machine.platform === "win32" ? "windows" : machine.platform;
  const baseline = machine.arch === "x64" ? "-baseline" : "";
  const musl = machine.platform === "linux" && !machine.glibc ? "-musl" : "";
  return `${system}-${machine.arch}${baseline}${musl}`;
}

/** Makes a private folder. An existing folder becomes private, too. */
export async function makePrivateDirectory(path: string): Promise<void> {
  await mkdir(path, { recursive: true, mode: 0o700 });
  // `mkdir` leaves the mode of an existing folder alone, so the mode is set separately.
  await chmod(path, 0o700);
}

function thisMachine(): Machine {
  const { platform, arch } = process;
  // The costly report is made on Linux only, the one system where the answer changes the key.
  return { platform, arch, glibc: platform === "linux" && runsOnGlibc() };
}

function runsOnGlibc(): boolean {
  // Leave out the network: the report would look up the names of connected peers, which can take seconds.
  Reflect.set(process.report, "excludeNetwork", true);
  const report: unknown = process.report.getReport();
  // Node.js names a glibc version in the report's header only when it runs on glibc, so a missing
  // one is read as musl.
  return isRecord(report) && isRecord(report.header) && Boolean(report.header.glibcVersionRuntime);
}

async function downloadVerified(
  { url, integrity }: Required<EngineV2Artifact>,
  { download = externalFetch, maxArchiveBytes = MAX_ARCHIVE_BYTES, signal }: InstallOptions,
): Promise<Uint8Array> {
  // One deadline spans the request and the reading of the body, and the caller's signal ends both
  // as well.
  const limit = deadlineSignal(DOWNLOAD_TIMEOUT_MS, signal);
  const response = await download(url, { redirect: "error", signal: limit });
  if (!response.ok) {
    // The body of a refusal is not read, so it is cancelled to release the connection. A failure
    // of that must not hide the HTTP error.
    response.body?.cancel().catch(() => {});
    throw new Error(`OpenCode v2 download returned HTTP ${response.status}`);
  }
  const archive = await readBoundedBody(response.body, maxArchiveBytes);
  if (!archive) throw new Error(`OpenCode v2 archive is longer than ${maxArchiveBytes} bytes`);
  // Hashed in memory before anything is written, so `tar` only ever sees bytes that match the
  // digest.
  const digest = createHash("sha512").update(archive).digest("base64");
  if (`sha512-${digest}` !== integrity) throw new Error("OpenCode v2 archive integrity mismatch");
  return archive;
}

async function unpack(
  archive: Uint8Array,
  staging: string,
  name: string,
  signal: AbortSignal | undefined,
): Promise<string> {
  const packed = join(staging, "binary.tgz");
  await writeFile(packed, archive, { mode: 0o600 });
  const member = `package/bin/${name}`;
  // Naming the member makes `tar` extract this one file and leave the rest of the package packed.
  await run("tar", ["-xzf", packed, "-C", staging, member], { timeout: UNPACK_TIMEOUT_MS, signal });
  const executable = join(staging, member);
  // Refuse links, which could lead to any program of this computer.
  if (!(await lstat(executable)).isFile()) throw new Error(`OpenCode v2 archive holds no file ${member}`);
  await chmod(executable, 0o755);
  return executable;
}
