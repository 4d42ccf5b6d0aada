// The engine's files of sign-ins. They belong to the person, whose terminal uses them as well.
import { rm, stat } from "node:fs/promises";
import { join } from "node:path";
import { errorCode } from "@tidewell/base/errors.ts";
import { makeRoom } from "@tidewell/base/files.ts";
import { readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import { ensurePlainObject, isRecord, type JsonRecord, parseJsonOrNothing } from "@tidewell/base/values.ts";
import { opencodeDataDirs } from "@tidewell/paths";

/** The first file is for model providers, the other for MCP servers. */
type SignInFile = "auth.json" | "mcp-auth.json";

const MAX_FILE_BYTES = 4 * 1024 * 1024;
/** No sign-in adds more than this to a file. */
const ADDITION_BYTES = 64 * 1024;

/** Returns the sign-ins, by the name of the provider or server. */
export async function readSignInFile(name: SignInFile): Promise<Map<string, JsonRecord>> {
  const options = { maxBytes: MAX_FILE_BYTES };
  const text = await readBoundedRegularTextFile(pathOf(name), options).catch(() => "");
  const stored = Object.entries(ensurePlainObject(parseJsonOrNothing(text)));
  return new Map(stored.flatMap(([id, signIn]) => (isRecord(signIn) ? [[id, signIn]] : [])));
}

/**
 * Throws if the disk is full. Call this before the engine changes a sign-in: it empties the whole file first, and all
 * sign-ins would be lost.
 */
export async function requireRoomForSignIns(name: SignInFile): Promise<void> {
  const path = pathOf(name);
  const size = await stat(path).then(
    (file) => file.size,
    () => 0,
  );
  try {
    await rm(await makeRoom(path, size + ADDITION_BYTES), { force: true });
  } catch (error) {
    if (isDiskFull(error)) throw error;
  }
}

export function isDiskFull(error: unknown): boolean {
  return /^(?:ENOSPC|EDQUOT)$/.test(errorCode(error) ?? "");
}

function pathOf(name: SignInFile): string {
  const [folder = ""] = opencodeDataDirs();
  return join(folder, name);
}
