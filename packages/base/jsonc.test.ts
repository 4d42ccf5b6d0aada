/*
 * Tests reading, changing and replacing JSON files with comments, mostly against real files in a
 * folder. The hook sets `folder` and `path` anew before each test, and nothing is at `path` until
 * a test writes there. Updates go through the disk and are compared as exact text, since comparing
 * parsed values would miss a lost comment or a changed line break. Merging works on text alone and
 * needs no file.
 */
import {
  chmodSync,
  lstatSync,
  readdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { beforeEach, describe, expect, test } from "vitest";
import { testHome } from "../../apps/server/platform/store/store.fixture.ts";
import { readJsoncFile, updateJsoncPath, writeJsoncFile } from "./jsonc.ts";
import { mergeIntoJsonc } from "./jsonc-text.ts";

let folder: string;
let path: string;

beforeEach(() => {
  folder = testHome().folder;
  path = join(folder, "opencode.jsonc");
});

describe("the JSONC read", () => {
  test("tells a missing file from a fault, and a deadline that has passed", async () => {
    const options = { regularFileOnly: true, maxBytes: 64 };
    expect(await readJsoncFile(path, { a: 1 }, options)).toMatchObject({
      data: { a: 1 },
      missing: true,
      invalid: false,
    });
    await expect(readJsoncFile(folder, {}, options)).rejects.toMatchObject({ code: "NOT_REGULAR_FILE" });
    const reason = new Error("diagnostics deadline exceeded");
    // Nothing is at `path` here either. The read looks at the signal before it asks whether the
    // error means a missing file, so the abort reason itself comes out and not the fallback.
    const late = readJsoncFile(path, {}, { ...options, signal: AbortSignal.abort(reason) });
    await expect(late).rejects.toBe(reason);
  });

  test.each([
    ["comments, CRLF and a trailing comma", '// top\r\n{ /* a */ "a": { "b": 1, },\r\n}', { a: { b: 1 } }],
    ["a byte order mark", '\uFEFF{"a":1}', { a: 1 }],
    ["a list as the root", "[]", []],
    ["null as the root", "null", null],
  ])("accepts %s", async (_name, text, data) => {
    writeFileSync(path, text);
    // The fallback differs from every expected value, so a valid `null` can't pass for a missing
    // or invalid file. `raw` keeps the byte order mark that `data` no longer shows.
    expect(await readJsoncFile(path, { fallback: true }, { allowInvalid: true })).toEqual({
      data,
      raw: text,
      invalid: false,
      missing: false,
    });
  });

  // The title takes the index, as the last text has 200,000 characters. That is below the limit of
  // 1,048,576 bytes, so it reaches the parser, and its deep nesting must end in `invalid`, not in
  // a stack overflow.
  test.each(["{ broken", "", "// only a comment", '{"a":1}}', "[".repeat(200_000)])(
    "reports invalid text %#",
    async (text) => {
      writeFileSync(path, text);
      const read = await readJsoncFile(path, {}, { allowInvalid: true });
      expect(read).toEqual({ data: {}, raw: text, invalid: true, missing: false });
      await expect(readJsoncFile(path, {})).rejects.toThrow("not valid");
    },
  );

  test("keeps a member named __proto__ as a member", async () => {
    writeFileSync(path, '{"mcp": {"__proto__": {"type": "local"}}}');
    const { data } = await readJsoncFile(path, {});
    // Assigning `__proto__` the plain way would set the prototype, and `stringify`, which lists
    // own members, would print `{"mcp":{}}`.
    expect(JSON.stringify(data)).toBe('{"mcp":{"__proto__":{"type":"local"}}}');
  });
});

describe("the update of one member", () => {
  // A case without `value` is a removal, as `updateJsoncPath` takes undefined for that.
  const cases: { name: string; before: string; keyPath: string[]; value?: unknown; after: string }[] = [
    {
      name: "replaces a value whole, siblings and comments untouched",
      before:
        '{\r\n  // mine\r\n  "model": "a/b", // why\r\n  "permission": {\r\n    "external_directory": {"/old/*": "allow"},\r\n    "clipboard": "ask" /* c */\r\n  }\r\n}\r\n',
      keyPath: ["permission", "external_directory"],
      value: { "/next/*": "allow" },
      after:
        '{\r\n  // mine\r\n  "model": "a/b", // why\r\n  "permission": {\r\n    "external_directory": {\r\n      "/next/*": "allow"\r\n    },\r\n    "clipboard": "ask" /* c */\r\n  }\r\n}\r\n',
    },
    {
      name: "adds a member behind the comment of the last one",
      before: '{\n  "provider": {\n    "one": {} // first\n  }\n}\n',
      keyPath: ["provider", "two", "options"],
      value: { baseURL: "http://127.0.0.1:1" },
      after:
        '{\n  "provider": {\n    "one": {}, // first\n    "two": {\n      "options": {\n        "baseURL": "http://127.0.0.1:1"\n      }\n    }\n  }\n}\n',
    },
    {
      name: "keeps a trailing comma trailing",
      before: '{\n\t"a": 1,\n}',
      keyPath: ["b"],
      value: [1],
      after: '{\n\t"a": 1,\n\t"b": [\n\t\t1\n\t],\n}',
    },
    {
      name: "keeps one line one line",
      before: '{"a":{"x":1}}',
      keyPath: ["a", "y"],
      value: { z: "two\nlines" },
      after: '{"a":{"x":1, "y": { "z": "two\\nlines" }}}',
    },
    {
      name: "fills an empty object",
      before: "{}",
      keyPath: ["a"],
      value: true,
      after: '{\n  "a": true\n}',
    },
    {
      name: "removes the last member with the comma before it, not its neighbour's comment",
      before: '{"a": 1, /* of a, b */ "b": {"c": 2}}',
      keyPath: ["b"],
      after: '{"a": 1 /* of a, b */ }',
    },
    {
      name: "removes every member of a repeated name",
      before: '{"permission": "deny", "a": 1, "permission": "allow"}',
      keyPath: ["permission"],
      after: '{ "a": 1 }',
    },
  ];

  test.each(cases)("$name", async ({ before, keyPath, value, after }) => {
    writeFileSync(path, before);
    await updateJsoncPath(path, keyPath, value);
    expect(readFileSync(path, "utf8")).toBe(after);
    expect((await readJsoncFile(path, {}, { allowInvalid: true })).invalid).toBe(false);
  });

  test("creates a missing file for a value, and none for a removal", async () => {
    // The removal comes first, while the folder is still empty: the edit returns undefined, and no
    // file may appear. With a value, it starts from `{}` and makes `a` on the way to `b`.
    await updateJsoncPath(path, ["a"]);
    expect(readdirSync(folder)).toEqual([]);
    await updateJsoncPath(path, ["a", "b"], 1);
    expect((await readJsoncFile(path, {})).data).toEqual({ a: { b: 1 } });
  });

  test("lays an object over another without touching what it does not name", () => {
    const text = '{\n  // mine\n  "a": {"x": 1}, // why\n  "b": [1] /* old */\n}\n';
    // Parsed from text, as `__proto__` in an object literal would set the prototype and leave no
    // member to merge.
    const overlay = JSON.parse('{"a": {"y": 2, "z": 3}, "b": null, "c": {"d": 4}, "__proto__": {}}');
    // Objects merge member by member, so `a` keeps `x` and gains `y` and `z`. A null counts as a
    // value: it replaces the list in `b` and doesn't remove the member.
    expect(mergeIntoJsonc(text, overlay)).toBe(
      '{\n  // mine\n  "a": {"x": 1, "y": 2, "z": 3}, // why\n  "b": null, /* old */\n  "c": {\n    "d": 4\n  },\n  "__proto__": {}\n}\n',
    );
  });

  test.each([
    ["text that does not parse", Buffer.from("{ broken")],
    ["a value on the way that is no object", Buffer.from('{"a": "allow"}')],
    ["text in another encoding", Buffer.from('{"a": {}} // caf\xe9', "latin1")],
  ])("refuses %s and leaves every byte", async (_name, bytes) => {
    // The lone byte E9 isn't valid UTF-8. Decoded and written back, it would become a replacement
    // character, so the files are compared as bytes.
    writeFileSync(path, bytes);
    await expect(updateJsoncPath(path, ["a", "b"], 1)).rejects.toThrow();
    expect(readFileSync(path)).toEqual(bytes);
  });
});

test.skipIf(process.platform === "win32")("writing keeps a link a link, and the file's mode", async () => {
  const target = join(folder, "dotfiles.jsonc");
  writeFileSync(target, "{}");
  chmodSync(target, 0o640);
  symlinkSync(target, path);
  await updateJsoncPath(path, ["a"], 1);
  await writeJsoncFile(path, { b: 2 });
  // `lstat` looks at the link itself. A rename onto `path` would have put a plain file there and
  // left the target with `{}`.
  expect(lstatSync(path).isSymbolicLink()).toBe(true);
  expect(JSON.parse(readFileSync(target, "utf8"))).toEqual({ b: 2 });
  expect(statSync(target).mode & 0o777).toBe(0o640);
  expect(readdirSync(folder).sort()).toEqual(["dotfiles.jsonc", "opencode.jsonc"]);
});
