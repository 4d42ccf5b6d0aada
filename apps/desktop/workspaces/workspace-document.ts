// Reads and writes `.opencode/tidewell.json`, which describes a workspace in its own folder. Anybody may have written
// it.
import { basename } from "node:path";
import { assertAbsolute, resolveWithinRoot } from "@tidewell/base/contain.ts";
import { changeFile, jsonFileText, writeFileAtomic } from "@tidewell/base/files.ts";
import { MAX_CONFIG_BYTES } from "@tidewell/base/jsonc.ts";
import { parseJsonc } from "@tidewell/base/jsonc-text.ts";
import { ifMissing, readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import { isRecord, nonBlank } from "@tidewell/base/values.ts";
import { tidewellConfigPath } from "@tidewell/server/workspace/records/files.ts";
import type { DesktopWorkspaceConfig, ExecResult } from "@tidewell/types";

/**
 * An empty path gives a config with no workspace and no roots. For "/home/a/notes" the name is
 * "notes" and that folder is the single authorized root.
 */
export function defaultWorkspaceTidewellConfig(
  workspacePath: string,
  preset?: string,
): DesktopWorkspaceConfig {
  // The base name of "/" is empty, hence the fallback.
  const name = basename(workspacePath) || "Workspace";
  return {
    version: 1,
    workspace: workspacePath ? { name, createdAt: Date.now(), preset: preset ?? null } : null,
    authorizedRoots: workspacePath ? [workspacePath] : [],
    reload: null,
  };
}

/** Reads the configuration. Returns the defaults if there is no file, and fails if the file can't be parsed. */
export async function readWorkspaceTidewellConfig(workspacePath: string): Promise<DesktopWorkspaceConfig> {
  const defaults = defaultWorkspaceTidewellConfig(workspacePath);
  if (!workspacePath) return defaults;
  const path = tidewellConfigPath(workspacePath);
  const options = { maxBytes: MAX_CONFIG_BYTES, within: workspacePath };
  const text = await readBoundedRegularTextFile(path, options).catch(ifMissing);
  // Compares with undefined, so an empty file goes on to the parser instead of counting as
  // missing.
  if (text === undefined) return defaults;
  const { value } = parseJsonc(text);
  // Text can parse and still be a bare number, which has no fields for asConfig to check.
  if (!isRecord(value)) throw new Error(`${path} does not hold a workspace configuration`);
  return asConfig(value);
}

/**
 * Replaces the whole file. Fields that the given config lacks are lost, so start from what
 * readWorkspaceTidewellConfig returns.
 */
export function writeWorkspaceTidewellConfig(
  workspacePath: string,
  config: DesktopWorkspaceConfig,
): Promise<ExecResult> {
  return changeFile(tidewellConfigPath(workspacePath), () => write(workspacePath, config));
}

export async function addAuthorizedRoot(input: Record<string, unknown>): Promise<ExecResult> {
  const workspacePath = nonBlank(input.workspacePath);
  // A blank folderPath counts as absent, and authorizedRoot is used instead.
  const root = nonBlank(input.folderPath) ?? nonBlank(input.authorizedRoot);
  if (!workspacePath || !root) throw new Error("workspacePath and folderPath are required");
  // Reading and writing share one callback. It calls write directly, as
  // writeWorkspaceTidewellConfig would enter changeFile again for the same path.
  return changeFile(tidewellConfigPath(workspacePath), async () => {
    const config = await readWorkspaceTidewellConfig(workspacePath);
    // The set compares exact strings and keeps the first position: adding "/a" to ["/a", "/b"]
    // changes nothing, but "/a/" would become a third root.
    const authorizedRoots = [...new Set([...config.authorizedRoots, root])];
    return write(workspacePath, { ...config, authorizedRoots });
  });
}

async function write(workspacePath: string, config: DesktopWorkspaceConfig): Promise<ExecResult> {
  assertAbsolute(workspacePath);
  const path = tidewellConfigPath(workspacePath);
  // Both checks come before the write, so if either fails, the file stays as it was.
  await resolveWithinRoot(workspacePath, path);
  await writeFileAtomic(path, jsonFileText(config));
  return { ok: true, status: 0, stdout: `Wrote ${path}`, stderr: "" };
}

/** Gives the fields that the app reads their types. All others stay as they are. */
function asConfig(value: Record<string, unknown>): DesktopWorkspaceConfig {
  // The checked fields come after the spread and so win over the stored ones. A version of "2"
  // becomes 1, and roots ["/a", 5] become ["/a"]. Missing roots become an empty list, not the
  // workspace's folder as in the defaults.
  const { version, workspace, authorizedRoots, reload } = value;
  const facts = isRecord(workspace) ? workspace : undefined;
  const roots = Array.isArray(authorizedRoots) ? authorizedRoots : [];
  return {
    ...value,
    version: typeof version === "number" ? version : 1,
    workspace: facts
      ? {
          ...facts,
          name: nonBlank(facts.name) ?? "Workspace",
          createdAt: typeof facts.createdAt === "number" ? facts.createdAt : 0,
          preset: nonBlank(facts.preset) ?? null,
        }
      : null,
    authorizedRoots: roots.filter((root) => typeof root === "string"),
    reload: reload ?? null,
  };
}
