// What a reader who can't change anything sees of settings. In the entry of a program or server any text may be a
// secret, whatever it is called. So only what can hold none is shown, besides the names of headers and variables.

import { parseUrl } from "@tidewell/base/http-url.ts";
import { parseJsonc } from "@tidewell/base/jsonc-text.ts";
import { isRecord } from "@tidewell/base/values.ts";
import { REDACTED, redactManagedRuntimeConfigContent, redactManagedRuntimeValue } from "./redaction.ts";

/** Sections with programs and servers, each under its name. */
const SECTIONS = new Set(["formatter", "lsp", "mcp"]);

const asIs = (value: unknown) => value;

/** The members of an entry that are shown. All others are left out, such as the reason why a server failed. */
const MEMBERS = new Map<string, (value: unknown) => unknown>([
  ["type", asIs],
  ["status", asIs],
  ["enabled", asIs],
  ["disabled", asIs],
  ["timeout", asIs],
  ["command", (words) => (Array.isArray(words) ? words.slice(0, 1).map(programName) : REDACTED)],
  ["url", (url) => addressOnly(url)],
  ["environment", namesOnly],
  ["env", namesOnly],
  ["headers", namesOnly],
  ["oauth", namesOnly],
]);

/** Returns a copy to be shown. `path` tells where the value stands in the configuration. */
export function settingsForViewers(value: unknown, path: readonly string[] = []): unknown {
  return redactManagedRuntimeValue(withoutEntryTexts(value, path), path);
}

/** Like `settingsForViewers`, for the text of a configuration file. */
export function settingsTextForViewers(text: string): string {
  const { root, value } = parseJsonc(text);
  return root ? JSON.stringify(settingsForViewers(value), null, 2) : redactManagedRuntimeConfigContent(text);
}

function withoutEntryTexts(value: unknown, path: readonly string[]): unknown {
  const [section = ""] = path;
  if (path.length === 2 && SECTIONS.has(section))
    return isRecord(value) ? shownEntry(value) : namesOnly(value);
  if (typeof value === "string") return /^\s*[\w+.-]+:\/\//.test(value) ? addressOnly(value, value) : value;
  if (Array.isArray(value)) return value.map((item, at) => withoutEntryTexts(item, [...path, `${at}`]));
  if (!isRecord(value)) return value;
  const members = Object.entries(value);
  return Object.fromEntries(members.map(([key, item]) => [key, withoutEntryTexts(item, [...path, key])]));
}

function shownEntry(entry: object): unknown {
  const members = Object.entries(entry).filter(([name, value]) => MEMBERS.has(name) && value !== undefined);
  return Object.fromEntries(members.map(([name, value]) => [name, MEMBERS.get(name)?.(value)]));
}

/** A blank or "=" means that somebody has written arguments or variables into the same text. */
function programName(program: unknown): string {
  return (typeof program === "string" && /^(?:[^\s=]*[\\/])?([^\s=\\/]+)$/.exec(program)?.[1]) || REDACTED;
}

/** `unread` is shown if the text is no address. */
function addressOnly(text: unknown, unread = REDACTED): unknown {
  const url = parseUrl(text);
  if (!url) return unread;
  const { username, password, search, hash } = url;
  if (!(username || password || search || hash)) return text;
  return Object.assign(url, { username: "", password: "", search: "", hash: "" }).href;
}

function namesOnly(value: unknown): unknown {
  if (typeof value === "boolean") return value;
  return isRecord(value) ? Object.fromEntries(Object.keys(value).map((name) => [name, REDACTED])) : REDACTED;
}
