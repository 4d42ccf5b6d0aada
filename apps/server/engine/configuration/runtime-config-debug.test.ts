/*
 * Checks which settings count as present in a runtime configuration, and what is told of the
 * generated file before and after it exists, using real files in a temporary folder.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { expect, it } from "vitest";
import { resolveServerConfig } from "../../core/config.ts";
import { readManagedRuntimeConfigDebug, runtimeConfigKeys } from "./runtime-config-debug.ts";

it("lists the settings that a runtime configuration holds", () => {
  // An empty list or record counts as absent, and of the permissions only external_directory
  // counts, so bash alone gives nothing.
  expect(runtimeConfigKeys({ permission: { bash: "ask" }, plugin: [], mcp: {} })).toEqual([]);
  const row = { provider: { a: 1 }, permission: { external_directory: { "/a/*": "allow" } }, plugin: ["a"] };
  // The order is the function's own: the row starts with provider, which still comes last.
  expect(runtimeConfigKeys(row)).toEqual(["plugin", "permission", "provider"]);
});

it("shows the engine's configuration file once there is one", async () => {
  const folder = mkdtempSync(join(tmpdir(), "tidewell-redaction-"));
  try {
    const config = await resolveServerConfig({ workspaces: [], configPath: join(folder, "server.json") });
    const missing = await readManagedRuntimeConfigDebug(config);
    expect(missing).toMatchObject({ managedFileRebuiltAt: null, managedFileContentRedacted: null });
    // The first read told the path although no file was there.
    mkdirSync(dirname(missing.managedFilePath), { recursive: true });
    writeFileSync(missing.managedFilePath, '{"apiKey":"SECRET"}');
    expect(await readManagedRuntimeConfigDebug(config)).toEqual({
      managedFilePath: missing.managedFilePath,
      managedFileRebuiltAt: expect.any(Number),
      managedFileContentRedacted: '{\n  "apiKey": "[redacted]"\n}',
    });
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
});
