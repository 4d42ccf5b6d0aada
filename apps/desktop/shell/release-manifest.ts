// Reads the newest version from the manifest of a release folder.

import { ensurePlainObject, isText } from "@tidewell/base/values.ts";
import { parse } from "yaml";
import type { UpdateFile, UpdateInfo } from "./update-client.ts";
import { MAX_INSTALLER_BYTES } from "./verified-download.ts";

export interface Release extends UpdateInfo {
  files: readonly UpdateFile[];
  file: { url: string; sha512: string; size: number | undefined };
}

const EXTENSION = ".AppImage";
/** Words in the names of files that are meant for other processors. */
const OTHER_PROCESSORS: Record<string, RegExp> = { x64: /arm64|aarch64/, arm64: /x86_64|x64|amd64/ };

/** Reads and checks the manifest, before anything is done with what the release host says. */
export function readReleaseManifest(text: string, feedUrl: string, arch: string): Release {
  const manifest = ensurePlainObject(parse(text, { maxAliasCount: 0 }));
  const { version, releaseDate, releaseNotes, files } = manifest;
  if (!isText(version)) throw new Error("The release manifest names no version.");
  const listed = (Array.isArray(files) ? files : [])
    .map(ensurePlainObject)
    .flatMap(({ url, ...file }) => (isText(url) ? [{ ...file, url }] : []));
  const own = listed.find(({ url }) => url.endsWith(EXTENSION) && !OTHER_PROCESSORS[arch]?.test(url));
  const { url = "", sha512, size }: Record<string, unknown> & { url?: string } = own ?? {};
  if (!isText(sha512) || !/^[\w.-]+$/.test(url)) {
    throw new Error("The release manifest has no usable file for this system.");
  }
  if (
    size !== undefined &&
    !(Number.isInteger(size) && Number(size) > 0 && Number(size) <= MAX_INSTALLER_BYTES)
  ) {
    throw new Error("The release manifest announces a file of an impossible size.");
  }
  return {
    version,
    releaseDate: isText(releaseDate) ? releaseDate : undefined,
    releaseNotes: isText(releaseNotes) ? releaseNotes : undefined,
    files: listed,
    file: { url: `${feedUrl}/${url}`, sha512, size: size === undefined ? undefined : Number(size) },
  };
}
