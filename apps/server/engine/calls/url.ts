// Where a request below a mount goes on the engine.
import { engineOwnPath } from "./path.ts";

/** Nearly every request goes to the same engine as the one before. */
let last = { baseUrl: "", origin: "" };

/**
 * The engine's address for a path below a mount, whose own prefix goes. The path keeps its escapes; a path that
 * the base URL may have does not count, but one can be put in front by `mount`.
 */
export function buildOpencodeProxyUrl(baseUrl: string, path: string, search: string, mount = ""): string {
  if (baseUrl !== last.baseUrl) last = { baseUrl, origin: new URL(baseUrl).origin };
  return last.origin + mount + engineOwnPath(path) + search;
}
