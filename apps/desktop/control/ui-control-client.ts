// How programs of this computer find the app's listener, and start the client that drives the app's user interface.
import { join } from "node:path";
import { exists } from "@tidewell/base/own-files.ts";
import { readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import { isRecord, type JsonRecord, parseJsonOrNothing } from "@tidewell/base/values.ts";

const MAX_BYTES = 65_536;

export function uiControlDiscoveryPath(userData: string): string {
  return join(userData, "tidewell-ui-control.json");
}

/** Returns null while the app does not listen. */
export async function readUiControlBridgeInfo(userData: string): Promise<JsonRecord | null> {
  const path = uiControlDiscoveryPath(userData);
  const text = await readBoundedRegularTextFile(path, { maxBytes: MAX_BYTES }).catch(() => "");
  const info = parseJsonOrNothing(text);
  return isRecord(info) ? info : null;
}

/** Returns the command of the client that came with the app. Nothing is fetched to be run. */
export async function uiMcpCommand(appPath: string): Promise<string[]> {
  const client = join(appPath, "packages/tidewell-ui-mcp/index.js");
  if (await exists(client)) return [process.execPath, client];
  throw new Error("This installation has no UI control client.");
}
