// Everything the development cloud knows: one JSON document, out of which every answer is made.
import { readFileSync } from "node:fs";
import { parse } from "yaml";

/** What `state.yaml` holds, for a cloud at that address. */
export function initialState(origin) {
  const text = readFileSync(new URL("state.yaml", import.meta.url), "utf8");
  // Parts that the file mentions twice must not stay one object.
  return JSON.parse(JSON.stringify(parse(text.replaceAll("$origin", origin))));
}

/** JSON Merge Patch (RFC 7396) in place. */
export function merge(target, patch) {
  for (const [key, value] of Object.entries(patch)) {
    if (value === null) delete target[key];
    else if (!isRecord(value)) put(target, key, structuredClone(value));
    else put(target, key, merge(isRecord(own(target, key)) ? target[key] : {}, value));
  }
  return target;
}

// Names come from outside, and each may be one that every object has.
export const own = (record, key) => (Object.hasOwn(record ?? {}, key) ? record[key] : undefined);
export const put = (record, key, value) =>
  Object.defineProperty(record, key, { value, enumerable: true, writable: true, configurable: true });

const isRecord = (value) => typeof value === "object" && value !== null && !Array.isArray(value);
