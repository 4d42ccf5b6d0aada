// Returns the places of a workspace's own files, and prepares its folder before it is served.
import { access } from "node:fs/promises";
import { basename, join, sep } from "node:path";
import { ApiError } from "@tidewell/base/errors.ts";
import { ensureDir, exists } from "@tidewell/base/own-files.ts";
import { ensurePlainObject, nonBlank } from "@tidewell/base/values.ts";
import {
  globalEngineConfigEnabled,
  resolveGlobalOpencodeConfigPath,
  workspaceOpencodeConfigCandidates,
} from "@tidewell/paths";
import { requireEngineCanName } from "../../platform/model/engine-directory.ts";
import type { ReloadReason } from "../../platform/model/types.ts";
import {
  adoptWorkspaceEngineConfig,
  type DecideOnSettings,
  type TellRefused,
} from "../trust/adopt-engine-config.ts";

export interface BootstrapResult {
  changed: boolean;
  reloadReasons: ReloadReason[];
}

/**
 * Prepares a workspace's folder. Only the folder of a new workspace is made if it is missing. Nothing is written into
 * the folder, and a second run changes nothing.
 */
export async function ensureWorkspaceFiles(
  workspaceRoot: string,
  {
    isNew = true,
    decide,
    tellRefused,
  }: { isNew?: boolean; decide?: DecideOnSettings; tellRefused?: TellRefused } = {},
): Promise<BootstrapResult> {
  if (workspaceRoot.trim() === "") {
    throw new ApiError(400, "invalid_workspace_path", "workspace path is required");
  }
  await requireEngineCanName(workspaceRoot);
  await requireFolder(workspaceRoot, isNew);
  const changed = await adoptWorkspaceEngineConfig(workspaceRoot, decide, tellRefused);
  return { changed, reloadReasons: changed ? ["config"] : [] };
}

/** Returns the workspace's configuration file. If there is none, returns the path for a new one. */
export async function opencodeConfigPath(workspaceRoot: string): Promise<string> {
  if (globalEngineConfigEnabled()) return resolveGlobalOpencodeConfigPath();
  const candidates = workspaceOpencodeConfigCandidates(workspaceRoot);
  const areThere = await Promise.all(candidates.map(exists));
  return candidates[Math.max(0, areThere.indexOf(true))] ?? "";
}

/**
 * Returns the place of the legacy document. It is read once to fill the database, and never written. People still see
 * this path as the document's name.
 */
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

async function requireFolder(path: string, isNew: boolean): Promise<void> {
  try {
    // Add a slash to the end, so that only a folder is found.
    await (isNew ? ensureDir(path) : access(join(path, sep)));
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
