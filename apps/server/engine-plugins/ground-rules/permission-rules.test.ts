/*
 * Lays out the person's settings and the server's as files, passes the merged config through
 * keepStricterRules, and asks which rule wins for each folder.
 */
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { ensurePlainObject } from "@tidewell/base/values.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { temporaryFolder } from "../../../../tests/support/server.ts";
import { rulesFromPermissionConfig, winningRule } from "../../workspace/permissions/effective-permissions.ts";
import { keepStricterRules } from "./permission-rules.ts";

test.each([
  [
    { "/data/private/*": "deny", "/*": "ask" },
    { "/data": "allow", "/data/private": "deny", "/etc": "ask" },
  ],
  ["deny", { "/data": "allow", "/data/private": "allow", "/etc": "deny" }],
])("a folder that the person adds lifts no other rule of their own: %j", async (own, holds) => {
  const home = await temporaryFolder();
  const server = join(home, "server.json");
  // The same shape serves both files. Which party a rule belongs to depends on the variable that
  // leads to its file.
  const settings = (rules: unknown) => JSON.stringify({ permission: { external_directory: rules } });
  await mkdir(join(home, "opencode"));
  await writeFile(join(home, "opencode/opencode.json"), settings(own));
  await writeFile(server, settings({ "/data/*": "allow" }));
  vi.stubEnv("XDG_CONFIG_HOME", home);
  vi.stubEnv("OPENCODE_CONFIG", server);
  onTestFinished(() => void vi.unstubAllEnvs());
  // The engine has put the added folder behind all other rules, or in their place.
  const config = { permission: { external_directory: { ...ensurePlainObject(own), "/data/*": "allow" } } };
  keepStricterRules(config, { directory: home, worktree: "/" });
  const rules = rulesFromPermissionConfig(config.permission);
  const outcomes = Object.keys(holds).map((folder) => [
    folder,
    winningRule(rules, "external_directory", `${folder}/*`)?.action ?? "ask",
  ]);
  expect(Object.fromEntries(outcomes)).toEqual(holds);
});
