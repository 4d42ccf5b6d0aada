// Icon files, identities and names as Windows wants them.
import { createHash } from "node:crypto";
import { join } from "node:path";

export const WINDOWS_ICON_SIZES = [16, 24, 32, 48, 64, 128, 256];
const WINDOWS_APP_USER_MODEL_ID_MAX_LENGTH = 128;
const PNG_SIGNATURE = Buffer.from("89504e470d0a1a0a", "hex");
const MIN_PNG_LENGTH = 24;
const HEADER_LENGTH = 6;
const ENTRY_LENGTH = 16;

export interface IconEntry {
  /** Side of the square in pixels. */
  size: number;
  png: Uint8Array;
}

/** Writes an icon file: a directory, then the pictures as whole PNG files. */
export function encodeWindowsIcon(entries: readonly IconEntry[]): Buffer {
  if (!Array.isArray(entries) || entries.length === 0) {
    throw new Error("Windows brand icon needs at least one image.");
  }
  const directory = Buffer.alloc(HEADER_LENGTH + ENTRY_LENGTH * entries.length);
  directory.writeUInt16LE(1, 2);
  directory.writeUInt16LE(entries.length, 4);
  let offset = directory.length;
  for (const [index, { size, png }] of entries.entries()) {
    checkEntry(size, png);
    const at = HEADER_LENGTH + ENTRY_LENGTH * index;
    // One byte has no room for 256, so 0 stands for it.
    directory.writeUInt8(size % 256, at);
    directory.writeUInt8(size % 256, at + 1);
    directory.writeUInt16LE(1, at + 4);
    directory.writeUInt16LE(32, at + 6);
    directory.writeUInt32LE(png.length, at + 8);
    directory.writeUInt32LE(offset, at + 12);
    offset += png.length;
  }
  return Buffer.concat([directory, ...entries.map(({ png }) => png)]);
}

function checkEntry(size: number, png: Uint8Array): void {
  if (!Number.isInteger(size) || size < 1 || size > 256) {
    throw new Error(`Invalid Windows brand icon size: ${size}`);
  }
  const isPng =
    png instanceof Uint8Array && png.length >= MIN_PNG_LENGTH && PNG_SIGNATURE.equals(png.subarray(0, 8));
  if (!isPng) throw new Error(`Windows brand icon ${size}x${size} did not encode as PNG.`);
}

/**
 * Returns the identity that goes with an icon. Windows draws a group of windows by its identity, so each organisation's
 * icon needs one of its own.
 */
export function windowsBrandAppUserModelId(baseAppId: string, sourceUrl?: string | null): string {
  const base = baseAppId.trim();
  if (!base) throw new Error("Windows brand icon requires an App User Model ID.");
  const source = sourceUrl?.trim();
  if (!source) return base;
  const suffix = `.brand.${createHash("sha256").update(source).digest("hex").slice(0, 16)}`;
  return base.slice(0, WINDOWS_APP_USER_MODEL_ID_MAX_LENGTH - suffix.length) + suffix;
}

export function windowsBrandShortcutFileName(appName?: string): string {
  const name = (appName ?? "").replace(/[<>:"/\\|?*]/g, "-").trim();
  return `${name || "Velmora"}.lnk`;
}

/** Returns the user's own folder of the Start Menu. */
export function windowsProgramsPath(userData: string): string {
  return join(profileOf(userData), "AppData/Roaming/Microsoft/Windows/Start Menu/Programs");
}

/**
 * Returns the program in the install folder of the user who owns the Start Menu, even if another user's copy is
 * running.
 */
export function windowsInstalledExecutablePath(options: {
  packaged: boolean;
  execPath: string;
  resourcesPath: string;
  shortcutPath: string;
}): string {
  const { packaged, execPath, resourcesPath, shortcutPath } = options;
  if (!packaged) return execPath;
  const installFolder = lastSegment(resourcesPath.replace(/[\\/]resources[\\/]*$/i, ""));
  const programs = ["AppData", "Local", "Programs"];
  return [profileOf(shortcutPath), ...programs, installFolder, lastSegment(execPath)].join("\\");
}

/** Returns the part of a path before the first "AppData". */
function profileOf(path: string): string {
  return path.split(/[\\/]AppData(?=[\\/]|$)/i)[0] ?? path;
}

function lastSegment(path: string): string {
  return path.split(/[\\/]/).filter(Boolean).at(-1) ?? "";
}
