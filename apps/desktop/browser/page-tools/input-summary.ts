// Sums up the agent's input for the person to read before a site's tool gets it.
import { isRecord } from "@tidewell/base/values.ts";

const MAX_DEPTH = 3;
const MAX_ITEMS = 10;
const MAX_MEMBERS = 30;
const MAX_TEXT = 240;
const MAX_SUMMARY = 2_000;
/**
 * Matches anywhere in a key, so `maxTokens` is hidden too, with everything below it.
 */
const SECRET_KEY = /authorization|cookie|credential|password|secret|token|api.?key/is;

export function summarizeWebMcpInput(input: unknown): string {
  // Cut after serializing, so a long summary may end in the middle of its JSON.
  return shortened(JSON.stringify(summarized(input, 0), null, 2), MAX_SUMMARY);
}

function summarized(value: unknown, depth: number): unknown {
  // The input itself has depth 0. In `{a:{b:{c:{d:1}}}}` the 1 has depth 4 and is replaced, though
  // it is a plain number.
  if (depth > MAX_DEPTH) return "[nested value]";
  if (Array.isArray(value)) return value.slice(0, MAX_ITEMS).map((item) => summarized(item, depth + 1));
  if (isRecord(value)) {
    const members = Object.entries(value).slice(0, MAX_MEMBERS);
    return Object.fromEntries(
      members.map(([key, inner]) => [
        key,
        SECRET_KEY.test(key) ? "[redacted]" : summarized(inner, depth + 1),
      ]),
    );
  }
  return typeof value === "string" ? shortened(value, MAX_TEXT) : value;
}

/**
 * The dots count towards the length: 241 characters at a limit of 240 become 237 and three dots.
 */
function shortened(text: string, length: number): string {
  return text.length > length ? `${text.slice(0, length - 3)}...` : text;
}
