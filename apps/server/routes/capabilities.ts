// Describes what this server offers its clients.

import { envText, parseFlag } from "@tidewell/base/env.ts";
import { enginePoolForConfig } from "../engine/process/pool/for-config.ts";
import { engineTarget } from "../engine/proxy/connection.ts";
import type { ServerConfig } from "../platform/model/types.ts";
import { OPENCODE_VERSION, SERVER_VERSION } from "../platform/model/versions.ts";
import { resolveInboxEnabled, resolveInboxMaxBytes, resolveOutboxEnabled } from "./inbox-outbox-settings.ts";

/**
 * Keys are in lower case because `resolveBrowserProvider` lowers the variable's value before the
 * lookup.
 */
const BROWSER_PROVIDERS = new Map([
  ["sandbox-headless", { enabled: true, placement: "in-sandbox", mode: "headless" }],
  ["host-interactive", { enabled: true, placement: "host-machine", mode: "interactive" }],
  ["client-interactive", { enabled: true, placement: "client-machine", mode: "interactive" }],
]);
/**
 * Stands in for an unset variable as well as for an unknown name.
 */
const NO_BROWSER_PROVIDER = { enabled: false, placement: "external", mode: "none" };

export type SandboxBackend = "docker" | "container" | "none";

/**
 * Combines the config with environment variables that are read anew on each call, so a changed
 * variable shows in the next result. `readOnly` switches off the write flags and the inbox, but
 * leaves the outbox alone, as that one serves reading.
 */
export function buildCapabilities(config: ServerConfig) {
  const writable = !config.readOnly;
  const readWrite = { read: true, write: writable };
  // Resolved once, so that `enabled` and `backend` in the answer rest on the same value.
  const backend = resolveSandboxBackend();
  return {
    schemaVersion: 1,
    serverVersion: SERVER_VERSION,
    opencodeVersion: OPENCODE_VERSION,
    providerSync: true,
    skills: { ...readWrite, source: "tidewell" },
    plugins: readWrite,
    mcp: readWrite,
    commands: readWrite,
    config: readWrite,
    engine: { rollover: Boolean(enginePoolForConfig(config)) },
    approvals: { mode: config.approval.mode, timeoutMs: config.approval.timeoutMs },
    sandbox: { enabled: resolveSandboxEnabled(backend), backend },
    tokens: { scoped: true, scopes: ["owner", "collaborator", "viewer"] },
    proxy: { opencode: config.workspaces.some((workspace) => engineTarget(config, workspace)) },
    toolProviders: {
      browser: resolveBrowserProvider(),
      files: {
        injection: writable && resolveInboxEnabled(),
        outbox: resolveOutboxEnabled(),
        inboxPath: ".opencode/tidewell/inbox/",
        outboxPath: ".opencode/tidewell/outbox/",
        maxBytes: resolveInboxMaxBytes(),
      },
    },
  };
}

/**
 * Case and outer spaces don't matter: "Docker " gives "docker". Any other name, such as "podman",
 * gives "none" and no error.
 */
export function resolveSandboxBackend(): SandboxBackend {
  const backend = envText("TIDEWELL_SANDBOX_BACKEND")?.toLowerCase();
  return backend === "docker" || backend === "container" ? backend : "none";
}

/**
 * An explicit flag wins in both directions: "off" with "docker" gives false, "1" with "none" gives
 * true. The backend decides when the flag is unset or empty.
 */
export function resolveSandboxEnabled(backend: SandboxBackend): boolean {
  return parseFlag(process.env.TIDEWELL_SANDBOX_ENABLED) ?? backend !== "none";
}

export function resolveBrowserProvider() {
  // The empty string replaces a missing value so that the lookup gets a string. It is no key of
  // the map and leads to the disabled provider.
  const provider = envText("TIDEWELL_BROWSER_PROVIDER")?.toLowerCase() ?? "";
  return BROWSER_PROVIDERS.get(provider) ?? NO_BROWSER_PROVIDER;
}
