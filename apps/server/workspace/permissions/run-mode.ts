// Sets how freely the agent may use tools in one workspace. The mode is not stored separately: it is the catch-all rule
// of the permission block in the workspace's engine configuration file. Changing the mode changes nothing else in that
// file.
import { rm } from "node:fs/promises";
import { ApiError } from "@tidewell/base/errors.ts";
import { editTextFile } from "@tidewell/base/files.ts";
import { MAX_CONFIG_BYTES, readJsoncFile } from "@tidewell/base/jsonc.ts";
import {
  findMember,
  insertFirst,
  memberKey,
  memberValue,
  parseJsonc,
  separatorRemoval,
} from "@tidewell/base/jsonc-text.ts";
import { isRecord } from "@tidewell/base/values.ts";
import { RUN_MODE_REASONS } from "@tidewell/types/run-mode-reasons.ts";
import { applyEdits, createScanner, type Edit, type Node } from "jsonc-parser";
import { isPermissionAction, type PermissionAction } from "../../platform/model/permissions.ts";
import { requireEngineConfigFile } from "../records/engine-config-file.ts";
import { opencodeConfigPath } from "../records/files.ts";

export type RunMode = "default" | "approve" | "run-everything";

export interface RunModeState {
  mode: RunMode | null;
  /** The rule in the file, even if it fits no run mode. */
  catchAll: PermissionAction | null;
  supported: boolean;
  /** The reason for the user, if no run mode is supported. */
  reason?: string;
}

const CATCH_ALL_OF_MODE = { default: null, approve: "ask", "run-everything": "allow" } as const;

const UNUSABLE_FILE: RunModeState = {
  mode: null,
  catchAll: null,
  supported: false,
  reason: RUN_MODE_REASONS.file,
};

export async function readWorkspaceRunMode(workspaceRoot: string): Promise<RunModeState & { path: string }> {
  const path = await opencodeConfigPath(workspaceRoot);
  try {
    await requireEngineConfigFile(path);
    const { raw, missing } = await readJsoncFile(path, {}, { allowInvalid: true });
    return { ...runModeOfFile(missing ? undefined : raw), path };
  } catch (error) {
    // The file is too large, or no regular one.
    const isLink = error instanceof ApiError && error.code === "path_escape";
    if (error instanceof ApiError)
      return { ...UNUSABLE_FILE, ...(isLink && { reason: RUN_MODE_REASONS.link }), path };
    throw error;
  }
}

/**
 * Sets the mode. Returns true if the file had to change. A file that fits no run mode is refused and left unchanged.
 */
export async function setWorkspaceRunMode(workspaceRoot: string, mode: RunMode): Promise<boolean> {
  const path = await opencodeConfigPath(workspaceRoot);
  const { raw } = mode === "default" ? await readJsoncFile(path, {}, { allowInvalid: true }) : {};
  // A file that was made for the mode alone goes with it.
  if (raw && NEW_FILES.has(raw)) {
    await rm(path);
    return true;
  }
  return editTextFile(path, (text) => withRunMode(text, mode), { maxBytes: MAX_CONFIG_BYTES });
}

const newFile = (target: "ask" | "allow") => `{\n  "permission": ${JSON.stringify({ "*": target })}\n}\n`;
const NEW_FILES = new Set([newFile("ask"), newFile("allow")]);

/** Returns the file's new text, or undefined if it already has this mode. */
function withRunMode(text: string | undefined, mode: RunMode): string | undefined {
  const state = runModeOfFile(text);
  if (!state.supported) {
    throw new ApiError(409, "workspace_run_mode_unsupported", state.reason ?? RUN_MODE_REASONS.file);
  }
  const target = CATCH_ALL_OF_MODE[mode];
  if (text === undefined) return target ? newFile(target) : undefined;
  if (state.catchAll === target && (target === null || !needsReorder(text))) return undefined;

  const after = editCatchAll(text, target);
  if (!parseJsonc(after).root) throw new Error("Workspace run mode edit produced invalid JSONC");
  return after;
}

/** Returns the mode that belongs to the value of the `permission` key. The value is undefined if the key is missing. */
export function runModeFromPermissionBlock(block: unknown): RunModeState {
  const catchAll = catchAllOf(block);
  const reason = unsupportedReason(block, catchAll);
  if (reason) return { mode: null, catchAll, supported: false, reason };
  const mode = catchAll === "ask" ? "approve" : catchAll === "allow" ? "run-everything" : "default";
  return { mode, catchAll, supported: true };
}

function catchAllOf(block: unknown): PermissionAction | null {
  const rule = isRecord(block) && Object.hasOwn(block, "*") ? block["*"] : block;
  return isPermissionAction(rule) ? rule : null;
}

function unsupportedReason(block: unknown, catchAll: PermissionAction | null): string | undefined {
  if (block !== undefined && !isPermissionAction(block)) {
    if (!isRecord(block)) return RUN_MODE_REASONS.block;
    if (Object.hasOwn(block, "*") && !isPermissionAction(block["*"])) return RUN_MODE_REASONS.catchAll;
    if (!Object.values(block).every(isRule)) return RUN_MODE_REASONS.rule;
  }
  return catchAll === "deny" ? RUN_MODE_REASONS.deny : undefined;
}

function isRule(value: unknown): boolean {
  return isPermissionAction(value) || (isRecord(value) && Object.values(value).every(isPermissionAction));
}

function runModeOfFile(text: string | undefined): RunModeState {
  if (text === undefined) return runModeFromPermissionBlock(undefined);
  const { root, value } = parseJsonc(text);
  const permission = memberValue(findMember(root, "permission"));
  const editable = root?.type === "object" && !repeatsKeys(root) && !hasDuplicateKeys(permission);
  return editable && isRecord(value) ? runModeFromPermissionBlock(value.permission) : UNUSABLE_FILE;
}

/** Whether a key is repeated, at any depth. Then it is not clear which rule an edit should change. */
function hasDuplicateKeys(node: Node | undefined): boolean {
  if (!node?.children) return false;
  return (node.type === "object" && repeatsKeys(node)) || node.children.some(hasDuplicateKeys);
}

function repeatsKeys(object: Node): boolean {
  const keys = (object.children ?? []).map(memberKey);
  return new Set(keys).size < keys.length;
}

/** Whether the catch-all must be moved before the narrower rules, as later rules win in the engine. */
function needsReorder(text: string): boolean {
  const block = memberValue(findMember(parseJsonc(text).root, "permission"));
  const catchAll = findMember(block, "*");
  return catchAll !== undefined && block?.children?.[0] !== catchAll;
}

function editCatchAll(text: string, target: "ask" | "allow" | null): string {
  const { root } = parseJsonc(text);
  if (!root) throw new Error("Workspace config has no syntax tree");
  const permission = findMember(root, "permission");
  const block = memberValue(permission);
  if (!permission || !block) return addFirst(text, root, "permission", { "*": target });
  if (block.type === "string") {
    return target ? replaceValue(text, block, target) : removeProperty(text, root, permission);
  }

  const catchAll = findMember(block, "*");
  const value = memberValue(catchAll);
  // Leave nothing behind of a block that was made for the mode alone.
  const written = text.slice(block.offset, block.offset + block.length);
  if (!target && written === JSON.stringify({ "*": value?.value }))
    return removeProperty(text, root, permission);
  if (target && value && block.children?.[0] === catchAll) return replaceValue(text, value, target);
  const rest = catchAll ? removeProperty(text, block, catchAll) : text;
  return target ? addFirst(rest, permissionObject(rest), "*", target) : rest;
}

function permissionObject(text: string): Node {
  const block = memberValue(findMember(parseJsonc(text).root, "permission"));
  if (block?.type !== "object") throw new Error("Workspace permission object disappeared during edit");
  return block;
}

function replaceValue(text: string, node: Node, value: string): string {
  return applyEdits(text, [{ offset: node.offset, length: node.length, content: JSON.stringify(value) }]);
}

/** The scanner's numbers for comments, line breaks and blanks. */
const TRIVIA_TOKENS = { first: 12, last: 15 };

/**
 * Removes a member's tokens and its comma. Comments inside it belong to the user and stay. Of what `addFirst` has
 * added, no byte remains.
 */
function removeProperty(text: string, object: Node, member: Node): string {
  const edits: Edit[] = separatorRemoval(text, object, member);
  const end = member.offset + member.length;
  const begin = object.offset + 1;
  const isFirst = text.slice(begin, member.offset).trim() === "";
  if (isFirst && !/\/[/*]/.test(text.slice(member.offset, end)) && (edits[0]?.offset ?? end) === end) {
    return text.slice(0, begin) + text.slice(end + edits.length);
  }
  const scanner = createScanner(text, false);
  scanner.setPosition(member.offset);
  for (let kind: number = scanner.scan(); scanner.getTokenOffset() < end; kind = scanner.scan()) {
    if (kind >= TRIVIA_TOKENS.first && kind <= TRIVIA_TOKENS.last) continue;
    edits.push({ offset: scanner.getTokenOffset(), length: scanner.getTokenLength(), content: "" });
  }
  return withoutRanges(text, edits);
}

/** Removes the ranges, and lines that are empty afterwards. */
function withoutRanges(text: string, ranges: readonly Edit[]): string {
  const isRemoved = (at: number) => ranges.some(({ offset, length }) => at >= offset && at < offset + length);
  let start = 0;
  const lines = text.split(/(?<=\n)/).map((line) => {
    const kept = line
      .split("")
      .filter((_, index) => !isRemoved(start + index))
      .join("");
    start += line.length;
    return kept !== line && kept.trim() === "" ? "" : kept;
  });
  return lines.join("");
}

function addFirst(text: string, object: Node, key: string, value: unknown): string {
  return applyEdits(text, [insertFirst(text, object, [[key, value]])]);
}
