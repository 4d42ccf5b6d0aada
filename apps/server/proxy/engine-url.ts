import { enginePath } from "./proxy-path.ts";

/**
 * The engine's address for a path below a mount, whose own prefix goes. The path keeps its escapes; a path that
 * the base URL may have does not count, but one can be put in front by `mount`.
 */
export function buildOpencodeProxyUrl(baseUrl: string, path: string, search: string, mount = ""): string {
  return new URL(baseUrl).origin + mount + enginePath(path) + search;
}
