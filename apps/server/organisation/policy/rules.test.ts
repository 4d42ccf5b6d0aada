/*
 * Runs policyDenial and policyRequestActions as plain functions, without a server or a cloud. Each
 * row of the first table pairs a policy with an action and its input, and is judged twice: the
 * given policy must refuse with the expected message, and an empty policy must allow the same
 * input. The second table holds near misses that have to stay allowed under similar policies. The
 * last table goes one step earlier and maps a method and path to the actions that would then be
 * judged.
 */
import type { JsonRecord } from "@tidewell/base/values.ts";
import type { DesktopConfig } from "@tidewell/types";
import { describe, expect, it } from "vitest";
import { type PolicyAction, policyRequestActions } from "./actions.ts";
import { policyDenial } from "./rules.ts";

/**
 * Written without a trailing slash, because the rule compares it as a whole with a URL's origin,
 * which has none.
 */
const site = "https://a.example";
const sites = { execution: { browserOrigins: [site] } };
const noUploads = { execution: { blockBrowserUploads: true } };
/**
 * The second pattern is tried against the command "a*b-c", which contains a star itself. That star
 * is plain text in the command, while the stars in the pattern are wildcards.
 */
const blocked = { execution: { blockedCommands: ["rm *", "a*b*c"] } };
/**
 * This one setting refuses "settings" directly and also protects the engine's configuration, so
 * the file_write rows need no execution limits.
 */
const locked = { allowControlSettings: false };

describe("a policy", () => {
  it.each<[DesktopConfig, PolicyAction, JsonRecord, RegExp]>([
    [blocked, "terminal", {}, /^Interactive terminals/],
    [blocked, "saved_command", {}, /^Saved commands/],
    [{ execution: { commands: "deny" } }, "shell", { command: "ls" }, /blocked OS commands/],
    [blocked, "shell", { command: "RM -r x" }, /^This command is blocked/],
    [blocked, "shell", { command: "a*b-c" }, /^This command is blocked/],
    [locked, "file_write", { path: "x/.opencode/a.md" }, /manages this configuration/],
    [locked, "file_write", { filePath: " C:\\x\\OpenCode.JSON " }, /manages this configuration/],
    [locked, "file_write", { path: "opencode/x/../plugin" }, /manages this configuration/],
    [locked, "file_write", { path: ".config/opencode/mode/a.md" }, /manages this configuration/],
    [locked, "file_write", { path: ".config/opencode/config.json" }, /manages this configuration/],
    [locked, "file_write", { patchText: "x\n*** Add File: .opencode/a\n+y" }, /manages this configuration/],
    [locked, "file_write", { operations: [null, { from: "a", to: "opencode.jsonc" }] }, /manages this/],
    [blocked, "engine_config", {}, /manages engine configuration/],
    [{ execution: { browserOrigins: [] } }, "browser_external", {}, /^Open this site/],
    [{ allowZenModel: false }, "model", { providerID: "opencode" }, /disabled this AI provider/],
    [sites, "webfetch", { url: site }, /built-in browser/],
    [{ allowBuiltInExtensions: false }, "browser", { url: site }, /^Built-in extensions/],
    [sites, "browser", { url: "https://a.example.evil.example" }, /not approved/],
    [sites, "browser", { url: "https://user@a.example/" }, /not approved/],
    [{ execution: { browserOrigins: ["null"] } }, "browser", { url: "file:///etc/passwd" }, /not approved/],
    [noUploads, "browser", { url: site, method: "POST" }, /uploads are blocked/],
    [noUploads, "browser", { url: "WSS://a.example" }, /uploads are blocked/],
    [{ allowManageExtensions: false }, "extensions", {}, /local extension management/],
    [locked, "settings", {}, /changing these settings/],
    [{ allowCustomProviders: false }, "provider", { providerID: "x" }, /assigned AI providers/],
    [{ allowMultipleWorkspaces: false }, "workspace", {}, /additional workspaces/],
  ])("%j refuses %s %j", (policy, action, input, message) => {
    expect(policyDenial(policy, action, input)).toMatch(message);
    // Without this check, a row would also pass if the input were refused under every policy.
    expect(policyDenial({}, action, input)).toBeNull();
  });

  // "opencode/notes.md" lies beside the protected folders but in none of them, and the patch line
  // starts with "+", so it is added text and names no file.
  it.each<[DesktopConfig, PolicyAction, JsonRecord]>([
    [blocked, "shell", { command: "ls" }],
    [locked, "file_write", { path: "opencode/notes.md", patch: "+*** Add File: .opencode/a" }],
    [{ allowCustomProviders: false }, "provider", { providerID: "opencode" }],
    [sites, "browser", { url: `${site}/page?x` }],
    [noUploads, "browser", { url: site, method: "HEAD" }],
    [{ allowCustomProviders: false }, "sync", {}],
  ])("%j allows %s %j", (policy, action, input) => {
    expect(policyDenial(policy, action, input)).toBeNull();
  });
});

it.each([
  ["POST /workspaces/local", ["workspace"]],
  ["PATCH /runtime-config/providers", ["provider"]],
  ["POST /workspace/a/mcp", ["extensions"]],
  ["POST /workspace/a/mcp/mail/auth", []],
  ["POST /workspace/a/opencode-config", ["settings", "engine_config"]],
  ["GET /workspace/a/opencode-config", []],
  ["POST /workspace/a/desktop-cloud-sync", []],
])("%s needs %j", (request, actions) => {
  const [method = "", path = ""] = request.split(" ");
  // The order counts as well, so "settings" has to come before "engine_config".
  expect(policyRequestActions(method, path)).toEqual(actions);
});
