// Checks a workspace's content before it leaves the machine. Warns about content that looks like a credential, makes a
// copy without it, and removes machine-local state from the workspace document.
import { ensurePlainObject, isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import { followsCredentialOption } from "../../platform/redaction/redaction.ts";
import { redactSecretShapes } from "../../platform/redaction/secret-shapes.ts";
import {
  detectSensitiveKeySignals,
  detectSensitiveStringSignals,
  type Signal,
} from "../../platform/redaction/secret-signals.ts";

export interface ExportWarning {
  id: string;
  label: string;
  detail: string;
}

export interface ExportFile {
  /** Path from the workspace's root, with "/" between names. */
  path: string;
  content: string;
}

const CONFIG_SECTION_METADATA = new Map([
  ["mcp", { id: "mcp-config", label: "MCP servers", intro: "Contains secret-like MCP config" }],
  ["plugin", { id: "plugin-config", label: "Plugin settings", intro: "Contains secret-like plugin config" }],
  [
    "provider",
    { id: "provider-config", label: "Provider settings", intro: "Contains secret-like provider config" },
  ],
]);

/** Folders of files with code. Agents, skills and commands are prose, and are not scanned. */
const PORTABLE_FILE_PREFIXES = [".opencode/plugins/", ".opencode/tools/"];

export function collectWorkspaceExportWarnings(input: {
  opencode?: unknown;
  files?: readonly ExportFile[];
}): ExportWarning[] {
  const warnings = new Map<string, ExportWarning>();
  const warn = (id: string, label: string, intro: string, signals: ReadonlySet<Signal>) => {
    if (signals.size > 0) warnings.set(id, { id, label, detail: describeSignals(intro, signals) });
  };
  for (const [key, value] of Object.entries(ensurePlainObject(input.opencode))) {
    const { id, label, intro } = CONFIG_SECTION_METADATA.get(key) ?? {
      id: `config-${key}`,
      label: formatSectionLabel(key),
      intro: `Contains secret-like ${key} config`,
    };
    warn(id, label, intro, collectSignals(value));
  }
  for (const file of input.files ?? []) {
    const path = file.path.trim();
    if (!isScanned(file)) continue;
    warn(`portable-file:${path}`, path, "Contains secret-like file content", collectSignals(file.content));
  }
  return [...warnings.values()];
}

/** Returns copies without the content that causes warnings. The input is not changed. */
export function stripSensitiveWorkspaceExportData<File extends ExportFile>(input: {
  opencode?: unknown;
  files?: readonly File[];
}): { opencode: JsonRecord; files: File[] } {
  const files = (input.files ?? []).filter(
    (file) => !isScanned(file) || collectSignals(file.content).size === 0,
  );
  return {
    opencode: stripMembers(ensurePlainObject(input.opencode), (_key, value) => sanitizeValue(value)),
    files: files.map((file) => structuredClone(file)),
  };
}

/** What stands around words in Markdown: signs of code, of bold words and of a table's cells. */
const BETWEEN_WORDS = /[`*| ]+/g;
/** Words that announce a key, and signs before one: in a header, an entry of JSON or YAML, or after an option. */
const ANNOUNCES_KEY =
  /(?:\b(?:bearer|basic|(?:api|access|secret) key ?[:=]?) | (?:-u|--user) [^\s:]+:)(?=[\w~+/.-]{16})/gi;
const BEFORE_KEY = /(?:["']? ?[:=] ?["']?| )(?=[\w~+/.-]{16})/g;
/**
 * Matches a long word with digits between letters, or with small and capital letters in turn. Names and paths have their
 * digits at the end of a part, as in "s3/v2". A word that is cut short, as in "sk-api03-...", is no key either, nor is
 * the name of a function, which a bracket follows.
 */
const KEY =
  /(?:^|[\s:="'\\])(?![./~]|[\w~+/.-]*(?:\.\.|\())(?=[\w~+/.-]*(?:[a-zA-Z]\d+[a-zA-Z]|[a-z][A-Z][a-z][A-Z]))[\w~+/.-]{16}/;

/** Whether a text for the agent holds a key, and doesn't only speak of one or stand for it, as "$TOKEN" does. */
export function holdsKey(text: string): boolean {
  let isFound = false;
  const note = (secret: string) => {
    isFound ||= !/^[$<({%[]/.test(secret) && KEY.test(secret);
    return false;
  };
  // Write every key like a variable's value, which the search knows.
  const words = text.replace(BETWEEN_WORDS, " ");
  const assigned = words.replace(ANNOUNCES_KEY, " token=").replace(BEFORE_KEY, "=");
  redactSecretShapes(assigned, "", note);
  return isFound;
}

/** Removes session ids, which mean nothing on another machine. */
export function sanitizeTidewellTemplateConfig(config: unknown): JsonRecord {
  const copy = structuredClone(ensurePlainObject(config));
  const { blueprint } = copy;
  if (!isRecord(blueprint) || !isRecord(blueprint.materialized)) return copy;
  delete blueprint.materialized.sessions;
  if (isEmpty(blueprint.materialized)) delete blueprint.materialized;
  return copy;
}

function isScanned(file: ExportFile): boolean {
  const path = file.path.trim();
  return PORTABLE_FILE_PREFIXES.some((prefix) => path.startsWith(prefix));
}

/** Collects the signals in the order in which they are found. */
function collectSignals(value: unknown, key?: string, found = new Set<Signal>()): Set<Signal> {
  if (key !== undefined) for (const signal of detectSensitiveKeySignals(key, value)) found.add(signal);
  if (typeof value === "string") {
    for (const signal of detectSensitiveStringSignals(value)) found.add(signal);
  } else if (Array.isArray(value)) {
    for (const element of value) collectSignals(element, undefined, found);
  } else if (isRecord(value)) {
    for (const [name, member] of Object.entries(value)) collectSignals(member, name, found);
  }
  return found;
}

const MAX_NAMED_SIGNALS = 4;

function describeSignals(intro: string, signals: ReadonlySet<Signal>): string {
  const named = [...signals].slice(0, MAX_NAMED_SIGNALS).join(", ");
  return `${intro}: ${named}${signals.size > MAX_NAMED_SIGNALS ? ", ..." : ""}.`;
}

function formatSectionLabel(key: string): string {
  const words = key.replace(/([a-z0-9])([A-Z])/g, "$1 $2").replace(/[-_]+/g, " ");
  return words.charAt(0).toUpperCase() + words.slice(1);
}

/** Returns a copy without suspicious content, or undefined if all of it is suspicious. */
function sanitizeValue(value: unknown, key?: string): unknown {
  if (key !== undefined && detectSensitiveKeySignals(key, value).length > 0) return undefined;
  if (typeof value === "string") {
    return detectSensitiveStringSignals(value).length > 0 ? undefined : value;
  }
  if (Array.isArray(value)) {
    const kept = value.filter((_element, index) => !isCredentialArgument(value, index));
    return kept.map((element) => sanitizeValue(element)).filter((element) => element !== undefined);
  }
  return isRecord(value) ? stripMembers(value, (name, member) => sanitizeValue(member, name)) : value;
}

/**
 * Whether the argument is a credential, by an option such as "--token" before it. Once that option is removed, nobody
 * could tell any more.
 */
function isCredentialArgument(list: readonly unknown[], index: number): boolean {
  const argument = list[index];
  const isValue = typeof argument === "string" && !argument.startsWith("-");
  return isValue && followsCredentialOption(list, index);
}

function stripMembers(object: JsonRecord, strip: (key: string, value: unknown) => unknown): JsonRecord {
  return Object.fromEntries(
    Object.entries(object)
      .map(([key, value]) => [key, strip(key, value)] as const)
      .filter(([, value]) => value !== undefined && !isEmpty(value)),
  );
}

function isEmpty(value: unknown): boolean {
  return typeof value === "object" && value !== null && Object.keys(value).length === 0;
}
