/*
 * Writes four settings files at different depths and reads the settings for the innermost folder,
 * once without a repository and once with one that starts at "a".
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, it, onTestFinished, vi } from "vitest";
import { testHome } from "../../platform/store/store.fixture.ts";
import { readFolderSettings } from "./engine-config-view.ts";

/** Each file says where it lies, and which of them has the last word. */
const FILES = ["opencode.json", ".opencode/opencode.json", "a/opencode.json", "a/b/.opencode/opencode.json"];

// The first case expects the outermost .opencode file to win, even over the one in a/b.
it.each([
  ["of all folders above, if it belongs to no repository", undefined, FILES, ".opencode/opencode.json"],
  ["of its repository alone", "a/.git", FILES.slice(2), "a/b/.opencode/opencode.json"],
])("knows the settings that the engine reads for a folder: those %s", async (_, mark, read, last) => {
  const { folder } = testHome();
  onTestFinished(() => void vi.unstubAllEnvs());
  // Without this switch, readFolderSettings finds no files at all.
  vi.stubEnv("TIDEWELL_GLOBAL_ENGINE_CONFIG", "1");
  for (const file of FILES) {
    mkdirSync(dirname(join(folder, file)), { recursive: true });
    // Merging unites the command objects, so their keys tell which files were read, while username
    // keeps only the last value.
    writeFileSync(join(folder, file), JSON.stringify({ command: { [file]: {} }, username: file }));
  }
  if (mark) mkdirSync(join(folder, mark));
  const settings = await readFolderSettings(join(folder, "a/b"));
  expect(Object.keys(settings.command ?? {}).sort()).toEqual([...read].sort());
  expect(settings.username).toBe(last);
});
