// The whole state of the development cloud: one JSON document, from which every answer is made.
import { readFileSync } from "node:fs";
import { parse } from "yaml";

/** Returns the content of `state.yaml` for a cloud at this address. */
export function initialState(origin) {
  const text = readFileSync(new URL("state.yaml", import.meta.url), "utf8");
  // Copied through JSON: YAML aliases would otherwise share one object.
  return JSON.parse(JSON.stringify(parse(text.replaceAll("$origin", origin))));
}

/** Applies a JSON Merge Patch (RFC 7396) in place. */
export function merge(target, patch) {
  for (const [key, value] of Object.entries(patch)) {
    if (value === null) delete target[key];
    else if (!isRecord(value)) put(target, key, structuredClone(value));
    else put(target, key, merge(isRecord(own(target, key)) ? target[key] : {}, value));
  }
  return target;
}

// Read and write members by names from outside, which may equal those of inherited members.
export const own = (record, key) => (Object.hasOwn(record ?? {}, key) ? record[key] : undefined);
export const put = (record, key, value) =>
  Object.defineProperty(record, key, { value, enumerable: true, writable: true, configurable: true });

const isRecord = (value) => typeof value === "object" && value !== null && !Array.isArray(value);
