// Gives the programs that the engine starts another environment than its own. A command that had the engine's login could
// answer the questions that are meant for the person. The npm settings for the engine's own installs are not the
// person's. And what a command opens for the person must not end with it.
import { existsSync } from "node:fs";
import { delimiter, join } from "node:path";
import { fileURLToPath } from "node:url";
import type { JsonRecord } from "@tidewell/base/values.ts";
import { ownNpmSettings } from "../../engine/process/network-environment.ts";
import { temporaryFolderOfCommands } from "../../engine/process/temporary-folder.ts";
import { findProgram } from "./mark-shell.ts";

/** The folders of programs that take the place of the system's. The build copies them beside the plugin. */
const PROGRAMS = fileURLToPath(new URL("programs", import.meta.url));
/** Programs that the `xdg-open` there calls. */
const FOR_OPENING = ["xdg-open", "setsid", "timeout"];
/** Whether LibreOffice was there when the engine started. Found out once: a folder on the search path may hang. */
const HAD_OFFICE = ["soffice", "libreoffice"].some(findProgram);
/** Where the system's packages put it. People install it while the app runs, as the manual says. */
const INSTALLED_OFFICE = "/usr/bin/soffice";
const CAN_COMPARE = findProgram("sha256sum") !== undefined;
const LOGIN = ["OPENCODE_SERVER_USERNAME", "OPENCODE_SERVER_PASSWORD"];

/**
 * Returns the changed variables for the agent's commands and for terminals. Hidden ones are empty, as a terminal would
 * turn undefined into the text "undefined".
 */
export function commandEnvironment(): JsonRecord {
  const login = Object.fromEntries(LOGIN.map((name) => [name, ""]));
  const path = replacesOffice() ? { PATH: before("converting") } : {};
  return { ...ownNpmSettings(), ...temporaryFolderOfCommands(process.env), ...login, ...path };
}

/**
 * LibreOffice would write over documents that the person has changed. Where it is missing, nothing may take its place, as
 * the agent looks for it.
 */
function replacesOffice(): boolean {
  return CAN_COMPARE && !PROGRAMS.includes(delimiter) && (HAD_OFFICE || existsSync(INSTALLED_OFFICE));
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

/**
 * Lets what xdg-open opens for the person outlive the command that has called it: the engine ends a command with all that
 * it has started, and the person would lose what they have written there. Without a screen, the system's xdg-open stays:
 * it may print the file, for the agent to read. Returns whether the agent can open something.
 */
export function keepOpenedPrograms(): boolean {
  const { DISPLAY, WAYLAND_DISPLAY } = process.env;
  if (!DISPLAY && !WAYLAND_DISPLAY) return false;
  if (PROGRAMS.includes(delimiter) || !FOR_OPENING.every(findProgram)) return false;
  process.env.PATH = before("opening");
  return true;
}

/** Returns the search path with a folder of our programs before all others. */
function before(name: string): string {
  return join(PROGRAMS, name) + delimiter + process.env.PATH;
}
