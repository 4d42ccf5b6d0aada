// Reads the address of a plugin's repository, as people paste it.
import { ApiError } from "@tidewell/base/errors.ts";

export interface PluginSource {
  owner: string;
  repo: string;
  /** The first segment after "tree". The name of a branch may have further segments. */
  ref: string | null;
  dir: string | null;
  /** All segments after "tree". */
  treeSegments: string[] | null;
}

const WEB_HOST = "github.com";
const HOST = /^[a-z0-9.-]*\.[a-z]{2,}$/i;

/** Limit, longer than any address that a browser shows. */
const MAX_LENGTH = 2_000;

export function parseClaudePluginSource(given: string): PluginSource {
  if (given.length > MAX_LENGTH) throw invalidUrl("This address is too long");
  const text = (given.split(/[?#]/, 1)[0] ?? "").trim();
  if (!text) throw invalidUrl("GitHub URL is required");
  const [first = "", ...rest] = text.replace(/^https?:\/\//, "").split("/");
  const hasHost = HOST.test(first);
  if (hasHost && (first !== WEB_HOST || rest.length === 0)) {
    throw invalidUrl(`Only plugins on ${WEB_HOST} are supported`);
  }
  const path = (hasHost ? rest : [first, ...rest]).filter(Boolean);
  const [owner = "", name = "", kind, ...tree] = path.map(decoded);
  const repo = name.replace(/\.git$/, "");
  // "." and ".." would lead to another address of the code host.
  if (!/^[a-z0-9-]+$/i.test(owner) || !/^[\w.-]+$/.test(repo) || /^\.{1,2}$/.test(repo)) {
    throw invalidUrl(`Enter a GitHub repository URL such as https://${WEB_HOST}/owner/repo`);
  }
  const [ref] = tree;
  if (kind !== "tree" || ref === undefined) return { owner, repo, ref: null, dir: null, treeSegments: null };
  return { owner, repo, ref, dir: tree.slice(1).join("/") || null, treeSegments: tree };
}

/** Decodes a segment. The browser's address bar gives it with percent signs. */
function decoded(segment: string): string {
  try {
    return decodeURIComponent(segment);
  } catch {
    return segment;
  }
}

function invalidUrl(message: string): ApiError {
  return new ApiError(400, "invalid_plugin_url", message);
}
