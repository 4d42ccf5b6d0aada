// Reads the sign-ins to MCP servers that the engine itself keeps. There is one for each name, shared by all folders.
import { join } from "node:path";
import { readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import { ensurePlainObject, isRecord, parseJsonOrNothing } from "@tidewell/base/values.ts";
import { opencodeDataDirs } from "@tidewell/paths";
import type { ServerConfig } from "../../platform/model/types.ts";
import { listMcp } from "./listing.ts";

const MAX_FILE_BYTES = 4 * 1024 * 1024;

/** Returns a function that tells whether there is a sign-in for this name at the entry's address. */
export async function readEngineSignIns(): Promise<(name: string, entry: unknown) => boolean> {
  const stored = await readStored();
  return (name, entry) => isFor(stored.get(name), entry);
}

/** Whether there is a sign-in under this name that no folder's server uses any more. */
export async function isSignInLeft(config: ServerConfig, name: string): Promise<boolean> {
  const signIn = (await readStored()).get(name);
  if (signIn === undefined) return false;
  for (const { id, path, workspaceType } of [...config.workspaces]) {
    if (workspaceType === "remote") continue;
    const items = await listMcp(config, id, path).catch(() => []);
    if (items.some((item) => item.name === name && isFor(signIn, item.config))) return false;
  }
  return true;
}

async function readStored(): Promise<Map<string, unknown>> {
  const [folder = ""] = opencodeDataDirs();
  const options = { maxBytes: MAX_FILE_BYTES };
  const text = await readBoundedRegularTextFile(join(folder, "mcp-auth.json"), options).catch(() => "");
  return new Map(Object.entries(ensurePlainObject(parseJsonOrNothing(text))));
}

function isFor(signIn: unknown, entry: unknown): boolean {
  const { tokens, serverUrl } = ensurePlainObject(signIn);
  return isRecord(tokens) && isRecord(entry) && serverUrl === entry.url;
}
