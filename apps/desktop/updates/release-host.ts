// Asks a release host for its texts. It has a manifest for each system, which lists the installers of a version.
import { readBoundedBody } from "@tidewell/base/bounded-body.ts";
import { deadlineSignal } from "@tidewell/base/deadline.ts";
import type { Transport } from "@tidewell/base/transports.ts";
import { manifestChannelOf, type UpdatedApp } from "./channels.ts";

/** Limit for a request, as a host that hangs would hold up everything behind it. */
const LIMIT_MS = 10_000;
const MAX_BYTES = 4 * 1024 * 1024;

/** An installer in a manifest: its address, and the lines below that as texts. */
export interface ManifestFile {
  url: string;
  [property: string]: string;
}

export async function fetchText(fetchImpl: Transport, url: string, accept: string): Promise<string> {
  const response = await fetchImpl(url, { headers: { Accept: accept }, signal: deadlineSignal(LIMIT_MS) });
  if (!response.ok) throw new Error(`${url} answered ${response.status}`);
  const bytes = await readBoundedBody(response.body, MAX_BYTES);
  if (!bytes) throw new Error(`${url} is too long`);
  return bytes.toString();
}

export async function fetchManifest(fetchImpl: Transport, url: string): Promise<ManifestFile[]> {
  return parseRecoveryManifest(await fetchText(fetchImpl, url, "text/yaml, text/plain, */*"));
}

export function recoveryManifestName({
  platform,
  arch,
  distribution,
}: Pick<UpdatedApp, "platform" | "arch" | "distribution">): string {
  const channel = manifestChannelOf(distribution);
  if (platform === "darwin") return `${channel}-mac.yml`;
  if (platform === "win32") return `${channel}.yml`;
  return `${channel}-linux${arch === "arm64" ? "-arm64" : ""}.yml`;
}

/** Returns the word for a processor in the names of installers. */
export function architectureName(platform: string, arch: string): string {
  return platform === "linux" && arch === "x64" ? "x86_64" : arch;
}

/**
 * Reads the list of files. Nothing else of the YAML matters, and the list has only one form. The indentation tells what
 * belongs to a file: a value at the top of the manifest doesn't.
 */
export function parseRecoveryManifest(text: string): ManifestFile[] {
  const files: ManifestFile[] = [];
  for (const line of text.split(/\r?\n/)) {
    const [, url] = /^\s*-\s+url:(.*)$/.exec(line) ?? [];
    if (url !== undefined) files.push({ url: unquoted(url) });
    const [, name = "", value = ""] = /^\s{4}([a-z][\w-]*):(.*)$/i.exec(line) ?? [];
    const file = files.at(-1);
    if (file && unquoted(value)) file[name] = unquoted(value);
  }
  return files.filter(({ url }) => url);
}

function unquoted(value: string): string {
  return value.trim().replace(/^["']/, "").replace(/["']$/, "");
}
