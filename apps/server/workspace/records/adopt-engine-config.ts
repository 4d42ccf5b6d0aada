// With one global engine configuration, a workspace has no engine file of its own: what it holds moves into the
// global file, and the file itself into an archive beside that.
import { createHash } from "node:crypto";
import { readFile, realpath, rm } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import {
  globalEngineConfigEnabled,
  resolveGlobalOpencodeConfigPath,
  workspaceOpencodeConfigCandidates,
} from "@tidewell/paths";
import { errorCode } from "../../platform/base/errors.ts";
import { writeFileAtomic } from "../../platform/base/files.ts";
import { KeyedChain } from "../../platform/base/keyed-chain.ts";
import { isRecord, type JsonRecord } from "../../platform/base/util.ts";
import { readJsoncFile, writeJsoncFile } from "../../platform/store/jsonc.ts";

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
  const source = await realPath(candidate);
  // The home folder, for one, may be a workspace that holds the global file itself.
  if (!source || source === (await realPath(globalPath))) return false;
  const incoming = await readJsoncFile(candidate, {}, { allowInvalid: true });
  if (incoming.missing) return false;
  const values = !incoming.invalid && isRecord(incoming.data) ? incoming.data : {};
  if (Object.keys(values).length > 0) {
    const current = await readJsoncFile(globalPath, {}, { allowInvalid: true });
    if (current.invalid || !isRecord(current.data)) {
      console.error(
        `[tidewell] ${globalPath} cannot be read as a configuration; ${candidate} stays where it is until it is mended`,
      );
      return false;
    }
    await writeJsoncFile(globalPath, mergeConfigObjects(current.data, values));
  }
  await archive(incoming.raw, globalPath, workspaceRoot);
  await rm(candidate, { force: true });
  console.log(
    `[tidewell] moved workspace engine config into the global config: ${candidate} -> ${globalPath}`,
  );
  return true;
}

async function archive(text: string, globalPath: string, workspaceRoot: string): Promise<void> {
  const digest = createHash("sha1").update(workspaceRoot).digest("hex").slice(0, 8);
  const stem = join(
    dirname(globalPath),
    "migrated-workspace-configs",
    `${basename(workspaceRoot) || "workspace"}-${digest}`,
  );
  // Every copy survives: a second file of the same workspace gets a name of its own.
  for (let copy = 1; ; copy++) {
    const path = copy === 1 ? `${stem}.jsonc` : `${stem}-${copy}.jsonc`;
    const held = await readIfThere(path);
    if (held === text) return;
    if (held === undefined) return writeFileAtomic(path, text, { mode: 0o600 });
  }
}

async function realPath(path: string): Promise<string | undefined> {
  return ifThere(realpath(path));
}

async function readIfThere(path: string): Promise<string | undefined> {
  return ifThere(readFile(path, "utf8"));
}

async function ifThere(result: Promise<string>): Promise<string | undefined> {
  try {
    return await result;
  } catch (error) {
    if (errorCode(error) === "ENOENT") return undefined;
    throw error;
  }
}
