// Moves a workspace's engine file into the global configuration. With one configuration for all, a folder of the
// person's own has no engine file: its settings go into the global file, and the file itself into an archive beside that.
import { hash } from "node:crypto";
import { existsSync } from "node:fs";
import { lstat, rename, rm, stat } from "node:fs/promises";
import { basename, join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { canonicalPath } from "@tidewell/base/contain.ts";
import { ApiError } from "@tidewell/base/errors.ts";
import { editTextFile, writeFileAtomic } from "@tidewell/base/files.ts";
import { MAX_CONFIG_BYTES } from "@tidewell/base/jsonc.ts";
import { editJsoncPath, mergeIntoJsonc, parseJsonc } from "@tidewell/base/jsonc-text.ts";
import { KeyedChain } from "@tidewell/base/keyed-chain.ts";
import { exists } from "@tidewell/base/own-files.ts";
import { ifMissing, readBoundedRegularFile } from "@tidewell/base/read-file.ts";
import { ensurePlainObject, isRecord, type JsonRecord, mergeConfigObjects } from "@tidewell/base/values.ts";
import {
  globalEngineConfigEnabled,
  migratedWorkspaceConfigsDir,
  resolveGlobalOpencodeConfigPath,
  workspaceOpencodeConfigCandidates,
} from "@tidewell/paths";
import type { RefusedFile, RefusedValue } from "@tidewell/types/refused-settings.ts";
import type { Effect } from "../../platform/model/types.ts";
import { withinLimit } from "../permissions/limited-work.ts";
import { requireEngineConfigFile } from "../records/engine-config-file.ts";
import { keepsItsSettings } from "./kept-settings.ts";
import { besideOwnDecisions, memberOf, RULES, withStricterRules } from "./own-decisions.ts";
import { settingsForAll, settingsIn } from "./settings-for-all.ts";

/** Runs the moves one after another, as workspaces share the global file. */
const moves = new KeyedChain();

/** Settings that would hold in every workspace, as they are presented for a decision. */
export interface BroughtSettings {
  /** The file's whole text. */
  content: Buffer;
  /** Effects of the settings. Empty for settings that anybody may bring. */
  effects: Effect[];
}

/** "use" and "drop" are final. With "wait" the settings stay out of force, and are presented again the next time. */
export type SettingsDecision = "use" | "drop" | "wait";

export type DecideOnSettings = (settings: BroughtSettings) => SettingsDecision;

/**
 * Called with the settings of the moved files that the engine would refuse. Also called with an empty list, as earlier
 * ones may be gone.
 */
export type TellRefused = (refused: RefusedFile[]) => Promise<void>;

/** Whether there is something to move or to decide about. Asked before requests go to the engine. */
export async function hasNewSettings(workspaceRoot: string): Promise<boolean> {
  if (!globalEngineConfigEnabled()) return false;
  for (const path of filesToMove(workspaceRoot))
    if (await exists(path)) return !(await keepsItsSettings(workspaceRoot));
  return false;
}

/**
 * Moves the files, and returns true if there was one. Every file leaves the workspace at once, since the engine would
 * read it there. A file without a decision waits beside the archive.
 */
export async function adoptWorkspaceEngineConfig(
  workspaceRoot: string,
  decide: DecideOnSettings = () => "use",
  tellRefused?: TellRefused,
): Promise<boolean> {
  if (!globalEngineConfigEnabled()) return false;
  const globalPath = resolveGlobalOpencodeConfigPath();
  const move: Move = { workspaceRoot, globalPath, decide, refused: [] };
  // Nearly every request asks, and as a rule there is nothing.
  const files = filesToMove(workspaceRoot);
  const found = await Promise.all(files.map((path) => lstat(path).catch(ifMissing)));
  const candidates = files.filter((_, index) => found[index]);
  if (candidates.length === 0 || (await keepsItsSettings(workspaceRoot))) return false;
  return moves.run(globalPath, async () => {
    let moved = false;
    for (const candidate of candidates) {
      if (await moveIntoGlobal(candidate, move)) moved = true;
    }
    if (moved || move.refused.length > 0) await tellRefused?.(move.refused);
    return moved;
  });
}

/** Returns the files, older ones first: those that wait for a decision, then those in the workspace. */
function filesToMove(workspaceRoot: string): string[] {
  const waiting = waitingFolder({ workspaceRoot });
  // Look for the waiting folder first: mostly there is none, and nearly every request comes here. It lies beside the
  // user's own settings, not in a workspace.
  const folders = existsSync(waiting) ? [waiting, workspaceRoot] : [workspaceRoot];
  return folders.flatMap((folder) => workspaceOpencodeConfigCandidates(folder));
}

interface Move {
  workspaceRoot: string;
  globalPath: string;
  decide: DecideOnSettings;
  refused: RefusedFile[];
}

/** Moves one file. It is removed from the workspace last, so that a failure leaves it for the next time. */
async function moveIntoGlobal(candidate: string, move: Move): Promise<boolean> {
  const { globalPath, decide } = move;
  // The global file may lie in the workspace itself, for instance if that is the home folder.
  if ((await canonicalPath(candidate)) === (await canonicalPath(globalPath))) return false;
  let decision: SettingsDecision = "use";
  const content = await readCandidate(candidate, move);
  if (!content) return false;
  const values: RefusedValue[] = [];
  try {
    const text = content.toString("utf8");
    const { value } = parseJsonc(text);
    if (!isRecord(value) && text.trim() !== "") {
      values.push({ key: "Its text", reason: "can't be read by the engine" });
    } else if (isRecord(value) && Object.keys(value).length > 0) {
      const inForce = await settingsIn(globalPath);
      const { settings, refused, effects } = settingsForAll(value, move.workspaceRoot, inForce);
      decision = decide({ content, effects });
      if (decision === "wait") return await putAside(candidate, content, move);
      if (decision === "use") values.push(...refused);
      if (decision === "use" && Object.keys(settings).length > 0) {
        await mergeIntoFile(globalPath, settings, await privateMode(candidate));
      }
    }
    const copy = await archive(content, move);
    if (values.length > 0) {
      move.refused.push({ file: join(move.workspaceRoot, basename(candidate)), copy, values });
    }
  } catch (error) {
    if (!(error instanceof ApiError)) throw error;
    console.error(`[tidewell] ${error.message}; ${candidate} stays where it is until that is mended`);
    return false;
  }
  await removeCopied(candidate, content);
  console.log(
    decision === "use"
      ? `[tidewell] moved workspace engine config into the global config: ${candidate} -> ${globalPath}`
      : `[tidewell] workspace engine config was not wanted and is only kept beside the global one: ${candidate}`,
  );
  return true;
}

/**
 * Reads a settings file of the folder. One that can't be examined, such as a link to any other text, is renamed, so
 * that the engine doesn't read it.
 */
async function readCandidate(path: string, { refused }: Move): Promise<Buffer | undefined> {
  try {
    await requireEngineConfigFile(path);
    return await readBoundedRegularFile(path, { maxBytes: MAX_CONFIG_BYTES }).catch(ifMissing);
  } catch (error) {
    if (!(error instanceof ApiError)) throw error;
    const unused = await setAside(path);
    refused.push({
      file: path,
      copy: unused,
      values: [{ key: "all of them,", reason: `as ${error.message}` }],
    });
    console.error(`[tidewell] ${error.message}; it is not used, and lies at ${unused}`);
    return undefined;
  }
}

/**
 * Puts a file aside until the decision. Returns false if it waits already. If an older file of the same name waits, the
 * newer one replaces it.
 */
async function putAside(candidate: string, content: Buffer, move: Move): Promise<boolean> {
  const waiting = join(waitingFolder(move), basename(candidate));
  if (candidate === waiting) return false;
  const older = await readBoundedRegularFile(waiting, { maxBytes: MAX_CONFIG_BYTES }).catch(ifMissing);
  if (older) await archive(older, move);
  const { mode } = await stat(candidate);
  await writeFileAtomic(waiting, content, { mode: mode & 0o777 });
  await removeCopied(candidate, content);
  console.log(`[tidewell] workspace engine config waits for a decision: ${candidate} -> ${waiting}`);
  return true;
}

/**
 * Removes the file after it was copied. If somebody has changed it meanwhile, there is no copy of the new text. So the
 * file then stays under a name that the engine ignores.
 */
async function removeCopied(path: string, content: Buffer): Promise<void> {
  const unused = await setAside(path).catch(ifMissing);
  if (!unused) return;
  const now = await readBoundedRegularFile(unused, { maxBytes: MAX_CONFIG_BYTES }).catch(() => undefined);
  if (now?.equals(content)) await rm(unused, { force: true });
  else console.error(`[tidewell] ${path} was changed while it was moved; the newer text lies at ${unused}`);
}

async function setAside(path: string): Promise<string> {
  const unused = `${path}.unused-${Date.now().toString(36)}`;
  await rename(path, unused);
  return unused;
}

/** Returns private permissions if the file had them: its text must not become readable to others in another file. */
async function privateMode(path: string): Promise<number | undefined> {
  const { mode } = await stat(path);
  return process.platform !== "win32" && (mode & 0o077) === 0 ? 0o600 : undefined;
}

async function mergeIntoFile(path: string, brought: JsonRecord, mode: number | undefined): Promise<void> {
  const merge = (text = "{}\n") => {
    const { value } = parseJsonc(text);
    if (!isRecord(value)) {
      throw new ApiError(422, "invalid_json", `${path} cannot be read as a configuration`);
    }
    // Look again, as the person may have decided something meanwhile.
    const values = besideOwnDecisions(brought, value);
    const { permission, ...others } = values;
    let merged = mergeIntoJsonc(text, others, RULES);
    if (permission !== undefined) {
      // With too many patterns to compare, all of them count as overlapping, which is only stricter.
      const rules = withinLimit(
        () => withStricterRules(permission, value.permission),
        () => withStricterRules(permission, value.permission, () => true),
      );
      merged = withRules(merged, rules, value.permission);
      values.permission = rules;
    }
    // Check the result, as the workspace's file is about to be deleted.
    if (!isDeepStrictEqual(parseJsonc(merged).value, mergeConfigObjects(value, values))) {
      throw new ApiError(422, "invalid_json", `${path} cannot take in other settings`);
    }
    return merged;
  };
  await editTextFile(path, merge, { maxBytes: MAX_CONFIG_BYTES, mode });
}

/** Writes the lists of rules. The person's comments stay, except in a list in which their own rules change places. */
function withRules(text: string, rules: JsonRecord, own: unknown): string {
  const first = Object.entries(rules).flatMap(([tool, list]) => {
    const ownList = memberOf(ensurePlainObject(own), tool);
    // A new tool comes behind the person's patterns of tools.
    if (ownList === undefined && !/[*?]/.test(tool)) return [];
    if (!isRecord(list) || !isRecord(ownList)) return [[tool, list]];
    const patterns = Object.entries(list);
    const end = patterns.findIndex(([pattern]) => Object.hasOwn(ownList, pattern));
    return [[tool, Object.fromEntries(patterns.slice(0, end))]];
  });
  const begun = mergeIntoJsonc(text, { permission: Object.fromEntries(first) }, RULES);
  const merged = mergeIntoJsonc(begun, { permission: rules });
  const written = ensurePlainObject(ensurePlainObject(parseJsonc(merged).value).permission);
  return Object.entries(rules)
    .filter(([tool, list]) => JSON.stringify(list) !== JSON.stringify(written[tool]))
    .reduce((all, [tool, list]) => editJsoncPath(all, ["permission", tool], list), merged);
}

async function archive(content: Buffer, move: Move): Promise<string> {
  const stem = join(migratedWorkspaceConfigsDir(), archiveName(move));
  // Find a free name, so that every copy survives, even if a workspace has several files.
  for (let copy = 1; ; copy++) {
    const path = copy === 1 ? `${stem}.jsonc` : `${stem}-${copy}.jsonc`;
    const held = await readBoundedRegularFile(path, { maxBytes: MAX_CONFIG_BYTES }).catch(ifMissing);
    if (!held) await writeFileAtomic(path, content, { mode: 0o600 });
    if (!held || held.equals(content)) return path;
  }
}

function waitingFolder(move: Pick<Move, "workspaceRoot">): string {
  return join(migratedWorkspaceConfigsDir(), "waiting", archiveName(move));
}

function archiveName({ workspaceRoot }: Pick<Move, "workspaceRoot">): string {
  const digest = hash("sha1", workspaceRoot).slice(0, 8);
  return `${basename(workspaceRoot) || "workspace"}-${digest}`;
}
