// The engine's configuration as it may be shown: with every credential hidden.

import { parseJsonc } from "@tidewell/base/jsonc-text.ts";
import { isRecord } from "@tidewell/base/values.ts";
import { isCredentialName, redactSecretShapes } from "./secret-shapes.ts";

const REDACTED = "[redacted]";

/** In these maps any name may stand for a credential. */
const SECRET_MAPS = new Set(["headers", "environment"]);

/** Keys directly below these are names that people chose ("github-token"), not names of settings. */
const NAMED_SECTIONS = new Set(["agent", "command", "formatter", "lsp", "mcp", "mode", "provider"]);

/** Permission rules may stand under any pattern, and their values tell nothing. */
const PERMISSIONS = new Set(["allow", "ask", "deny"]);

/** A copy without credentials; `path` is where the value stands in the configuration. */
export function redactManagedRuntimeValue(
  value: unknown,
  path: readonly string[] = [],
  insideMcpHeaders = false,
): unknown {
  return redact(value, path, insideMcpHeaders ? "all" : "none");
}

/** The texts that its copy without credentials does not show as they are. */
export function credentialTexts(value: unknown, shown = redactManagedRuntimeValue(value)): string[] {
  if (typeof value === "string") return value === shown ? [] : [value];
  if (typeof value !== "object" || value === null) return [];
  const copies = Object.values(shown ?? {});
  return Object.values(value).flatMap((item, index) => credentialTexts(item, copies[index] ?? null));
}

/** Comments are left out: people keep old keys in them. */
export function redactManagedRuntimeConfigContent(text: string): string {
  const { root, value } = parseJsonc(text);
  return root ? JSON.stringify(redactManagedRuntimeValue(value), null, 2) : redactUnparsed(text);
}

export function redactBearerTokens(text: string): string {
  return text.replace(/Bearer\s+\S+/g, `Bearer ${REDACTED}`);
}

/** How much of the texts below a key is hidden. */
type Hiding = "none" | "credentials" | "all";

function redact(value: unknown, path: readonly string[], hiding: Hiding): unknown {
  if (typeof value === "string") return redactText(value, hiding);
  if (Array.isArray(value)) {
    return value.map((item, index) => {
      const hidden = hiding === "none" && followsCredentialOption(value, index) ? "all" : hiding;
      return redact(item, [...path, String(index)], hidden);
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
  // The engine lists each provider with its "key".
  return key === "key" || isCredentialName(key) ? "credentials" : hiding;
}

function redactText(text: string, hiding: Hiding): string {
  if (hiding === "all" || (hiding === "credentials" && !PERMISSIONS.has(text))) return REDACTED;
  return redactHeaderLine(redactSecretShapes(redactBearerTokens(text), REDACTED));
}

/** A text that is one header, as in the commands of local tools: X-Api-Key: … */
function redactHeaderLine(text: string): string {
  const [found, start, name = ""] = /^(([\w-]+):\s*)(?:Basic\s+)?\S+$/i.exec(text) ?? [];
  return found && isCredentialName(name) ? `${start}${REDACTED}` : text;
}

/** In a command, "--token" is followed by the token. */
export function followsCredentialOption(list: readonly unknown[], index: number): boolean {
  const before = list[index - 1];
  return typeof before === "string" && /^--?[\w-]+$/.test(before) && isCredentialName(before);
}

/**
 * A broken file does not tell which value is a credential, nor where a text or a comment ends: only what is
 * surely a key, and the signs between the values, stay.
 */
function redactUnparsed(text: string): string {
  const isProse = !/["':=]|\/[/*]/.test(text);
  if (isProse) return redactBearerTokens(text);
  return text.replace(
    /("[\w$-]+"\s*:)|[^\s{}[\],]+(?:[ \t]+[^\s{}[\],]+)*/g,
    (_found, key: string | undefined) => key ?? REDACTED,
  );
}
