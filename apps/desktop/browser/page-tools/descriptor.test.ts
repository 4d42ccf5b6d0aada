/*
 * Checks how a site's raw tool becomes a descriptor with a digest and a check of inputs, and how
 * an input is shortened for showing it to a person. Small builders make schemas of an exact size,
 * depth or number of steps, so that the cases lie right at the limits: one table holds what is
 * refused, another what is just accepted. Further cases run `assertInput` on accepted schemas,
 * with fitting, unfitting and very costly inputs. The summary is tested on its own and needs no
 * tool.
 */
import { describe, expect, it } from "vitest";
import { sanitizeSiteTool } from "./descriptor.ts";
import { summarizeWebMcpInput } from "./input-summary.ts";

/**
 * Query and fragment are there to show that the descriptor's origin has neither.
 */
const FRAME = { url: "https://shop.test/cart?x#y" };
/**
 * The null title must come out as an empty text, and the control character and outer space must
 * vanish from the description.
 */
const TOOL = { name: "order", title: null, description: "Orders\u0000 it " };

const withSchema = (inputSchema: unknown) => sanitizeSiteTool({ ...TOOL, inputSchema }, FRAME);

/** Makes a schema in which each definition applies the next one twice. */
function doubled(levels: number, apply: (ref: object) => object): object {
  // For two levels this gives d0, which applies d1, which applies d2, and d2 is empty and ends the
  // chain. If each applies the next twice, 30 levels mean 2^30 steps, over a billion, from a
  // schema of few bytes.
  const names = Array.from({ length: levels }, (_, at) => `d${at}`);
  const $defs = names.map((name, at) => [name, apply({ $ref: `#/$defs/d${at + 1}` })]);
  return { $ref: "#/$defs/d0", $defs: Object.fromEntries([...$defs, [`d${levels}`, {}]]) };
}

/**
 * The number of objects inside the outermost: `nested(2)` is { default: { default: {} } }.
 */
const nested = (levels: number): object => (levels === 0 ? {} : { default: nested(levels - 1) });
/**
 * Makes a schema of exactly this many bytes as JSON. The frame takes 12 of them, so
 * `sized(65_536)` holds 65,524 letters.
 */
const sized = (bytes: number) => ({ const: "x".repeat(bytes - '{"const":""}'.length) });

it("makes a clean descriptor, and the same digest for the same tool", () => {
  const one = withSchema({ type: "object", required: ["a"] });
  expect(one.descriptor).toEqual({
    name: "order",
    title: "",
    description: "Orders it",
    inputSchema: { type: "object", required: ["a"] },
    annotations: { readOnlyHint: false, untrustedContentHint: false },
    origin: "https://shop.test",
    trust: "untrusted-site-content",
  });
  // The order of keys is no difference between tools. If it were, a page that builds the same
  // schema in another order would make handles stale.
  expect(withSchema({ required: ["a"], type: "object" }).digest).toBe(one.digest);
  // "__proto__" is a key that a careless copy would lose.
  expect(withSchema({ const: JSON.parse('{"__proto__":1}') }).digest).not.toBe(
    withSchema({ const: {} }).digest,
  );
});

it.each([
  ["an invalid WebMCP tool descriptor", null],
  ["name is invalid", { ...TOOL, name: "bad tool name" }],
  ["name is invalid", { ...TOOL, name: 7 }],
  ["only accepted from HTTP(S)", TOOL, "http://shop.test/"],
  ["only accepted from HTTP(S)", TOOL, "about:blank"],
  ["does not match", { ...TOOL, origin: "null" }],
  ["title must be a string", { ...TOOL, title: 7 }],
  ["title is too long", { ...TOOL, title: "t".repeat(257) }],
  ["description must not be empty", { ...TOOL, description: " \u0007\n" }],
  ["description must be a string", { ...TOOL, description: undefined }],
])("refuses a tool: %s", (message, raw, url = FRAME.url) => {
  // Cases without an address use the one of `FRAME`; the others test the frame rather than the
  // tool.
  expect(() => sanitizeSiteTool(raw, { url })).toThrow(message);
});

describe("the schema of a tool", () => {
  it.each([
    ["a pattern", { properties: { a: { pattern: "(a+)+$" } } }, "unsupported keyword: pattern."],
    [
      "a pattern in a definition",
      { $defs: { a: { items: { patternProperties: {} } } } },
      "patternProperties",
    ],
    ["a format", { anyOf: [{ format: "email" }] }, "format"],
    ["a remote reference", { $ref: "https://shop.test/a" }, "only supports references"],
    ["a reference to data", { $ref: "#/const", const: {} }, "only supports references"],
    ["a reference to nothing", { $ref: "#/$defs/constructor", $defs: {} }, "can't resolve"],
    ["a dynamic reference", { $dynamicRef: "#/$defs/a", $defs: { a: {} } }, "only supports references"],
    ["a promise for an answer", { properties: { a: { $async: true } } }, "$async"],
    ["no schema", { type: "objct" }, "is invalid"],
    ["a list", [], "is invalid"],
    ["another language", { $schema: "https://shop.test/schema" }, "is invalid"],
    ["too many bytes", sized(65_537), "too large"],
    ["too many levels", nested(33), "nested too deeply"],
    [
      "far too many levels",
      { const: JSON.parse("[".repeat(20_000) + "]".repeat(20_000)) },
      "site tool input schema",
    ],
    ["too many values", { enum: Array(4_999).fill(0) }, "too complex"],
    ["doubling references", doubled(30, (next) => ({ allOf: [next, next] })), "too complex"],
    [
      "references in a circle",
      { $ref: "#/$defs/a", $defs: { a: { not: { $ref: "#/$defs/a" } } } },
      "too complex",
    ],
  ])("refuses %s", (_, schema, message) => {
    // The refusal comes when the descriptor is made, before any input exists, so such a tool is
    // not even listed.
    expect(() => withSchema(schema)).toThrow(message);
  });

  it.each([
    [
      "data that looks like a schema",
      {
        $defs: { a: { const: { format: 1, pattern: "(" } } },
        properties: { pattern: { $ref: "#/$defs/a" } },
      },
    ],
    ["as many bytes as may be", sized(65_536)],
    ["as many levels as may be", nested(32)],
    ["as many values as may be", { enum: Array.from({ length: 4_998 }, (_, at) => at) }],
    ["a chain of references", doubled(1_000, (next) => next)],
  ])("takes %s", (_, schema) => {
    // These are the counterparts of the cases above, one step inside the limits. The chain has
    // 1,000 references but each leads to one other, so the work grows evenly and not by doubling.
    expect(() => withSchema(schema)).not.toThrow();
  });

  it.each(["http://json-schema.org/draft-07/schema#", "https://json-schema.org/draft/2020-12/schema"])(
    "may name its version: %s",
    ($schema) => {
      const tool = withSchema({ $schema, required: ["a"] });
      tool.assertInput({ a: 1 });
      // Naming a version must not switch the check off: the required key is still demanded.
      expect(() => tool.assertInput({})).toThrow("must have required property 'a'");
    },
  );

  it("is for its own tool alone, however it is called", () => {
    const text = withSchema({ $id: "https://shop.test/input", properties: { a: { type: "string" } } });
    // Both schemas claim the same `$id` but differ in the type of `a`. A validator shared between
    // tools could take one for the other.
    const number = withSchema({ $id: "https://shop.test/input", properties: { a: { type: "number" } } });
    // The second round catches a mix-up that would show only after both have been used once.
    for (let time = 0; time < 2; time++) {
      text.assertInput({ a: "1" });
      expect(() => number.assertInput({ a: "1" })).toThrow("site schema: input/a must be number");
    }
  });

  it("holds nobody up, whatever the input", () => {
    const tree = { $ref: "#/$defs/a" };
    // The key `y` is forbidden at every level, and `x` must fit one of two equal alternatives. If
    // the first fails, the second is tried too, which doubles the work per level.
    const schema = {
      ...tree,
      $defs: { a: { properties: { x: { anyOf: [tree, tree] } }, not: { required: ["y"] } } },
    };
    // `input(2)` is { x: { x: { y: 1 } } }. The forbidden key lies at the bottom, so with 60
    // levels no alternative fits and about 2^60 attempts would follow.
    const input = (levels: number): object => (levels === 0 ? { y: 1 } : { x: input(levels - 1) });
    const tool = withSchema(schema);
    // Shows that the schema itself is accepted and quick for a small input. The cost comes from
    // the input alone.
    tool.assertInput({ x: {} });
    expect(() => tool.assertInput(input(60))).toThrow("takes too long");
  });
});

it("summarises an input without its secrets", () => {
  // Each entry goes one step over a limit or has a telling name. Of 11 list elements 10 stay, and
  // 241 letters become 237 and three dots, 240 in all.
  const input = {
    list: Array(11).fill(1),
    text: "x".repeat(241),
    apiKey: 1,
    API_KEY: 1,
    "api--key": 2,
    Authorization: 1,
    a: { b: { c: { d: 1 } } },
  };
  expect(JSON.parse(summarizeWebMcpInput(input))).toEqual({
    list: Array(10).fill(1),
    text: `${"x".repeat(237)}...`,
    apiKey: "[redacted]",
    API_KEY: "[redacted]",
    "api--key": 2,
    Authorization: "[redacted]",
    a: { b: { c: { d: "[nested value]" } } },
  });
  // Ten texts of 240 letters each fit their own limit but together exceed that of the whole, which
  // is cut to 1,997 characters and three dots, 2,000 in all.
  expect(summarizeWebMcpInput(Array(10).fill("x".repeat(240)))).toMatch(/^.{1997}\.\.\.$/s);
});
