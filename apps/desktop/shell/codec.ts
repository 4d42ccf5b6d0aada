// Turns values into text, for the channel between page and process. Keeps what JSON would lose or change.

interface Base64 {
  encode(bytes: Uint8Array): string;
  decode(text: string): Uint8Array;
}

interface Codec {
  encode(value: unknown): string;
  decode(text: string): unknown;
}

/**
 * Makes the codec. The same function runs in the page, as text, so it must use nothing from outside itself. A tagged
 * value is an object with the key "$"; plain objects that hold such a key are wrapped in one.
 */
function makeCodec(base64: Base64): Codec {
  const { parse, stringify } = JSON;
  const { defineProperty, entries, hasOwn } = Object;
  const { isArray } = Array;
  const { isView } = ArrayBuffer;
  const refused = "An argument could not be copied.";
  const arrays: Record<string, new (buffer: ArrayBuffer) => ArrayBufferView> = {
    Int8Array,
    Uint8Array,
    Uint8ClampedArray,
    Int16Array,
    Uint16Array,
    Int32Array,
    Uint32Array,
    Float32Array,
    Float64Array,
    BigInt64Array,
    BigUint64Array,
    DataView,
  };

  const nameOf = (view: ArrayBufferView): string => {
    for (const [name, type] of entries(arrays)) if (view instanceof type) return name;
    throw new TypeError(refused);
  };
  const record = (pairs: [string, unknown][]): Record<string, unknown> => {
    const made: Record<string, unknown> = {};
    // Defined, not assigned: assigning "__proto__" would change the object's prototype.
    for (const [key, value] of pairs) {
      defineProperty(made, key, { value, writable: true, enumerable: true, configurable: true });
    }
    return made;
  };

  const pack = (value: unknown, parents: object[]): unknown => {
    switch (typeof value) {
      case "string":
      case "boolean":
        return value;
      case "undefined":
        return { $: "u" };
      case "bigint":
        return { $: "i", v: `${value}` };
      case "number":
        if (value === 0 && 1 / value < 0) return { $: "n", v: "-0" };
        return value - value === 0 ? value : { $: "n", v: `${value}` };
      case "object":
        return value === null ? null : packObject(value, parents);
      default:
        throw new TypeError(refused);
    }
  };
  const packObject = (value: object, parents: object[]): unknown => {
    if (value instanceof Date) return { $: "d", v: value.getTime() };
    if (value instanceof ArrayBuffer) {
      return { $: "b", t: "ArrayBuffer", v: base64.encode(new Uint8Array(value)) };
    }
    if (isView(value)) {
      const bytes = new Uint8Array(value.buffer, value.byteOffset, value.byteLength);
      return { $: "b", t: nameOf(value), v: base64.encode(bytes) };
    }
    // 500 levels are enough for any real value. The limit also ends circles.
    if (parents.includes(value) || parents.length > 500) throw new TypeError(refused);
    const inner = [...parents, value];
    if (isArray(value)) return Array.from(value, (item) => pack(item, inner));
    const packed = record(entries(value).map(([key, item]) => [key, pack(item, inner)]));
    return hasOwn(packed, "$") ? { $: "o", v: packed } : packed;
  };

  const unpack = (value: unknown): unknown => {
    if (typeof value !== "object" || value === null) return value;
    if (isArray(value)) return value.map(unpack);
    const given: { $?: unknown; t?: unknown; v?: unknown } = value;
    if (given.$ === undefined) return unpackRecord(value);
    if (given.$ === "o" && typeof given.v === "object" && given.v !== null) return unpackRecord(given.v);
    const text = `${given.v}`;
    switch (given.$) {
      case "i":
        return BigInt(text);
      case "n":
        return Number(text);
      case "d":
        return new Date(given.v === null ? Number.NaN : Number(text));
      case "b":
        return unpackBytes(`${given.t}`, base64.decode(text));
      default:
        return undefined;
    }
  };
  const unpackRecord = (value: object) => record(entries(value).map(([key, item]) => [key, unpack(item)]));
  const unpackBytes = (name: string, bytes: Uint8Array): unknown => {
    const buffer = new Uint8Array(bytes).buffer;
    if (name === "ArrayBuffer") return buffer;
    const type = hasOwn(arrays, name) ? arrays[name] : undefined;
    return type ? new type(buffer) : undefined;
  };

  return {
    encode: (value) => stringify(pack(value, [])),
    decode: (text) => unpack(parse(text)),
  };
}

export const { encode, decode } = makeCodec({
  encode: (bytes) => Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString("base64"),
  decode: (text) => Buffer.from(text, "base64"),
});

/** An expression that makes `{ encode, decode }` in a page. */
export const codecSource = `(${makeCodec.toString()})({
  encode: Function.prototype.call.bind(Uint8Array.prototype.toBase64),
  decode: Uint8Array.fromBase64.bind(Uint8Array),
})`;
