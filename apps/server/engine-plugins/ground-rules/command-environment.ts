// Whatever the engine starts inherits its environment. With the engine's login a command could answer the very
// questions that are meant for the person, and the npm settings for the engine's own installs are not the person's.
import type { JsonRecord } from "@tidewell/base/values.ts";
import { ownNpmSettings } from "../../engine/process/network-environment.ts";

const LOGIN = ["OPENCODE_SERVER_USERNAME", "OPENCODE_SERVER_PASSWORD"];

/** For the agent's commands and for terminals. Empty, not undefined, which a terminal would get as that word. */
export function commandEnvironment(): JsonRecord {
  return { ...ownNpmSettings(), ...Object.fromEntries(LOGIN.map((name) => [name, ""])) };
}

/**
 * For MCP servers and the !`…` lines of commands, for which there is no hook: they get a copy of what can be listed.
 * The login is not deleted, for an engine that looked for it later would then serve everybody.
 */
export function hideLogin(): void {
  for (const name of LOGIN) {
    const hidden = { value: process.env[name], enumerable: false, writable: true, configurable: true };
    try {
      if (hidden.value !== undefined) Object.defineProperty(process.env, name, hidden);
    } catch {
      // Not every runtime allows it.
    }
  }
}
