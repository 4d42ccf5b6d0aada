// JSON helpers of the broker. They copy and measure values, and write equal values as equal texts.
import { errorMessage } from "@tidewell/base/errors.ts";
import { WebMcpBrokerError } from "./failure.ts";

/** Writes the keys in order. `execute.js` of the page scripts must write the same text in the page. */
export function stableStringify(value: unknown): string {
  return JSON.stringify(sorted(value));
}

function sorted(value: unknown): unknown {
  if (typeof value !== "object" || value === null) return value;
  if (Array.isArray(value)) return value.map(sorted);
  const entries = Object.entries(value).sort(([one], [other]) => (one < other ? -1 : 1));
  return Object.fromEntries(entries.map(([key, inner]) => [key, sorted(inner)]));
}

export function cloneJson(value: unknown, label: string): unknown {
  let text: string | undefined;
  try {
    text = JSON.stringify(value);
  } catch (error) {
    throw new WebMcpBrokerError("invalid_site_tool", `${label} is not valid JSON: ${errorMessage(error)}`);
  }
  if (text === undefined) {
    throw new WebMcpBrokerError("invalid_site_tool", `${label} is not JSON serializable.`);
  }
  return JSON.parse(text);
}

export function jsonBytes(value: unknown): number {
  return Buffer.byteLength(JSON.stringify(value));
}
