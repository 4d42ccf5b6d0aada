/*
 * Sends values through `encode` and `decode` and compares what comes back, then runs the codec's
 * text in a bare context, much as a page would.
 */
import { runInNewContext } from "node:vm";
import { describe, expect, it } from "vitest";
import { codecSource, decode, encode } from "./codec.ts";

/**
 * Parsed from text, "__proto__" becomes a key of its own. In an object literal it would set the
 * prototype instead.
 */
const inherited = JSON.parse('{"__proto__":{"admin":true},"constructor":1}');

describe("values on the channel between page and process", () => {
  it.each([
    ["nothing in a record and a list", { a: undefined, b: [undefined, null] }],
    ["odd numbers", [Number.NaN, Number.POSITIVE_INFINITY, Number.NEGATIVE_INFINITY, -0, 0, 1.5]],
    ["big integers", 2n ** 80n],
    ["dates", [new Date(5), new Date(Number.NaN)]],
    ["bytes", [new Uint8Array([1, 2, 255]), new Uint8Array([7]).buffer, new Float64Array([0.5, -1])]],
    ["records that look like the codec's own", { $: "d", v: { $: "o", v: 1 } }],
    ["keys that every object inherits", inherited],
    ["text with line separators and lone halves", "a\u2028b\ud800"],
  ])("survive: %s", (_name, value) => {
    expect(decode(encode(value))).toStrictEqual(value);
  });

  it("cuts a view out of a larger buffer", () => {
    // Positions 1 and 2 of "hello" are 101 and 108. The rest of the underlying buffer must stay
    // behind, and a Buffer comes back as a plain Uint8Array.
    expect(decode(encode(Buffer.from("hello").subarray(1, 3)))).toStrictEqual(new Uint8Array([101, 108]));
  });

  it("refuses what cannot be copied", () => {
    const circle: { self?: unknown } = {};
    circle.self = circle;
    for (const value of [() => 1, Symbol("s"), { deep: [() => 1] }, circle]) {
      expect(() => encode(value)).toThrow("An argument could not be copied.");
    }
  });

  it("needs nothing from outside its own text", () => {
    // Methods that pages have and Node 20 lacks.
    const page = `Uint8Array.prototype.toBase64 = function () { return "AQI="; };
      Uint8Array.fromBase64 = () => new Uint8Array([1, 2]);
      const codec = ${codecSource};
      codec.encode([codec.decode('{"$":"b","t":"Uint8Array","v":"AQI="}'), undefined])`;
    // The new context has no `Buffer` and none of the module's names, so any use of them in the
    // codec's text would throw here.
    expect(decode(runInNewContext(page))).toStrictEqual([new Uint8Array([1, 2]), undefined]);
  });
});
