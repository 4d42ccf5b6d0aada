// Chooses the headers that travel to an engine, and has a request name one workspace's folder.
import { HOP_BY_HOP_HEADERS } from "../../platform/http/http.ts";
import { asEngineReads, isMisreadByEngine } from "../../platform/model/engine-directory.ts";
import { buildEngineAuthProbeHeader } from "../process/registry.ts";

/** The names are in lower case. */
export type EngineHeaders = Map<string, string>;

const DIRECTORY_HEADER = "x-opencode-directory";
const WORKSPACE_HEADER = "x-opencode-workspace";

/** Headers that are meant for this server, or hold for the client's connection only. */
const DROPPED_HEADERS = new Set([
  ...HOP_BY_HOP_HEADERS,
  "accept-encoding",
  "authorization",
  "content-length",
  "cookie",
  "host",
  "origin",
  "x-tidewell-client-id",
  "x-tidewell-host-token",
]);

/**
 * Whether the client itself decides what is tried again, as for Automations. It hears of each failure at once, and
 * nothing is kept for it.
 */
export function doesOwnRecovery(headers: { get(name: string): string | null | undefined }): boolean {
  return headers.get("x-tidewell-task-recovery") === "off";
}

/** The client's headers for the engine, without its credentials. */
export function engineRequestHeaders(received: Headers): EngineHeaders {
  const headers: EngineHeaders = new Map();
  received.forEach((value, name) => {
    if (!DROPPED_HEADERS.has(name)) headers.set(name, value);
  });
  // A connection can name further headers that are its own.
  for (const name of received.get("connection")?.toLowerCase().split(",") ?? []) headers.delete(name.trim());
  return headers;
}

export function headersForEngineConnection(
  headers: EngineHeaders,
  connection: { username: string; password: string },
): EngineHeaders {
  const authorization = buildEngineAuthProbeHeader(connection.username, connection.password);
  return new Map(headers).set("authorization", authorization);
}

/** Names the given folder, if any, in header and query, in place of any that the caller named. Changes the headers. */
export function scopeWorkspaceOpencodeRequest(
  headers: EngineHeaders,
  search: string,
  directory: string | null,
): { headers: EngineHeaders; search: string } {
  headers.delete(DIRECTORY_HEADER);
  headers.delete(WORKSPACE_HEADER);
  const parameters = [...new URLSearchParams(search)].filter(([name]) => !namesFolder(name));
  const query = parameters.length > 0 ? [String(new URLSearchParams(parameters))] : [];
  if (directory !== null) {
    if (directory !== last.directory) last = namedFolder(directory);
    headers.set(DIRECTORY_HEADER, last.header);
    query.push(last.parameter);
  }
  return { headers, search: query.length > 0 ? `?${query.join("&")}` : "" };
}

/** Nearly every request is about the same folder as the one before. */
let last = namedFolder("");

function namedFolder(directory: string) {
  // Escape a name that the engine would misread, so that it at least leads to no other folder. Only the server's own
  // calls come here with such a name.
  const named = isMisreadByEngine(directory) ? encodeURIComponent(directory) : directory;
  const parameter = String(new URLSearchParams({ directory: named }));
  return { directory, header: buildOpencodeDirectoryHeader(named), parameter };
}

/** Below "/api", `location[directory]` wins over `directory` and the header; `workspace` is a place of the engine. */
export function namesFolder(parameter: string): boolean {
  return /^(?:directory|location|workspace)(?:$|\[)/.test(parameter);
}

/** Headers carry ASCII only. */
export function buildOpencodeDirectoryHeader(directory: string): string {
  return /^[\x00-\x7f]*$/.test(directory) ? directory : encodeURIComponent(directory);
}

/** Returns the folder that a request to an engine names, if any. */
export function folderIn(headers: EngineHeaders, url: string): string | undefined {
  const named = headers.get(DIRECTORY_HEADER);
  if (named !== undefined) return asEngineReads(named);
  const { searchParams } = new URL(url);
  return searchParams.get("location[directory]") ?? searchParams.get("directory") ?? undefined;
}
