// Checks settings against the schema that the engine publishes. Unlike a general validator, this one lets unknown keys
// through, as the engine does. It also tells which kind of entry was meant, and doesn't slow down the start.
import { readFileSync } from "node:fs";
import { isRecord, type JsonRecord, parseJsonOrNothing, textsIn } from "@tidewell/base/values.ts";

export interface Mistake {
  /** The path of keys to the value that is wrong or missing. */
  keys: string[];
  /** Completes a sentence that begins with the key. */
  reason: string;
  /** The path to the least that must be left out. If an entry can't do without the wrong member, this is the entry. */
  part: string[];
}

const PUBLISHED = new URL(
  import.meta.url.endsWith(".ts") ? "../../../../dist/engine-settings.json" : "engine-settings.json",
  import.meta.url,
);

let schemas: JsonRecord | undefined;

/** Returns no mistakes if the build had no engine to ask for the schema. */
export function mistakesIn(settings: unknown): Mistake[] {
  schemas ??= readPublished();
  return look(settings, schemas.Config);
}

function readPublished(): JsonRecord {
  try {
    const published = parseJsonOrNothing(readFileSync(PUBLISHED, "utf8"));
    return isRecord(published) && isRecord(published.schemas) ? published.schemas : {};
  } catch {
    return {};
  }
}

const TYPES: Record<string, { is: (value: unknown) => boolean; words: string }> = {
  string: { is: (value) => typeof value === "string", words: "a text" },
  number: { is: (value) => typeof value === "number", words: "a number" },
  integer: { is: Number.isInteger, words: "a whole number" },
  boolean: { is: (value) => typeof value === "boolean", words: "true or false" },
  array: { is: Array.isArray, words: "a list" },
  object: { is: isRecord, words: "a group of settings in { }" },
};

/** Checks a value, no deeper than the schema goes. */
function look(value: unknown, description: unknown): Mistake[] {
  const schema = resolved(description);
  if (Array.isArray(schema.anyOf)) return closestOf(value, schema.anyOf);
  const type = TYPES[String(schema.type)];
  if (type && !type.is(value)) return [wrong(`must be ${type.words}`)];
  if (Array.isArray(schema.enum) && !schema.enum.includes(value)) {
    return [wrong(`must be ${schema.enum.map((one) => JSON.stringify(one)).join(" or ")}`)];
  }
  if (typeof value === "string") return lookAtText(value, schema);
  if (typeof value === "number") return lookAtNumber(value, schema);
  if (Array.isArray(value)) return lookAtList(value, schema);
  return isRecord(value) ? lookAtMembers(value, schema) : [];
}

function resolved(description: unknown): JsonRecord {
  if (!isRecord(description)) return {};
  if (typeof description.$ref !== "string") return description;
  return resolved(schemas?.[description.$ref.split("/").at(-1) ?? ""]);
}

/**
 * Finds the mistakes in a value that may be one of several kinds of entries. The author has most likely meant the kind
 * that knows most of the value's keys.
 */
function closestOf(value: unknown, kinds: readonly unknown[]): Mistake[] {
  const tries = kinds.map((kind) => ({ mistakes: look(value, kind), known: knownBy(resolved(kind), value) }));
  const closest = Math.max(...tries.map(({ known }) => known));
  const best = tries.filter(({ known }) => known === closest).map(({ mistakes }) => mistakes);
  // If no kind fits the value at all, name everything that it could have been.
  const reasons = best.map(([first]) => (first?.keys.length === 0 ? first.reason : undefined));
  if (reasons.every((reason) => reason !== undefined)) {
    return [wrong([...new Set(reasons)].join(" or ").replaceAll(" or must be ", " or "))];
  }
  return best.reduce((least, mistakes) => (mistakes.length < least.length ? mistakes : least));
}

function knownBy({ type, properties }: JsonRecord, value: unknown): number {
  if (!TYPES[String(type)]?.is(value)) return 0;
  const known = isRecord(properties) && isRecord(value) ? properties : {};
  return 1 + Object.keys(known).filter((key) => isRecord(value) && Object.hasOwn(value, key)).length;
}

function lookAtText(value: string, { pattern }: JsonRecord): Mistake[] {
  const fits = typeof pattern !== "string" || new RegExp(pattern, "u").test(value);
  return fits ? [] : [wrong(`must look like ${pattern}`)];
}

function lookAtNumber(value: number, schema: JsonRecord): Mistake[] {
  const { minimum, exclusiveMinimum, maximum } = schema;
  if (typeof exclusiveMinimum === "number" && value <= exclusiveMinimum) {
    return [wrong(`must be above ${exclusiveMinimum}`)];
  }
  if (typeof minimum === "number" && value < minimum) return [wrong(`must be ${minimum} or more`)];
  return typeof maximum === "number" && value > maximum ? [wrong(`must be ${maximum} or less`)] : [];
}

function lookAtList(list: readonly unknown[], { items, prefixItems, minItems }: JsonRecord): Mistake[] {
  const places = Array.isArray(prefixItems) ? prefixItems : [];
  if (typeof minItems === "number" && list.length < minItems) return [wrong(`must have ${minItems} parts`)];
  return list.flatMap((item, n) => {
    const isFixed = n < places.length;
    return look(item, isFixed ? places[n] : items).map((mistake) => below(String(n), mistake, isFixed));
  });
}

function lookAtMembers(record: JsonRecord, schema: JsonRecord): Mistake[] {
  const members = isRecord(schema.properties) ? schema.properties : {};
  const required = textsIn(schema.required);
  const missing = required.filter((key) => !Object.hasOwn(record, key));
  return [
    ...missing.map((key) => below(key, wrong("is missing"), true)),
    ...Object.entries(record).flatMap(([key, value]) => {
      const description = Object.hasOwn(members, key) ? members[key] : schema.additionalProperties;
      return look(value, description).map((mistake) => below(key, mistake, required.includes(key)));
    }),
  ];
}

function wrong(reason: string): Mistake {
  return { keys: [], reason, part: [] };
}

function below(key: string, { keys, reason, part }: Mistake, isNeeded: boolean): Mistake {
  const takesHolder = isNeeded && part.length === 0;
  return { keys: [key, ...keys], reason, part: takesHolder ? [] : [key, ...part] };
}
