/*
 * Checks how a permission block is read as a run mode, and how setting a mode edits the
 * configuration file. The first two tables pass blocks straight to the reader. The other tests
 * write a file into a fresh folder, set modes one after another and compare the text, since
 * comments, line ends and narrower rules have to survive. `root` and `path` are replaced before
 * each test, so the tests here must not run concurrently.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { parseJsonc } from "@tidewell/base/jsonc-text.ts";
import { afterEach, beforeEach, describe, expect, test } from "vitest";
import { readWorkspaceRunMode, runModeFromPermissionBlock, setWorkspaceRunMode } from "./run-mode.ts";

let root: string;
let path: string;

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), "run-mode-"));
  path = join(root, "opencode.jsonc");
});
// The promise is returned so that the runner waits for the removal. Node repeats it on errors such
// as a busy file, up to 20 times.
afterEach(() => rm(root, { recursive: true, force: true, maxRetries: 20 }));

const text = () => readFileSync(path, "utf8");
const comments = (source: string) => source.match(/\/\*.*?\*\/|\/\/[^\r\n]*/g) ?? [];

test.each([
  [undefined, "default", null],
  [{ bash: { "rm *": "deny" }, edit: {} }, "default", null],
  ["allow", "run-everything", "allow"],
  [{ "*": "ask", bash: "allow" }, "approve", "ask"],
])("the block %j stands for %s", (block, mode, catchAll) => {
  expect(runModeFromPermissionBlock(block)).toEqual({ mode, catchAll, supported: true });
});

test.each([
  ["deny", "deny", "A deny catch-all"],
  [{ "*": "deny" }, "deny", "A deny catch-all"],
  [{ "*": { "*": "allow" } }, null, "An object or invalid catch-all"],
  [{ "*": null }, null, "An object or invalid catch-all"],
  [null, null, "not an action or a rule object"],
  [[], null, "not an action or a rule object"],
  ["invalid", null, "not an action or a rule object"],
  [{ "*": "ask", edit: 1 }, "ask", "invalid permission rule"],
  [{ edit: { "*": ["allow"] } }, null, "invalid permission rule"],
])("no run mode expresses the block %j", (block, catchAll, reason) => {
  const state = runModeFromPermissionBlock(block);
  // The catch-all is reported even where no mode fits: `{"*": "ask", edit: 1}` still gives "ask",
  // because it is read before the other rules are checked.
  expect(state).toMatchObject({ mode: null, catchAll, supported: false });
  expect(state.reason).toContain(reason);
});

test("a workspace without a file gets one only for a mode that needs it", async () => {
  expect(await setWorkspaceRunMode(root, "default")).toBe(false);
  expect(existsSync(path)).toBe(false);
  expect(await setWorkspaceRunMode(root, "approve")).toBe(true);
  // The exact text matters: going back to "default" deletes the file if its whole content equals
  // what a new file gets.
  expect(text()).toBe('{\n  "permission": {"*":"ask"}\n}\n');
  expect(await setWorkspaceRunMode(root, "approve")).toBe(false);
  expect(await readWorkspaceRunMode(root)).toEqual({
    mode: "approve",
    catchAll: "ask",
    supported: true,
    path,
  });
  // The listing also shows that the edit left no temporary file beside it.
  expect(readdirSync(root)).toEqual(["opencode.jsonc"]);
  expect(await setWorkspaceRunMode(root, "default")).toBe(true);
  expect(readdirSync(root)).toEqual([]);
});

test("a shorthand stays one, and its removal leaves the comments", async () => {
  // Comments stand between the tokens of the member, and one contains a comma that must not be
  // taken for the separator.
  const source =
    '{\n  "model": "a/b",\n  "permission" /* k */: /* v */ "allow" /* , */, // end\n  "x": 1 // last\n}\n';
  writeFileSync(path, source);
  expect(await setWorkspaceRunMode(root, "approve")).toBe(true);
  expect(text()).toBe(source.replace('"allow"', '"ask"'));
  expect(await setWorkspaceRunMode(root, "default")).toBe(true);
  expect(parseJsonc(text()).value).toEqual({ model: "a/b", x: 1 });
  expect(comments(text())).toEqual(comments(source));
});

test.each([
  '{\n  "x": 1\n}\n',
  '{\r\n  "x": 1\r\n}',
  '{"x":1}',
  '{ "x": 1 } // mine\n',
  "{}",
  "{}\n",
  '{\n  "permission": {},\n  "x": 1\n}\n',
  '{\n  "permission": {\n    "a": "ask"\n  }\n}\n',
  '{ "permission": { "a": "ask" } }',
  '{ // "x"\n  "permission": {"a": "ask",}, }',
])("modes that come and go leave %j as it was", async (source) => {
  writeFileSync(path, source);
  // The three steps insert the catch-all, replace its value and remove it again. No source has a
  // catch-all at first, so each step changes the file.
  for (const mode of ["approve", "run-everything", "default"] as const) {
    expect(await setWorkspaceRunMode(root, mode)).toBe(true);
    expect(text()).not.toMatch(/\n\s*\n/);
  }
  expect(text()).toBe(source);
});

describe("in a CRLF file with comments", () => {
  const narrower = '"bash": {"rm *": "deny" /* never */}';
  test.each([
    ["the catch-all last", `${narrower},\r\n    // all the rest\r\n    "*" /* a, b */: "ask"`],
    ["the catch-all first, with a trailing comma", '"*": "ask", // all\r\n'],
    ["the catch-all between rules", `"edit": "ask",\r\n    "*": "ask",\r\n    ${narrower}`],
    ["narrower rules only", `${narrower} // mine`],
    ["a comment only", "// nothing yet"],
  ])("%s: modes change the catch-all and nothing else", async (_name, members) => {
    const source = `// of the team\r\n{\r\n  "permission": {\r\n    ${members}\r\n  },\r\n  "model": "a/b"\r\n}\r\n`;
    writeFileSync(path, source);
    // Leaves out the catch-all and keeps the order of the other keys, so a narrower rule that
    // moves, changes or disappears alters the string.
    const rules = (value: unknown) =>
      JSON.stringify(value, (key, inner) => (key === "*" ? undefined : inner));
    const before = rules(parseJsonc(source).value);

    for (const [mode, first] of [
      ["run-everything", "allow"],
      ["approve", "ask"],
      ["default", undefined],
    ] as const) {
      await setWorkspaceRunMode(root, mode);
      const changed = text();
      const { value } = parseJsonc(changed);
      // For "default" this asks just that a permission object remains, even one with nothing but a
      // comment in it.
      expect(value).toMatchObject({ permission: first ? { "*": first } : {} });
      // The catch-all must come first, since later rules win in the engine and it would override
      // the narrower ones. The closing brace is left off because those may follow.
      if (first) expect(JSON.stringify(value)).toContain(`{"permission":{"*":"${first}"`);
      expect(rules(value)).toBe(before);
      expect(comments(changed)).toEqual(expect.arrayContaining(comments(source)));
      // Once the CRLF pairs are gone, any `\r` or `\n` left over comes from an edit that used the
      // wrong line end.
      expect(changed.replaceAll("\r\n", "")).not.toMatch(/[\r\n]/);
      if (members.includes(narrower)) expect(changed).toContain(narrower);

      // Setting the same mode again must find nothing to do, which also fails if the catch-all was
      // not moved to the front.
      expect(await setWorkspaceRunMode(root, mode)).toBe(false);
      expect(text()).toBe(changed);
    }
    expect(await readWorkspaceRunMode(root)).toMatchObject({ mode: "default", catchAll: null });
  });
});

test.each([
  '{"permission": "deny"}',
  "{ broken",
  "[]",
  "null",
  "",
  '{"permission": {"*": {"*": "allow"}}}',
  '{"permission": {"*": "ask", "*": "allow"}}',
  '{"permission": "ask", "permission": "allow"}',
  '{"permission": {"bash": {"ls": "ask", "ls": "allow"}}}',
  '{"permission": {"edit": false}}',
])("the file %j is refused for every mode and left untouched", async (source) => {
  writeFileSync(path, source);
  // "default" is refused too, as the file is judged before the wanted mode is looked at. An empty
  // file counts as unusable, unlike a missing one, and repeated keys leave open which rule to
  // edit.
  for (const mode of ["default", "approve", "run-everything"] as const) {
    const refusal = { status: 409, code: "workspace_run_mode_unsupported" };
    await expect(setWorkspaceRunMode(root, mode)).rejects.toMatchObject(refusal);
  }
  expect(text()).toBe(source);
});
