// Makes digests of MCP entries. Equal entries have equal digests, whatever the order of their keys.
import { hashToken } from "@tidewell/base/digests.ts";
import { isRecord } from "@tidewell/base/values.ts";

const MAX_DEPTH = 32;
const MAX_NODES = 10_000;

/** Returns null for a value that is too deep, too large or not a tree. Such an entry never counts as known. */
export function mcpRegistrationFingerprint(mcpConfig: unknown): string | null {
  try {
    return isBoundedTree(mcpConfig) ? hashToken(stableText(mcpConfig)) : null;
  } catch {
    return null;
  }
}

function isBoundedTree(root: unknown): boolean {
  const seen = new Set<object>();
  const pending = [{ value: root, depth: 0 }];
  let nodes = 0;
  for (let next = pending.pop(); next; next = pending.pop()) {
    const { value, depth } = next;
    nodes += 1;
    if (nodes > MAX_NODES || depth > MAX_DEPTH) return false;
    if (typeof value !== "object" || value === null) continue;
    if (seen.has(value)) return false;
    seen.add(value);
    for (const child of Object.values(value)) pending.push({ value: child, depth: depth + 1 });
  }
  return true;
}

export function stableText(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(stableText).join(",")}]`;
  if (!isRecord(value)) return JSON.stringify(value) ?? "null";
  const members = Object.keys(value)
    .sort()
    .map((key) => `${JSON.stringify(key)}:${stableText(value[key])}`);
  return `{${members.join(",")}}`;
}
