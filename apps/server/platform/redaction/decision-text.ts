// Hides credentials in texts on which a person decides. The text's author may have dressed a command up as a
// credential, to have it hidden. So a blank covers only a single word, and never one that starts a program.
import { parseJsonc } from "@tidewell/base/jsonc-text.ts";
import { isRecord } from "@tidewell/base/values.ts";
import { PERMISSIONS } from "./redaction.ts";
import { isCredentialName, type MayHide, redactSecretShapes } from "./secret-shapes.ts";

const REDACTED = "[REDACTED]";

/** Whether every shell takes the text for a single word. */
const isOneWord: MayHide = (text) => /^[\w.~+/=:@%-]+$/.test(text);

/** Matches long tokens only. In "A=bearer rm", a shell would run "rm", so a short word must stay visible. */
const BEARER = /\b((?:bearer|basic)[ \t]+)[\w~+=-]{20,}/gi;

export function textForDecision(text: string): string {
  return redactSecretShapes(text.replace(BEARER, `$1${REDACTED}`), REDACTED, isOneWord);
}

/** Hides credentials in settings. The arguments of a command are never hidden because of the argument before them. */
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

/** Returns the text of a configuration file, and its settings if it can be read. */
export function configForDecision(config: string): { text: string; value?: unknown } {
  const { root, value } = parseJsonc(config);
  if (!root) return { text: textForDecision(config) };
  const shown = settingsForDecision(value);
  return { text: JSON.stringify(shown, null, 2), value: shown };
}

function hidden(value: unknown): unknown {
  const isHidden = typeof value === "string" && isOneWord(value) && !PERMISSIONS.has(value);
  return isHidden ? REDACTED : settingsForDecision(value);
}

/** Changes the values. Unlike an assignment, fromEntries keeps a key such as "__proto__". */
function withEntries(record: object, change: (key: string, value: unknown) => unknown) {
  return Object.fromEntries(Object.entries(record).map(([key, value]) => [key, change(key, value)]));
}
