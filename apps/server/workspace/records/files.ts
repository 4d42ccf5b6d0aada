// Where a workspace's own files lie, and what happens to its folder before it is served.
import { mkdir, readFile } from "node:fs/promises";
import { basename, join } from "node:path";
import { resolveWorkspaceOpencodeConfigPath } from "@tidewell/paths";
import { ApiError, errorCode, errorMessage } from "../../platform/base/errors.ts";
import { ensurePlainObject, nonBlank } from "../../platform/base/util.ts";
import type { ReloadReason, WorkspaceInfo } from "../../platform/model/types.ts";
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

export async function readRawOpencodeConfig(
  path: string,
): Promise<{ exists: boolean; content: string | null }> {
  try {
    return { exists: true, content: await readFile(path, "utf8") };
  } catch (error) {
    if (errorCode(error) === "ENOENT") return { exists: false, content: null };
    throw error;
  }
}

async function makeFolder(path: string): Promise<void> {
  try {
    await mkdir(path, { recursive: true });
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
