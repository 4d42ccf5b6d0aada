// Makes the engine's address for a request that came below a mount.
import { withoutMount } from "./path.ts";

/** Nearly every request goes to the same engine as the one before. */
let last = { baseUrl: "", origin: "" };

/** Takes the mount's prefix off the path, and keeps the escapes. Of the base URL only the origin counts. */
export function buildOpencodeProxyUrl(baseUrl: string, path: string, search: string, mount = ""): string {
  if (baseUrl !== last.baseUrl) last = { baseUrl, origin: new URL(baseUrl).origin };
  return last.origin + mount + withoutMount(path) + search;
}
