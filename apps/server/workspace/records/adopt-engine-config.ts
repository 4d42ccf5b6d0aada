// With one global engine configuration, a workspace has no engine file of its own: what it holds moves into the
// global file, and the file itself into an archive beside that.
import { createHash } from "node:crypto";
import { rm, stat } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import {
  globalEngineConfigEnabled,
  resolveGlobalOpencodeConfigPath,
  workspaceOpencodeConfigCandidates,
} from "@tidewell/paths";
import { canonicalPath } from "../../platform/base/contain.ts";
import { ApiError } from "../../platform/base/errors.ts";
import { editTextFile, writeFileAtomic } from "../../platform/base/files.ts";
import { KeyedChain } from "../../platform/base/keyed-chain.ts";
import { ifMissing, readBoundedRegularFile } from "../../platform/base/read-file.ts";
import { isRecord, type JsonRecord } from "../../platform/base/util.ts";
import { MAX_CONFIG_BYTES } from "../../platform/store/jsonc.ts";
import { mergeIntoJsonc, parseJsonc } from "../../platform/store/jsonc-text.ts";
import { requireEngineConfigFile } from "./engine-config-file.ts";

/** Workspaces share the global file, so their moves into it follow each other. */
const moves = new KeyedChain();

/** True when a file was moved. */
export async function adoptWorkspaceEngineConfig(workspaceRoot: string): Promise<boolean> {
  if (!globalEngineConfigEnabled()) return false;
  const globalPath = resolveGlobalOpencodeConfigPath();
  return moves.run(globalPath, async () => {
    let moved = false;
    for (const candidate of workspaceOpencodeConfigCandidates(workspaceRoot)) {
      if (await moveIntoGlobal(candidate, globalPath, workspaceRoot)) moved = true;
    }
    return moved;
  });
}

export function mergeConfigObjects(base: JsonRecord, overlay: JsonRecord): JsonRecord {
  const merged = new Map(Object.entries(base));
  for (const [key, value] of Object.entries(overlay)) {
    const known = merged.get(key);
    merged.set(key, isRecord(known) && isRecord(value) ? mergeConfigObjects(known, value) : value);
  }
  return Object.fromEntries(merged);
}

/** The workspace's file is removed last, so a failure part-way leaves it for the next time. */
async function moveIntoGlobal(
  candidate: string,
  globalPath: string,
  workspaceRoot: string,
): Promise<boolean> {
  // The home folder, for one, may be a workspace that holds the global file itself.
  if ((await canonicalPath(candidate)) === (await canonicalPath(globalPath))) return false;
  try {
    await requireEngineConfigFile(candidate);
    const bytes = await readBoundedRegularFile(candidate, { maxBytes: MAX_CONFIG_BYTES }).catch(ifMissing);
    if (!bytes) return false;
    const { value } = parseJsonc(bytes.toString("utf8"));
    if (isRecord(value) && Object.keys(value).length > 0) {
      await mergeIntoFile(globalPath, value, await privateMode(candidate));
    }
    await archive(bytes, globalPath, workspaceRoot);
  } catch (error) {
    if (!(error instanceof ApiError)) throw error;
    console.error(`[tidewell] ${error.message}; ${candidate} stays where it is until that is mended`);
    return false;
  }
  await rm(candidate, { force: true });
  console.log(
    `[tidewell] moved workspace engine config into the global config: ${candidate} -> ${globalPath}`,
  );
  return true;
}

/** What nobody else could read must not become readable in another file. */
async function privateMode(path: string): Promise<number | undefined> {
  const { mode } = await stat(path);
  return process.platform !== "win32" && (mode & 0o077) === 0 ? 0o600 : undefined;
}

async function mergeIntoFile(path: string, values: JsonRecord, mode: number | undefined): Promise<void> {
  const merge = (text = "{}\n") => {
    const { value } = parseJsonc(text);
    if (!isRecord(value)) {
      throw new ApiError(422, "invalid_json", `${path} cannot be read as a configuration`);
    }
    const merged = mergeIntoJsonc(text, values);
    // The workspace's file is about to go, so nothing of it may be missing here.
    if (!isDeepStrictEqual(parseJsonc(merged).value, mergeConfigObjects(value, values))) {
      throw new ApiError(422, "invalid_json", `${path} cannot take in other settings`);
    }
    return merged;
  };
  await editTextFile(path, merge, { maxBytes: MAX_CONFIG_BYTES, mode });
}

async function archive(content: Buffer, globalPath: string, workspaceRoot: string): Promise<void> {
  const digest = createHash("sha1").update(workspaceRoot).digest("hex").slice(0, 8);
  const stem = join(
    dirname(globalPath),
    "migrated-workspace-configs",
    `${basename(workspaceRoot) || "workspace"}-${digest}`,
  );
  // Every copy survives: a second file of the same workspace gets a name of its own.
  for (let copy = 1; ; copy++) {
    const path = copy === 1 ? `${stem}.jsonc` : `${stem}-${copy}.jsonc`;
    const held = await readBoundedRegularFile(path, { maxBytes: MAX_CONFIG_BYTES }).catch(ifMissing);
    if (held?.equals(content)) return;
    if (!held) return writeFileAtomic(path, content, { mode: 0o600 });
  }
}
