// Checks the schema that a site gives for the input of its tool. The site may be hostile: none of its patterns is ever
// compiled here, and no schema may cost more than it seems to.
import { runInNewContext } from "node:vm";
import { errorCode, errorMessage } from "@tidewell/base/errors.ts";
import { isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import { Ajv2020, type Options } from "ajv/dist/2020.js";
import { WebMcpBrokerError } from "./failure.ts";
import { cloneJson, jsonBytes } from "./json.ts";

const MAX_SCHEMA_BYTES = 64 * 1024;
const MAX_SCHEMA_DEPTH = 32;
const MAX_SCHEMA_NODES = 5_000;
const MAX_CHECK_MS = 2_000;
/** Limit for the description of an input's faults, which can be thousands. */
const MAX_DETAILS = 4_000;

const UNSUPPORTED = ["pattern", "patternProperties", "format"];
const NAMED_SCHEMAS = ["$defs", "definitions", "properties", "dependentSchemas", "dependencies"];
const SCHEMAS = [
  ...["additionalProperties", "unevaluatedProperties", "propertyNames", "items", "additionalItems"],
  ...["unevaluatedItems", "contains", "not", "if", "then", "else", "allOf", "anyOf", "oneOf", "prefixItems"],
];
/** Keywords whose schemas look at the same value once more, not at a part of it. */
const IN_PLACE = new Set([
  ...["dependentSchemas", "dependencies", "not", "if", "then", "else", "allOf", "anyOf", "oneOf"],
]);

const OPTIONS: Options = { allErrors: true, strict: false, logger: false };
const metaSchema = new Ajv2020({ ...OPTIONS, allErrors: false });

export type SiteSchema = JsonRecord | boolean;

/** Returns a copy of the schema, once it has passed every check that doesn't run it. */
export function checkedSchema(raw: unknown): SiteSchema {
  const schema = cloneJson(raw, "The site tool input schema");
  if (jsonBytes(schema) > MAX_SCHEMA_BYTES) throw refused("is too large.");
  assertSimple(schema);
  if (typeof schema === "boolean") return schema;
  if (!isRecord(schema)) throw invalid("schema must be object or boolean");
  assertBounded(schemaPositions(schema));
  if (!isValidSchema(schema)) throw invalid(metaSchema.errorsText(metaSchema.errors, { dataVar: "schema" }));
  return schema;
}

const VERSION = /^https?:\/\/json-schema\.org\/draft(?:-0[67]|\/20\d\d-\d\d)\/schema#?$/;

/** Removes the version that generators write into a schema. Those listed above mean the same as the one used here. */
function withoutVersion(schema: SiteSchema): SiteSchema {
  if (!isRecord(schema) || !VERSION.test(String(schema.$schema))) return schema;
  const { $schema: _, ...rest } = schema;
  return rest;
}

/** Fails with a description of what is wrong with the input. */
export function assertInput(schema: SiteSchema, input: unknown): void {
  let details = "";
  const check = () => {
    // Make a new validator each time, as it remembers the names that a site gives to schemas.
    const ajv = new Ajv2020({ ...OPTIONS, meta: false, validateSchema: false });
    let validate: ReturnType<typeof ajv.compile>;
    try {
      validate = ajv.compile(withoutVersion(schema));
    } catch (error) {
      throw invalid(errorMessage(error));
    }
    if (!validate(input)) details = ajv.errorsText(validate.errors, { separator: "; ", dataVar: "input" });
  };
  try {
    // A hostile schema can make its check last for years. Only the timeout of `vm` can stop code on this thread.
    runInNewContext("check()", { check }, { timeout: MAX_CHECK_MS });
  } catch (error) {
    if (errorCode(error) !== "ERR_SCRIPT_EXECUTION_TIMEOUT") throw error;
    details = "checking it takes too long";
  }
  if (!details) return;
  const shown = details.length > MAX_DETAILS ? `${details.slice(0, MAX_DETAILS)}…` : details;
  throw new WebMcpBrokerError("invalid_input", `WebMCP tool input does not match the site schema: ${shown}`);
}

function isValidSchema(schema: JsonRecord): boolean {
  try {
    return metaSchema.validateSchema(withoutVersion(schema)) === true;
  } catch (error) {
    // Fails if the schema names another version of JSON Schema.
    throw invalid(errorMessage(error));
  }
}

function assertSimple(schema: unknown): void {
  const stack = [{ value: schema, depth: 0 }];
  let count = 0;
  for (let next = stack.pop(); next; next = stack.pop()) {
    const { value, depth } = next;
    if (++count > MAX_SCHEMA_NODES) throw refused("is too complex.");
    if (depth > MAX_SCHEMA_DEPTH) throw refused("is nested too deeply.");
    if (typeof value !== "object" || value === null) continue;
    for (const inner of Object.values(value)) stack.push({ value: inner, depth: depth + 1 });
  }
}

interface Position {
  schema: JsonRecord;
  /** Schemas that this one applies to the same value. */
  inPlace: JsonRecord[];
}

/**
 * Returns every place where a schema stands, and fails on keywords that could do harm. All else in a schema is data.
 */
function schemaPositions(root: JsonRecord): Position[] {
  const positions: Position[] = [];
  /** `base` is the schema that "#" refers to. */
  const stack = [{ schema: root, base: root }];
  for (let next = stack.pop(); next; next = stack.pop()) {
    const { schema } = next;
    const base = typeof schema.$id === "string" ? schema : next.base;
    assertKeywords(schema);
    const inPlace = "$ref" in schema ? [definitionOf(String(schema.$ref), base)].filter(isRecord) : [];
    for (const [keyword, inner] of innerSchemas(schema)) {
      stack.push({ schema: inner, base });
      if (IN_PLACE.has(keyword)) inPlace.push(inner);
    }
    positions.push({ schema, inPlace });
  }
  return positions;
}

function innerSchemas(schema: JsonRecord): [keyword: string, inner: JsonRecord][] {
  const named = NAMED_SCHEMAS.flatMap((keyword) => {
    const schemas = schema[keyword];
    return isRecord(schemas) ? Object.values(schemas).map((inner) => [keyword, inner] as const) : [];
  });
  const listed = SCHEMAS.flatMap((keyword) =>
    [schema[keyword]].flat().map((inner) => [keyword, inner] as const),
  );
  return [...named, ...listed].flatMap(([keyword, inner]) => (isRecord(inner) ? [[keyword, inner]] : []));
}

function assertKeywords(schema: JsonRecord): void {
  const keyword = UNSUPPORTED.find((name) => Object.hasOwn(schema, name));
  if (keyword) {
    throw unsupported(`uses unsupported keyword: ${keyword}. Regex and format validation are not supported.`);
  }
  const { $ref } = schema;
  const isLocal = $ref === undefined || (typeof $ref === "string" && LOCAL_REFERENCE.test($ref));
  if (!isLocal || Object.hasOwn(schema, "$dynamicRef")) {
    throw unsupported("only supports references to named local $defs or definitions.");
  }
  // An asynchronous check returns a promise, which would count as valid.
  if (Object.hasOwn(schema, "$async")) throw invalid("$async is not supported");
}

const LOCAL_REFERENCE = /^#\/(\$defs|definitions)\/([^/%]+)$/;

function definitionOf(reference: string, base: JsonRecord): unknown {
  const [, group = "", name = ""] = LOCAL_REFERENCE.exec(reference) ?? [];
  const key = name.replaceAll("~1", "/").replaceAll("~0", "~");
  const definitions = base[group];
  if (!isRecord(definitions) || !Object.hasOwn(definitions, key)) {
    throw invalid(`can't resolve reference ${reference}`);
  }
  return definitions[key];
}

/**
 * Limits what a schema costs. Definitions that refer to each other twice double the work with each step, and those in a
 * circle never end.
 */
function assertBounded(positions: Position[]): void {
  const inPlace = new Map(positions.map((position) => [position.schema, position.inPlace]));
  const costs = new Map<JsonRecord, number>();
  const costOf = (schema: JsonRecord): number => {
    const known = costs.get(schema);
    if (known !== undefined) return known;
    // Until its cost is known, a schema counts as endless: if it is met again, it leads back to itself.
    costs.set(schema, Infinity);
    let cost = 1;
    for (const inner of inPlace.get(schema) ?? []) cost += costOf(inner);
    costs.set(schema, cost);
    return cost;
  };
  if (positions.some(({ schema }) => costOf(schema) > MAX_SCHEMA_NODES)) throw refused("is too complex.");
}

function refused(fault: string): WebMcpBrokerError {
  return new WebMcpBrokerError("invalid_site_tool", `The site tool input schema ${fault}`);
}

function invalid(reason: string): WebMcpBrokerError {
  return refused(`is invalid: ${reason}`);
}

function unsupported(fault: string): WebMcpBrokerError {
  return new WebMcpBrokerError("unsupported_schema", `The site tool input schema ${fault}`);
}
