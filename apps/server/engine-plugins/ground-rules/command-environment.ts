// Hides some of the engine's environment from the programs that it starts. A command that had the engine's login could
// answer the questions that are meant for the person. The npm settings for the engine's own installs are not the
// person's.
import type { JsonRecord } from "@tidewell/base/values.ts";
import { ownNpmSettings } from "../../engine/process/network-environment.ts";
import { temporaryFolderOfCommands } from "../../engine/process/temporary-folder.ts";

const LOGIN = ["OPENCODE_SERVER_USERNAME", "OPENCODE_SERVER_PASSWORD"];

/**
 * Returns the changed variables for the agent's commands and for terminals. Hidden ones are empty, as a terminal would
 * turn undefined into the text "undefined".
 */
export function commandEnvironment(): JsonRecord {
  const login = Object.fromEntries(LOGIN.map((name) => [name, ""]));
  return { ...ownNpmSettings(), ...temporaryFolderOfCommands(process.env), ...login };
}

/**
 * Hides the login from MCP servers and the !`…` lines of commands. No hook changes their environment, but they get only
 * variables that can be listed. The login is not deleted: an engine that looked for it later would then serve
 * everybody.
 */
export function hideLogin(): void {
  for (const name of LOGIN) {
    const hidden = { value: process.env[name], enumerable: false, writable: true, configurable: true };
    try {
      if (hidden.value !== undefined) Object.defineProperty(process.env, name, hidden);
    } catch {
      // Some runtimes don't allow such properties in the environment.
    }
  }
}
