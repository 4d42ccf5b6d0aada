/*
 * Passes a flat rule list and the configuration blocks to summarizeEffectivePermissions, and
 * compares the winning action, source and exception count of each row.
 */
import { expect, test } from "vitest";
import type { PermissionRule } from "../../platform/model/permissions.ts";
import { summarizeEffectivePermissions } from "./effective-permissions.ts";

const rule = (permission: string, pattern: string, action: PermissionRule["action"]): PermissionRule => ({
  permission,
  pattern,
  action,
});

test("names the winning rule of each decision and the layer that wrote it", () => {
  const rules = [
    rule("*", "*", "allow"),
    rule("external_directory", "*", "ask"),
    rule("external_directory", "/home/me/shared/*", "allow"),
    rule("read", "*.env", "ask"),
    rule("read", "*.env.*", "deny"),
    rule("edit", "*", "deny"),
  ];
  const layers = {
    global: { external_directory: { "*": "ask", "~/shared/*": "allow" } },
    workspace: { edit: "deny" },
  };
  const rows = summarizeEffectivePermissions(rules, layers, "/home/me");
  // For "/workspace/.env" the last match is "*.env", so the row asks. No layer has a rule for
  // "read", which leaves "engine" as the source. "*.env.*" doesn't match and is the one exception;
  // the winner itself isn't counted.
  expect(rows.map(({ key, action, source, exceptions }) => [key, action, source, exceptions])).toEqual([
    ["shell", "allow", "engine", 0],
    ["edit", "deny", "workspace", 0],
    ["web", "allow", "engine", 0],
    ["mcp", "allow", "engine", 0],
    ["outside_folders", "ask", "global", 1],
    ["env_files", "ask", "engine", 1],
    ["doom_loop", "allow", "engine", 0],
  ]);
  // Without a matching rule, the action falls back to "ask".
  expect(summarizeEffectivePermissions([], {})[0]).toMatchObject({ action: "ask", rule: null, source: null });
});
