// Lists the actions that the organisation's policy can refuse, and finds those that a request to this server needs.
import type { DesktopPolicyControl, ExecutionPolicyControl } from "@tidewell/types";
import * as z from "zod/mini";

export const managedPolicyActionSchema = z.enum([
  "sync",
  "shell",
  "terminal",
  "saved_command",
  "file_write",
  "engine_config",
  "browser_external",
  "model",
  "webfetch",
  "websearch",
  "browser",
  "extensions",
  "settings",
  "provider",
  "workspace",
]);

export type PolicyAction = z.infer<typeof managedPolicyActionSchema>;

/** The part of the app that enforces each control of a policy. A new control without an entry here fails the build. */
export const desktopPolicyTargets: Record<DesktopPolicyControl, string> = {
  allowCustomProviders: "provider",
  allowZenModel: "provider",
  allowMultipleWorkspaces: "workspace",
  allowControlSettings: "settings",
  allowManageExtensions: "extensions",
  allowBuiltInExtensions: "builtins",
  allowAlphaUpdates: "app",
  showWelcomePage: "app",
};

export const executionPolicyTargets: Record<ExecutionPolicyControl, readonly string[]> = {
  commands: ["engine.shell", "engine.proxy"],
  blockedCommands: ["engine.shell", "engine.proxy"],
  browserOrigins: ["engine.webfetch", "browser.request"],
  blockBrowserUploads: ["browser.request"],
};

const EXTENSIONS =
  /^\/workspace\/[^/]+\/(?:cloud-plugins|claude-plugins|plugins|skills|commands|mcp)(?:\/|$)/;
/** Matches sign-ins to existing servers. They count as no change of extensions. */
const MCP_SIGN_IN = /\/mcp\/[^/]+\/(?:auth|managed\/connect)$/;
const SETTINGS =
  /^\/workspace\/[^/]+\/(?:config|opencode-config|runtime-config|permissions|authorized-folders)(?:\/|$)/;

const REQUEST_ACTIONS: [PolicyAction, (path: string) => boolean][] = [
  ["workspace", (path) => path === "/workspaces/local" || path === "/workspaces/remote"],
  ["provider", (path) => path === "/runtime-config/providers"],
  ["extensions", (path) => EXTENSIONS.test(path) && !MCP_SIGN_IN.test(path)],
  ["settings", (path) => SETTINGS.test(path) || path === "/experimental/engine-v2-preview"],
  ["engine_config", (path) => path.endsWith("/opencode-config")],
];

/** Returns the actions that a request needs. `path` must be decoded. Reading needs none. */
export function policyRequestActions(method: string, path: string): PolicyAction[] {
  if (isReading(method)) return [];
  return REQUEST_ACTIONS.filter(([, isNeeded]) => isNeeded(path)).map(([action]) => action);
}

export function isReading(method: string): boolean {
  return ["GET", "HEAD", "OPTIONS"].includes(method);
}
