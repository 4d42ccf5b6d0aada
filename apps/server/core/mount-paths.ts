// Finds the workspace that a path begins with: in the engine mounts, and in "/w/<id>" as a client's base URL.
import { decodePathSegment } from "../platform/http/http.ts";

export interface MountPath {
  workspaceId: string;
  /** The rest of the path as received, from the slash behind the id on. */
  restPath: string;
}

export function parseWorkspaceOpencodeMount(path: string): MountPath | undefined {
  return parseEngineMount(path, "/opencode");
}

export function parseWorkspaceOpencodeV2Mount(path: string): MountPath | undefined {
  return parseEngineMount(path, "/opencode2");
}

export function parseWorkspaceMount(path: string): MountPath | undefined {
  return splitMount(path, "/w/", "/");
}

/** Whether `path` is `root` itself or lies below it. */
export function isBelow(path: string, root: string): boolean {
  return path.startsWith(root) && (path.length === root.length || path[root.length] === "/");
}

function parseEngineMount(path: string, engineRoot: string): MountPath | undefined {
  if (!path.startsWith("/workspace/") || !path.includes(engineRoot)) return undefined;
  const mount = splitMount(path, "/workspace/");
  return mount && isBelow(mount.restPath, engineRoot) ? mount : undefined;
}

function splitMount(path: string, prefix: string, bareRest?: string): MountPath | undefined {
  if (!path.startsWith(prefix)) return undefined;
  const slash = path.indexOf("/", prefix.length);
  if (slash < 0 && bareRest === undefined) return undefined;
  const id = slash < 0 ? path.slice(prefix.length) : path.slice(prefix.length, slash);
  if (id.trim() === "") return undefined;
  return { workspaceId: decodePathSegment(id), restPath: slash < 0 ? (bareRest ?? "/") : path.slice(slash) };
}
