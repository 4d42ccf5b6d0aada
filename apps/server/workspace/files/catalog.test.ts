import { mkdirSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { temporaryFolder } from "../../../../tests/support/server.ts";
import { listWorkspaceCatalogEntries, readCatalogPage } from "./catalog.ts";

const everything = { includeDirs: true, excludeHeavyDirectories: false };

/** Paths that the fake file system refuses. Permissions would not do, as the tests may run as root. */
const unreadable = vi.hoisted(() => new Set<string>());

vi.mock("node:fs/promises", async (importOriginal) => {
  const original = await importOriginal<typeof import("node:fs/promises")>();
  const readdir = (path: string, options: { withFileTypes: true }) =>
    unreadable.has(path)
      ? Promise.reject(Object.assign(new Error("permission denied"), { code: "EACCES" }))
      : original.readdir(path, options);
  return { ...original, readdir };
});

test("a large catalog has every file once, in one order over all pages", async () => {
  const root = await temporaryFolder();
  const names = Array.from({ length: 9000 }, (_, index) => `${index % 2 ? "File" : "file"}-${index}`);
  for (const name of names) writeFileSync(join(root, name), "");
  const { found } = await listWorkspaceCatalogEntries(root, everything);
  const seen: string[] = [];
  for (let after: string | undefined; ; after = seen.at(-1)) {
    const page = await readCatalogPage(root, found, { after, limit: 4000 });
    expect(page.total).toBe(names.length - seen.length);
    seen.push(...page.items.map(({ path }) => path));
    if (!page.truncated) break;
  }
  expect(seen).toEqual(names.sort(new Intl.Collator("en").compare));
});

test.each([10, 3000])("a page of %i has nothing that vanished or became something else", async (limit) => {
  const root = await temporaryFolder();
  const names = Array.from({ length: 2000 }, (_, index) => `file-${1000 + index}`);
  for (const name of names) writeFileSync(join(root, name), "text");
  const { found } = await listWorkspaceCatalogEntries(root, everything);
  for (const name of names.slice(0, 3)) rmSync(join(root, name));
  symlinkSync(join(root, "file-1003"), join(root, "file-1001"));
  mkdirSync(join(root, "file-1002"));
  const { items } = await readCatalogPage(root, found, { limit });
  expect(items.map(({ path }) => path)).toEqual(names.slice(3, 3 + limit));
  expect(items[0]).toMatchObject({ path: "file-1003", kind: "file", size: 4 });
});

test("a part of the folder is listed as a look at all of it would show it", async () => {
  const root = await temporaryFolder();
  for (const folder of ["docs/deep", "docs-old", "node_modules/docs"])
    mkdirSync(join(root, folder), { recursive: true });
  for (const file of ["docs/a.md", "docs/deep/b.md", "docs-old/c.md", "node_modules/docs/d.md"])
    writeFileSync(join(root, file), "");
  symlinkSync(join(root, "docs"), join(root, "link"));
  const filter = { includeDirs: true, excludeHeavyDirectories: true };
  const { found: all } = await listWorkspaceCatalogEntries(root, filter);
  for (const prefix of [
    "docs",
    "docs/a.md",
    "docs/deep",
    "docs/a.md/x",
    "link",
    "link/a.md",
    "gone",
    "node_modules/docs",
  ])
    expect([prefix, (await listWorkspaceCatalogEntries(root, { ...filter, prefix })).found]).toEqual([
      prefix,
      all.filter(({ path }) => path === prefix || path.startsWith(`${prefix}/`)),
    ]);
});

test("a folder that cannot be read is shown and named; the workspace's own fails the catalog", async () => {
  const root = await temporaryFolder();
  mkdirSync(join(root, "closed/inner"), { recursive: true });
  unreadable.add(join(root, "closed"));
  const found = [{ path: "closed", kind: "dir" }];
  expect(await listWorkspaceCatalogEntries(root, everything)).toEqual({ found, skipped: ["closed"] });
  unreadable.add(root);
  const denied = { status: 403, code: "workspace_permission_denied" };
  await expect(listWorkspaceCatalogEntries(root, everything)).rejects.toMatchObject(denied);
  const gone = { status: 404, code: "workspace_not_found" };
  await expect(listWorkspaceCatalogEntries(join(root, "gone"), everything)).rejects.toMatchObject(gone);
});
