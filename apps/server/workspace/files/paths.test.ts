/*
 * Checks how text from a client becomes a path below a folder, and how a path decides the way its
 * file is served. The two tables at the start use the function that works on text alone, so they
 * need no folder. The test of `resolveClientPath` builds real entries first, because there the
 * result depends on what exists on the disk.
 */
import { mkdir, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { describe, expect, test } from "vitest";
import { temporaryFolder } from "../../../../tests/support/server.ts";
import { artifactPreviewForPath, contentDisposition, contentTypeForPath } from "./file-types.ts";
import { normalizeWorkspaceRelativePath, resolveClientPath, resolveSafeChildPath } from "./paths.ts";

const DOT_OR_SPACE = "Path components must not end with a dot or space";
const RESERVED = "Path components must not use Windows reserved device names";

describe("a path from a client", () => {
  // The second prefix takes at least six hex characters, so "cafe" stays and only "workspace/"
  // goes. The bare prefix heeds case, so "Workspace/a.md" is kept whole. The long name has 127 × 2
  // + 1 = 255 bytes, just the limit.
  test.each([
    [" /workspace/reports/a.md\n", "reports/a.md"],
    ["Workspace/32423/reports/a.md", "reports/a.md"],
    ["workspace/ws_1/a.md", "a.md"],
    ["workspaces/team/a.md", "a.md"],
    ["workspace/cafe/a.md", "cafe/a.md"],
    ["Workspace/a.md", "Workspace/a.md"],
    ["./a\\b//c.txt/", "a/b/c.txt"],
    [`${"é".repeat(127)}x`, `${"é".repeat(127)}x`],
    ["console.txt", "console.txt"],
  ])("%j is %j", (given, path) => {
    expect(normalizeWorkspaceRelativePath(given, { allowSubdirs: true })).toBe(path);
  });

  // Only one leading "./" is dropped, so "././a" still holds a "." name. In "a \n" the blank is
  // found within the white space cut from the end.
  test.each([
    [undefined, "Path is required"],
    ["workspace/", "Path is required"],
    ["a\0", "Path contains null byte"],
    ["a \n", DOT_OR_SPACE],
    ["a./b", DOT_OR_SPACE],
    ["././a", "Path traversal is not allowed"],
    ["a\\..\\b", "Path traversal is not allowed"],
    ["a/b:c", "Path components must not contain colons"],
    ["a/Con.tar.gz", RESERVED],
    ["lpt²", RESERVED],
    ["é".repeat(128), "Path components must not exceed 255 UTF-8 bytes"],
  ])("%j is refused: %s", (given, message) => {
    const normalize = () => normalizeWorkspaceRelativePath(given, { allowSubdirs: true });
    expect(normalize).toThrow(expect.objectContaining({ status: 400, code: "invalid_path", message }));
  });
});

test("no path is longer than the system takes", () => {
  // Resolved, this is "/work/" and 5,999 characters, 6,005 bytes in all. A limit of 4,096, less
  // the 64 kept for a temporary name, leaves 4,032.
  const path = "a/".repeat(3_000);
  expect(() => resolveSafeChildPath("/work", path)).toThrow("Path is too long");
});

test.skipIf(process.platform === "win32")("what exists is meant as it is written", async () => {
  const root = await temporaryFolder();
  for (const name of [
    "workspaces/a/package.json",
    " notes.md",
    "a\\b.txt",
    "docs/x.md",
    "docs/end ",
    "c/d",
  ]) {
    await mkdir(dirname(join(root, name)), { recursive: true });
    await writeFile(join(root, name), "");
  }
  // "workspaces" exists, so it stays even before the missing "new", whereas "workspace" doesn't
  // exist yet and is removed as a prefix.
  const cases = {
    "workspaces/a/package.json": "workspaces/a/package.json",
    "workspaces\\new\\package.json": "workspaces/new/package.json",
    "workspace/new.md": "new.md",
    " notes.md": " notes.md",
    " docs/x.md": "docs/x.md",
    "a\\b.txt": "a\\b.txt",
    "c\\d": "c/d",
    "docs/workspace/new\\y.md\n": "docs/workspace/new/y.md",
  };
  for (const [given, path] of Object.entries(cases)) expect(await resolveClientPath(root, given)).toBe(path);
  // Made only now, since "workspace/new.md" above loses its prefix only while this folder is
  // missing. Below, "Workspace/1/" is removed first, and then the real folder stops the next
  // prefix.
  await mkdir(join(root, "workspace"));
  expect(await resolveClientPath(root, "Workspace/1/workspace/a.md")).toBe("workspace/a.md");
  // Existing entries must obey the rules for names too.
  await expect(resolveClientPath(root, "docs/end ")).rejects.toThrow(DOT_OR_SPACE);
  await expect(resolveClientPath(root, "docs/../docs")).rejects.toThrow("Path traversal is not allowed");
});

test.each([
  ["README.MD", "text/plain; charset=utf-8", "markdown"],
  ["a/talk.key", "application/octet-stream", "slides"],
  ["a.svg", "image/svg+xml", "image"],
  ["a.log", "text/plain; charset=utf-8", "text"],
  ["a.md/zip", "application/octet-stream", "external"],
])("%s is served as %s and shown as %s", (path, contentType, preview) => {
  expect([contentTypeForPath(path), artifactPreviewForPath(path)]).toEqual([contentType, preview]);
});

test("a download keeps its name, whatever it holds", () => {
  // The plain name gets two underscores for the emoji, one for each UTF-16 unit. The encoded name
  // also escapes the quote and brackets, which `encodeURIComponent` would leave.
  expect(contentDisposition("inline", `é"'(😀).txt`)).toBe(
    `inline; filename="__'(__).txt"; filename*=UTF-8''%C3%A9%22%27%28%F0%9F%98%80%29.txt`,
  );
});
