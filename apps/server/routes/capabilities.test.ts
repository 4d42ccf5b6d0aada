/*
 * Checks how environment variables turn into settings, and how those settings and the config shape
 * the described capabilities. The table pairs a raw value with a reader and its expected result.
 * The last test compares a read-only server with a writable one.
 */
import { afterEach, expect, it, vi } from "vitest";
import { resolveServerConfig } from "../core/config.ts";
import {
  buildCapabilities,
  resolveBrowserProvider,
  resolveSandboxBackend,
  resolveSandboxEnabled,
} from "./capabilities.ts";
import { resolveInboxEnabled, resolveInboxMaxBytes } from "./inbox-outbox-settings.ts";

// Stubbed variables would otherwise leak into the following cases.
afterEach(() => vi.unstubAllEnvs());

// Fractions are cut off, and a negative size falls back to the default. An empty flag counts as
// unset, but an unknown word such as "maybe" means false. An explicit flag beats the backend: "1"
// enables the sandbox even with "none".
it.each([
  ["TIDEWELL_INBOX_MAX_BYTES", "1048576.9", resolveInboxMaxBytes, 1_048_576],
  ["TIDEWELL_INBOX_MAX_BYTES", "-5", resolveInboxMaxBytes, 250_000_000],
  ["TIDEWELL_INBOX_ENABLED", "", resolveInboxEnabled, true],
  ["TIDEWELL_INBOX_ENABLED", "maybe", resolveInboxEnabled, false],
  ["TIDEWELL_SANDBOX_BACKEND", "Docker ", resolveSandboxBackend, "docker"],
  ["TIDEWELL_SANDBOX_BACKEND", "podman", resolveSandboxBackend, "none"],
  ["TIDEWELL_SANDBOX_ENABLED", "", () => resolveSandboxEnabled("docker"), true],
  ["TIDEWELL_SANDBOX_ENABLED", "off", () => resolveSandboxEnabled("docker"), false],
  ["TIDEWELL_SANDBOX_ENABLED", "1", () => resolveSandboxEnabled("none"), true],
  ["TIDEWELL_BROWSER_PROVIDER", "x", () => resolveBrowserProvider().enabled, false],
  ["TIDEWELL_BROWSER_PROVIDER", "Host-Interactive", () => resolveBrowserProvider().placement, "host-machine"],
])("%s=%s", (name, value, read, expected) => {
  vi.stubEnv(name, value);
  // The readers look at the environment when called, so the stub must come first.
  expect(read()).toBe(expected);
});

it("a read-only server offers reading, and no files into the inbox", async () => {
  const config = await resolveServerConfig({ workspaces: ["/a"], readOnly: true });
  expect(buildCapabilities(config)).toMatchObject({
    skills: { read: true, write: false, source: "tidewell" },
    engine: { rollover: false },
    proxy: { opencode: false },
    toolProviders: { files: { injection: false, outbox: true } },
  });
  // Gives the first workspace an engine address, which turns `proxy.opencode` true.
  const writable = {
    ...config,
    readOnly: false,
    workspaces: [{ ...config.workspaces[0], baseUrl: "http://e" }],
  };
  expect(buildCapabilities(Object.assign(config, writable))).toMatchObject({
    mcp: { write: true },
    proxy: { opencode: true },
    toolProviders: { files: { injection: true } },
  });
});
