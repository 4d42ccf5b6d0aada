// Whether the app was built for the processor that it runs on, and where the right build can be had.
import { execFileSync } from "node:child_process";
import { machine } from "node:os";
import { readBoundedBody } from "@tidewell/base/bounded-body.ts";
import { withDeadline } from "@tidewell/base/deadline.ts";
import { externalFetch, type Transport } from "@tidewell/base/transports.ts";
import { type ArchitectureInfo, buildSettings } from "@tidewell/types";

const LOOKUP_MS = 10_000;
const MAX_MANIFEST_BYTES = 1024 * 1024;

const NAMES: Record<string, string> = {
  aarch64: "arm64",
  arm64e: "arm64",
  x86_64: "x64",
  amd64: "x64",
};
const LABELS: Record<string, string> = { arm64: "ARM", x64: "Intel" };

interface Release {
  manifest: string;
  /** Name of the manifest for arm64, where releases have a separate one. */
  armManifest?: string;
  installer: string;
  /** The word for x64 in the names of installers, if that is another one. */
  x64?: string;
}

const RELEASES: Partial<Record<NodeJS.Platform, Release>> = {
  darwin: { manifest: "latest-mac.yml", installer: ".dmg" },
  win32: { manifest: "latest.yml", installer: ".exe" },
};
const LINUX_RELEASE: Release = {
  manifest: "latest-linux.yml",
  armManifest: "latest-linux-arm64.yml",
  installer: ".AppImage",
  x64: "x86_64",
};

/** What the check reads of this computer, for tests to replace. */
export interface Computer {
  platform: NodeJS.Platform;
  arch: string;
  machine: string;
  env: NodeJS.ProcessEnv;
  readTranslated(): string;
  fetcher: Transport;
}

const thisComputer = (): Computer => ({
  platform: process.platform,
  arch: process.arch,
  machine: machine(),
  env: process.env,
  readTranslated: () =>
    execFileSync("/usr/sbin/sysctl", ["-in", "sysctl.proc_translated"], {
      encoding: "utf8",
      stdio: ["ignore", "pipe", "ignore"],
    }),
  fetcher: externalFetch,
});

export async function resolveArchitectureInfo(
  version: string,
  computer: Computer = thisComputer(),
): Promise<ArchitectureInfo> {
  const appArch = normalizeRuntimeArch(computer.arch);
  const systemArch = resolveSystemArch(computer);
  const wanted = systemArch in LABELS ? systemArch : appArch;
  const found = appArch === systemArch ? null : await resolveCorrectArchitectureDownloadUrl(wanted, computer);
  return {
    appArch,
    appArchLabel: archLabel(appArch),
    systemArch,
    systemArchLabel: archLabel(systemArch),
    mismatch: found !== null,
    platform: computer.platform === "win32" ? "windows" : computer.platform,
    version,
    downloadUrl: found ?? `${releaseBase()}/Velmora-Setup-${version}.exe`,
    releaseUrl: buildSettings().releasePageUrl,
  };
}

function resolveSystemArch(computer: Computer): string {
  const { platform, env, arch } = computer;
  if (isMacRunningUnderRosetta(computer)) return "arm64";
  // Windows tells a 32-bit program of a 32-bit processor, and names the real one in the other variable.
  const told =
    platform === "win32" ? env.PROCESSOR_ARCHITEW6432 || env.PROCESSOR_ARCHITECTURE : computer.machine;
  return normalizeRuntimeArch(told || arch);
}

function isMacRunningUnderRosetta({ platform, arch, readTranslated }: Computer): boolean {
  if (platform !== "darwin" || arch !== "x64") return false;
  try {
    return readTranslated().trim() === "1";
  } catch {
    return false;
  }
}

/** Returns the address of the right build, or null if none is published or the host doesn't answer. */
async function resolveCorrectArchitectureDownloadUrl(
  arch: string,
  { platform, fetcher }: Computer,
): Promise<string | null> {
  const release = RELEASES[platform] ?? LINUX_RELEASE;
  const manifest = (arch === "arm64" && release.armManifest) || release.manifest;
  try {
    const text = await withDeadline(LOOKUP_MS, async (signal) => {
      const headers = { Accept: "text/yaml, text/plain, */*" };
      const response = await fetcher(`${releaseBase()}/${manifest}`, { headers, signal });
      if (!response.ok) throw new Error(`The manifest was answered with status ${response.status}`);
      const bytes = await readBoundedBody(response.body, MAX_MANIFEST_BYTES);
      if (!bytes) throw new Error("The manifest is too long");
      return bytes.toString();
    });
    const file = selectDownloadFile(parseUpdaterManifestFiles(text), arch, release);
    if (!file || /^https?:\/\//i.test(file.url)) return file?.url ?? null;
    return new URL(file.url, `${releaseBase()}/`).href;
  } catch (error) {
    console.warn("[architecture] failed to resolve latest download URL", error);
    return null;
  }
}

export interface ManifestFile {
  url: string;
  [property: string]: string;
}

/** Reads the list of files from a manifest. Nothing else of the YAML matters, and the list has only one form. */
export function parseUpdaterManifestFiles(text: string): ManifestFile[] {
  const files: ManifestFile[] = [];
  for (const line of text.split(/\r?\n/)) {
    const [, url] = /^\s*-\s+url:(.*)$/.exec(line) ?? [];
    if (url !== undefined) files.push({ url: unquoted(url) });
    const [, name = "", value] = /^\s{4}([a-z][\w-]*):(.*)$/i.exec(line) ?? [];
    const current = files.at(-1);
    if (current && unquoted(value)) current[name] = unquoted(value);
  }
  return files.filter(({ url }) => url);
}

function unquoted(value = ""): string {
  return value.trim().replace(/^["']/, "").replace(/["']$/, "");
}

function selectDownloadFile(files: ManifestFile[], arch: string, release: Release): ManifestFile | null {
  const word = arch === "x64" ? (release.x64 ?? arch) : arch;
  const fitting = files.filter(({ url }) => url.includes(`-${word}-`));
  const endingIn = (ending: string) => fitting.find(({ url }) => url.endsWith(ending));
  return endingIn(release.installer) ?? endingIn(".zip") ?? fitting[0] ?? null;
}

function releaseBase(): string {
  return `${buildSettings().releaseOrigin}/win/stable`;
}

function normalizeRuntimeArch(name: string): string {
  const plain = name.trim().toLowerCase();
  return NAMES[plain] ?? (plain || "unknown");
}

function archLabel(arch: string): string {
  return LABELS[arch] ?? arch;
}
