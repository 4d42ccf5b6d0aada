// Exports a workspace's setup as one document, from which the same workspace can be made elsewhere.
import { ApiError } from "@tidewell/base/errors.ts";
import { ifMissing } from "@tidewell/base/read-file.ts";
import { isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import { readWorkspaceSettings } from "../records/engine-config-view.ts";
import { readTidewellConfigForWorkspace } from "../records/tidewell-document.ts";
import { listCommands } from "./commands.ts";
import {
  collectWorkspaceExportWarnings,
  sanitizeTidewellTemplateConfig,
  stripSensitiveWorkspaceExportData,
} from "./export-safety.ts";
import { listPortableFiles } from "./portable-files.ts";
import { listSkills, readSkillText, type SkillItem } from "./skills.ts";

const SENSITIVE_MODES = ["auto", "include", "exclude"] as const;
export type SensitiveMode = (typeof SENSITIVE_MODES)[number];

/**
 * Null, an empty string and blanks all become "auto". The match is exact once the ends are
 * trimmed, so " exclude " passes while "Exclude" gets the 400.
 */
export function parseWorkspaceExportSensitiveMode(text: string | null): SensitiveMode {
  const value = text?.trim() || "auto";
  const mode = SENSITIVE_MODES.find((known) => known === value);
  if (mode) return mode;
  const message = `Invalid workspace export sensitive mode: ${value}`;
  throw new ApiError(400, "invalid_workspace_export_sensitive_mode", message);
}

export async function exportWorkspace(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  { sensitiveMode }: { sensitiveMode: SensitiveMode },
) {
  const { id, path } = workspace;
  // One failed read rejects the whole export. Listing the commands may repair them only if the
  // server isn't read-only.
  const [raw, document, skills, commands, files] = await Promise.all([
    readWorkspaceSettings(path),
    readTidewellConfigForWorkspace(config, workspace),
    listSkills(path, false),
    listCommands(path, "workspace", { repair: !config.readOnly }),
    listPortableFiles(path),
  ]);
  const warnings = collectWorkspaceExportWarnings({ opencode: raw, files });
  // Only "auto" stops here, and only with warnings. The error carries them, so that the caller can
  // decide and ask again with "include" or "exclude". Without warnings, "auto" exports the same as
  // "include".
  if (sensitiveMode === "auto" && warnings.length > 0) {
    throw new ApiError(
      409,
      "workspace_export_requires_decision",
      "This workspace includes sensitive config. Choose whether to exclude it or include it before exporting.",
      { warnings },
    );
  }
  const portable = { opencode: sanitizePortableOpencodeConfig(raw), files };
  // Excluding drops a scanned file whole for a single signal in it, but settings member by member.
  // It also drops settings that are or become empty, so "mcp": {} survives "include" but not
  // "exclude".
  const shared = sensitiveMode === "exclude" ? stripSensitiveWorkspaceExportData(portable) : portable;
  return {
    workspaceId: id,
    exportedAt: Date.now(),
    opencode: shared.opencode,
    tidewell: sanitizeTidewellTemplateConfig(document),
    skills: (await Promise.all(skills.map((skill) => exportSkill(path, skill)))).flat(),
    commands: commands.map(({ name, description, template }) => ({ name, description, template })),
    ...(shared.files.length > 0 && { files: shared.files }),
  };
}

/** Returns an empty list for a skill that was removed since it was listed. */
async function exportSkill(workspaceRoot: string, skill: SkillItem) {
  const content = await readSkillText(workspaceRoot, skill).catch(ifMissing);
  // Only undefined counts as removed: a skill with an empty text is still exported. The caller's
  // flat() makes the empty lists vanish.
  return content === undefined ? [] : [{ name: skill.name, description: skill.description, content }];
}

/** Settings that only make sense on this machine, such as the address on which its engine listens. */
const MACHINE_SETTINGS = new Set(["server"]);

/**
 * Builds a new object and leaves the given one as it was, though nested values are shared with it.
 */
export function sanitizePortableOpencodeConfig(config: JsonRecord): JsonRecord {
  const entries = Object.entries(config).flatMap(([key, value]) => {
    if (MACHINE_SETTINGS.has(key)) return [];
    // A permission that is plain text, such as "ask", passes unchanged. From { external_directory,
    // bash } only bash remains, and with external_directory alone the whole key goes.
    if (key !== "permission" || !isRecord(value)) return [[key, value]];
    const { external_directory: _folders, ...rules } = value;
    return Object.keys(rules).length > 0 ? [[key, rules]] : [];
  });
  return Object.fromEntries(entries);
}
