// Where a workspace's own files lie, and what happens to its folder before it is served.
import { basename, join } from "node:path";
import { resolveWorkspaceOpencodeConfigPath } from "@tidewell/paths";
import { ApiError, errorMessage } from "../../platform/base/errors.ts";
import { changedMeanwhile, editTextFile } from "../../platform/base/files.ts";
import { ifMissing, readBoundedRegularTextFile } from "../../platform/base/read-file.ts";
import { ensureDir, ensurePlainObject, nonBlank } from "../../platform/base/util.ts";
import type { ReloadReason, WorkspaceInfo } from "../../platform/model/types.ts";
import { MAX_CONFIG_BYTES } from "../../platform/store/jsonc.ts";
import { adoptWorkspaceEngineConfig } from "./adopt-engine-config.ts";

export interface BootstrapResult {
  changed: boolean;
  reloadReasons: ReloadReason[];
}

/** Makes a workspace folder ready. It writes nothing into the folder, and a second run changes nothing. */
export async function ensureWorkspaceFiles(
  workspaceRoot: string,
  _preset?: string,
): Promise<BootstrapResult> {
  if (workspaceRoot.trim() === "") {
    throw new ApiError(400, "invalid_workspace_path", "workspace path is required");
  }
  await makeFolder(workspaceRoot);
  const changed = await adoptWorkspaceEngineConfig(workspaceRoot);
  return { changed, reloadReasons: changed ? ["config"] : [] };
}

/** At start-up; a stale path costs one warning line. */
export async function ensureLocalWorkspaceFiles(workspaces: readonly WorkspaceInfo[]): Promise<void> {
  for (const { workspaceType, path, preset } of workspaces) {
    if (workspaceType === "remote" || path.trim() === "") continue;
    try {
      await ensureWorkspaceFiles(path, preset);
    } catch (error) {
      console.error(`Failed to provision workspace files at ${path}: ${errorMessage(error)}`);
    }
  }
}

export function opencodeConfigPath(workspaceRoot: string): string {
  return resolveWorkspaceOpencodeConfigPath(workspaceRoot);
}

/** The legacy document: read once to seed the database, never written; it still names the document to people. */
export function tidewellConfigPath(workspaceRoot: string): string {
  return join(workspaceRoot, ".opencode", "tidewell.json");
}

export function projectSkillsDir(workspaceRoot: string): string {
  return join(workspaceRoot, ".opencode", "skills");
}

export function projectCommandsDir(workspaceRoot: string): string {
  return join(workspaceRoot, ".opencode", "commands");
}

export function projectPluginsDir(workspaceRoot: string): string {
  return join(workspaceRoot, ".opencode", "plugins");
}

export function defaultWorkspaceTidewellConfig(workspaceRoot: string, preset: string) {
  return {
    version: 1,
    workspace: { name: basename(workspaceRoot) || "Workspace", createdAt: Date.now(), preset },
    authorizedRoots: [workspaceRoot],
    reload: null,
  };
}

export interface RawConfig {
  exists: boolean;
  /** Nothing also for what is too large, or no regular file. */
  content: string | null;
}

/** Whoever runs the server may have linked the file to one of their own elsewhere. */
export async function readRawOpencodeConfig(path: string): Promise<RawConfig> {
  try {
    const text = await readBoundedRegularTextFile(path, { maxBytes: MAX_CONFIG_BYTES }).catch(ifMissing);
    return { exists: text !== undefined, content: text ?? null };
  } catch (error) {
    if (error instanceof ApiError) return { exists: true, content: null };
    throw error;
  }
}

/** True when the file had to change. It must still hold the text that its writer has seen. */
export function replaceRawOpencodeConfig(path: string, seen: RawConfig, content: string): Promise<boolean> {
  const edit = (text: string | undefined) => {
    if (text !== content && (text ?? null) !== seen.content) throw changedMeanwhile(path);
    return content;
  };
  return editTextFile(path, edit, { maxBytes: MAX_CONFIG_BYTES });
}

async function makeFolder(path: string): Promise<void> {
  try {
    await ensureDir(path);
  } catch (error) {
    const facts = ensurePlainObject(error);
    const text = (key: string) => nonBlank(facts[key]);
    throw new ApiError(409, "workspace_inaccessible", "Workspace path is not accessible", {
      path,
      fsCode: text("code"),
      syscall: text("syscall"),
      fsPath: text("path"),
    });
  }
}
