// What a path below an engine mount names. Everybody who tells requests apart asks here: access depends on it.

import { posix } from "node:path";
import { withoutTrailingSlashes } from "@tidewell/base/values.ts";

export interface EnginePath {
  /** The engine's own path without closing slashes, with its escapes as received. */
  text: string;
  /** The same as the most lenient engine could read it: no escape and no repeated slash hides a name. */
  plain: string;
  /** Below "/api". */
  isScoped: boolean;
  /** Below "/api/experimental", whose calls reach the same things under the same names. */
  isExperimental: boolean;
  sessionId: string | undefined;
  /** What follows the session's id; without a session, all that follows "/" or "/api". */
  rest: readonly string[];
  /** The path names one session or another, depending on who reads it. */
  isAmbiguous: boolean;
}

const MOUNT = /^\/opencode(?:2(?=\/|$))?/;

/** One request asks several times. */
let last = readPath("");

/** `proxyPath` begins with the engine's mount or with the engine's own path. */
export function readEnginePath(proxyPath: string): EnginePath {
  if (proxyPath !== last.proxyPath) last = readPath(proxyPath);
  return last;
}

/** The engine's own path, to be sent as received. */
export function engineOwnPath(proxyPath: string): string {
  const path = proxyPath.replace(MOUNT, "");
  return path.startsWith("/") ? path : `/${path}`;
}

function readPath(proxyPath: string): EnginePath & { proxyPath: string } {
  const text = withoutTrailingSlashes(proxyPath.trim().replace(MOUNT, "")) || "/";
  const plain = plainPath(text);
  const isScoped = /^\/api(?:\/|$)/.test(plain);
  const isExperimental = /^\/api\/experimental(?:\/|$)/.test(plain);
  const names = plain.split("/").slice(1 + Number(isScoped) + Number(isExperimental));
  const id = names[0] === "session" ? names[1] || undefined : undefined;
  const literalId = plain === text ? id : literalSessionId(text);
  const isAmbiguous = literalId !== undefined && literalId !== id;
  // "/session/status" is the list of what runs, not a session.
  const sessionId = id === "status" ? undefined : id;
  const rest = sessionId === undefined ? names : names.slice(2);
  return { proxyPath, text, plain, isScoped, isExperimental, sessionId, rest, isAmbiguous };
}

/** Malformed escapes stay as they are. */
function plainPath(text: string): string {
  if (!text.includes("%") && !text.includes("//")) return text;
  return posix.normalize(decoded(text)).replace(/(?<=.)\/+$/, "");
}

/** As an engine reads it that splits the path first and decodes the id afterwards. */
function literalSessionId(text: string): string | undefined {
  const id = /^\/(?:api\/(?:experimental\/)?)?session\/([^/]+)/.exec(text)?.[1];
  return id && decoded(id);
}

function decoded(text: string): string {
  return text.replace(/(?:%[0-9a-f]{2})+/gi, (escapes) => {
    try {
      return decodeURIComponent(escapes);
    } catch {
      return escapes;
    }
  });
}
