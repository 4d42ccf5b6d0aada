// Prepares the engine's configuration to be shown, with every credential hidden.

import { parseJsonc } from "@tidewell/base/jsonc-text.ts";
import { isRecord } from "@tidewell/base/values.ts";
import { isCredentialName, redactSecretShapes } from "./secret-shapes.ts";

export const REDACTED = "[redacted]";

/** Maps in which any name may stand for a credential. */
const SECRET_MAPS = new Set(["headers", "environment"]);

/** Lists of a program's arguments. */
const PROGRAMS = new Set(["command", "args"]);

/** Sections whose keys are names that people chose, such as "github-token", not names of settings. */
const NAMED_SECTIONS = new Set(["agent", "command", "formatter", "lsp", "mcp", "mode", "provider"]);

/** Values of permission rules, which never are credentials. A rule may have any name. */
export const PERMISSIONS = new Set(["allow", "ask", "deny"]);

/** Returns a copy without credentials. `path` tells where the value stands in the configuration. */
export function redactManagedRuntimeValue(
  value: unknown,
  path: readonly string[] = [],
  insideMcpHeaders = false,
): unknown {
  return redact(value, path, insideMcpHeaders ? "all" : "none");
}

/** Returns the texts that differ in the copy without credentials. */
export function credentialTexts(value: unknown, shown = redactManagedRuntimeValue(value)): string[] {
  if (typeof value === "string") return value === shown ? [] : [value];
  if (typeof value !== "object" || value === null) return [];
  const copies = Object.values(shown ?? {});
  return Object.values(value).flatMap((item, index) => credentialTexts(item, copies[index] ?? null));
}

/** Returns the configuration's text without credentials and comments: people keep old keys in comments. */
export function redactManagedRuntimeConfigContent(text: string): string {
  const { root, value } = parseJsonc(text);
  return root ? JSON.stringify(redactManagedRuntimeValue(value), null, 2) : redactUnparsed(text);
}

export function redactBearerTokens(text: string): string {
  return text.replace(/Bearer\s+\S+/g, `Bearer ${REDACTED}`);
}

/** Which texts below a key are hidden. */
type Hiding = "none" | "credentials" | "all";

function redact(value: unknown, path: readonly string[], hiding: Hiding): unknown {
  if (typeof value === "string") return redactAddress(redactText(value, hiding));
  if (Array.isArray(value)) {
    const isProgram = PROGRAMS.has(path.at(-1) ?? "");
    return value.map((item, index) => {
      const shown = isProgram && typeof item === "string" ? withoutVariables(item) : item;
      const hidden = hiding === "none" && followsCredentialOption(value, index) ? "all" : hiding;
      return redact(shown, [...path, String(index)], hidden);
    });
  }
  if (!isRecord(value)) return value;
  // Unlike an assignment, fromEntries keeps a key such as "__proto__".
  return Object.fromEntries(
    Object.entries(value).map(([key, item]) => [
      redactBearerTokens(key),
      redact(item, [...path, key], hidingBelow(key, path, hiding)),
    ]),
  );
}

function hidingBelow(key: string, path: readonly string[], hiding: Hiding): Hiding {
  if (hiding === "all") return "all";
  const isChosenName = path.length === 1 && NAMED_SECTIONS.has(path[0] ?? "");
  if (isChosenName) return hiding;
  if (SECRET_MAPS.has(key.toLowerCase())) return "all";
  // "key" counts too: the engine lists each provider with its "key".
  return key === "key" || isCredentialName(key) ? "credentials" : hiding;
}

function redactText(text: string, hiding: Hiding): string {
  if (hiding === "all" || (hiding === "credentials" && !PERMISSIONS.has(text))) return REDACTED;
  return redactHeaderLine(redactSecretShapes(redactBearerTokens(text), REDACTED));
}

/**
 * Matches each change between small letters, capitals and digits. A key is full of changes, unlike a name that people
 * chose, such as "google-workspace-2024". The signs behind a "%" don't count.
 */
const CHANGES = /(?<!%)(?:[a-z](?=[A-Z\d])|[A-Z](?=\d)|\d(?=[A-Za-z]))/g;
const MAX_CHANGES = 3;

/** The beginning of the addresses by which an engine reaches this server's own gateway. They contain ids, and no keys. */
const GATEWAY = /^http:\/\/127\.0\.0\.1:\d+\/mcp\/managed\//;

/** Hides keys in the path of an address. At some services, whoever knows the address of an MCP server may use it. */
function redactAddress(url: string): string {
  if (GATEWAY.test(url)) return url;
  return url.replace(/(?<=^\w+:\/\/[^/?#]*\/)[^?#]+/, (path) =>
    path.replace(/[^/]+/g, (name) => ((name.match(CHANGES)?.length ?? 0) > MAX_CHANGES ? REDACTED : name)),
  );
}

/**
 * Hides the value in a text that is a single header, such as "X-Api-Key: …". Commands of local tools contain such
 * texts.
 */
function redactHeaderLine(text: string): string {
  const [found, start, name = ""] = /^(([\w-]+):\s*)(?:Basic\s+)?\S+$/i.exec(text) ?? [];
  return found && isCredentialName(name) ? `${start}${REDACTED}` : text;
}

/**
 * Hides what a program's argument sets a variable to, as in "env NAME=value" or "docker run -e NAME=value". Like those in
 * `environment`, it may be any credential. In a line for a shell, only the shell knows where the value ends, so all that
 * follows is hidden.
 */
function withoutVariables(argument: string): string {
  return argument.replace(/((?:^-e|^|[^\w.?&-])\w+=).*/s, `$1${REDACTED}`);
}

/** Whether the entry is the value of an option such as "--token" before it. */
export function followsCredentialOption(list: readonly unknown[], index: number): boolean {
  const before = list[index - 1];
  return typeof before === "string" && /^--?[\w-]+$/.test(before) && isCredentialName(before);
}

/**
 * Hides nearly everything in a broken file. Such a file doesn't show which value is a credential, nor where a text or a
 * comment ends. Only clear keys and the signs between the values stay.
 */
function redactUnparsed(text: string): string {
  const isProse = !/["':=]|\/[/*]/.test(text);
  if (isProse) return redactBearerTokens(text);
  return text.replace(
    /("[\w$-]+"\s*:)|[^\s{}[\],]+(?:[ \t]+[^\s{}[\],]+)*/g,
    (_found, key: string | undefined) => key ?? REDACTED,
  );
}
