// Whether the app was built for the processor that it runs on, and where the right build can be had.
import { execFileSync } from "node:child_process";
import { machine } from "node:os";
import { externalFetch, type Transport } from "@tidewell/base/transports.ts";
import { type ArchitectureInfo, buildSettings } from "@tidewell/types";
import { SYSTEMS } from "./artifacts.ts";
import { updaterFeedUrl } from "./channels.ts";
import { architectureName, fetchManifest, type ManifestFile, recoveryManifestName } from "./release-host.ts";

/**
 * Keys are lower case, as normalizeRuntimeArch lowers a name before it looks here: "AMD64" becomes
 * "amd64" and then "x64". A name without an entry stays as it is.
 */
const NAMES: Record<string, string> = {
  aarch64: "arm64",
  arm64e: "arm64",
  x86_64: "x64",
  amd64: "x64",
};
const LABELS: Record<string, string> = { arm64: "ARM", x64: "Intel" };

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
  // With "-i" an unknown key is no error, so a Mac without this one gives empty text, which counts
  // as not translated.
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
  // A processor without a label, such as "riscv64", makes the lookup ask for the app's own
  // architecture instead.
  const wanted = systemArch in LABELS ? systemArch : appArch;
  // Equal names need no request. Otherwise the mismatch is reported only if a build was found, so
  // a host that fails gives the same answer as a fitting app.
  const found = appArch === systemArch ? null : await resolveCorrectArchitectureDownloadUrl(wanted, computer);
  return {
    appArch,
    appArchLabel: archLabel(appArch),
    systemArch,
    systemArchLabel: archLabel(systemArch),
    mismatch: found !== null,
    platform: computer.platform === "win32" ? "windows" : computer.platform,
    version,
    downloadUrl: found ?? `${updaterFeedUrl("stable")}/Velmora-Setup-${version}.exe`,
    releaseUrl: buildSettings().releasePageUrl,
  };
}

function resolveSystemArch(computer: Computer): string {
  const { platform, env, arch } = computer;
  // This has to come first. Under Rosetta the system names an x86_64 machine, which would equal
  // the app's own "x64" and hide the mismatch.
  if (isMacRunningUnderRosetta(computer)) return "arm64";
  // Windows tells a 32-bit program of a 32-bit processor, and names the real one in the other variable.
  const told =
    platform === "win32" ? env.PROCESSOR_ARCHITEW6432 || env.PROCESSOR_ARCHITECTURE : computer.machine;
  // If the system tells nothing, the app's own architecture stands in, and the two names then
  // agree.
  return normalizeRuntimeArch(told || arch);
}

function isMacRunningUnderRosetta({ platform, arch, readTranslated }: Computer): boolean {
  // Only an x64 process on macOS can be translated, so no other one starts the sysctl program.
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
  const base = updaterFeedUrl("stable");
  try {
    const manifest = recoveryManifestName({ platform, arch, distribution: "public" });
    const files = await fetchManifest(fetcher, `${base}/${manifest}`);
    const file = selectDownloadFile(files, arch, platform);
    if (!file || /^https?:\/\//i.test(file.url)) return file?.url ?? null;
    // The slash after the base keeps its last folder: "a.zip" resolves to "/win/stable/a.zip", but
    // without the slash it would be "/win/a.zip".
    return new URL(file.url, `${base}/`).href;
  } catch (error) {
    console.warn("[architecture] failed to resolve latest download URL", error);
    return null;
  }
}

function selectDownloadFile(files: ManifestFile[], arch: string, platform: string): ManifestFile | undefined {
  // The hyphens on both sides make the architecture match as a whole part of the file name, not as
  // a piece of a longer word.
  const fitting = files.filter(({ url }) => url.includes(`-${architectureName(platform, arch)}-`));
  const endingIn = (ending: string) => fitting.find(({ url }) => url.endsWith(ending));
  // The system's own kind of installer wins wherever it stands in the manifest, then a zip, then
  // whatever fits first. On macOS a ".dmg" is thus taken even if a ".zip" is listed before it.
  return endingIn(SYSTEMS[platform]?.extension ?? "") ?? endingIn(".zip") ?? fitting[0];
}

function normalizeRuntimeArch(name: string): string {
  const plain = name.trim().toLowerCase();
  return NAMES[plain] ?? (plain || "unknown");
}

function archLabel(arch: string): string {
  return LABELS[arch] ?? arch;
}
