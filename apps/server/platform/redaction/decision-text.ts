// What a person reads before they decide on it. Whoever wrote it knows what looks like a credential, and could have a
// command hidden as one: a blank covers a single word only, and one that starts nothing.
import { parseJsonc } from "@tidewell/base/jsonc-text.ts";
import { isRecord } from "@tidewell/base/values.ts";
import { isCredentialName, type MayHide, redactSecretShapes } from "./secret-shapes.ts";

const REDACTED = "[REDACTED]";

/** No shell takes it for more than one word. */
const isOneWord: MayHide = (text) => /^[\w.~+/=:@%-]+$/.test(text);

/** The token is long: after "A=bearer" a shell would start a shorter word as a program. */
const BEARER = /\b((?:bearer|basic)[ \t]+)[\w~+=-]{20,}/gi;

export function textForDecision(text: string): string {
  return redactSecretShapes(text.replace(BEARER, `$1${REDACTED}`), REDACTED, isOneWord);
}

/** The arguments of a command are never taken for credentials because of what stands before them. */
export function settingsForDecision(value: unknown): unknown {
  if (typeof value === "string") return textForDecision(value);
  if (Array.isArray(value)) return value.map(settingsForDecision);
  if (!isRecord(value)) return value;
  return withEntries(value, (key, item) =>
    key === "headers" && isRecord(item)
      ? withEntries(item, (_name, header) => hidden(header))
      : isCredentialName(key)
        ? hidden(item)
        : settingsForDecision(item),
  );
}

/** The text of a configuration file, and its settings where it can be read. */
export function configForDecision(config: string): { text: string; value?: unknown } {
  const { root, value } = parseJsonc(config);
  if (!root) return { text: textForDecision(config) };
  const shown = settingsForDecision(value);
  return { text: JSON.stringify(shown, null, 2), value: shown };
}

/** Rules for tools may stand under any name. */
const RULES = new Set(["allow", "ask", "deny"]);

function hidden(value: unknown): unknown {
  const isHidden = typeof value === "string" && isOneWord(value) && !RULES.has(value);
  return isHidden ? REDACTED : settingsForDecision(value);
}

/** Unlike an assignment, fromEntries keeps a key such as "__proto__". */
function withEntries(record: object, change: (key: string, value: unknown) => unknown) {
  return Object.fromEntries(Object.entries(record).map(([key, value]) => [key, change(key, value)]));
}
