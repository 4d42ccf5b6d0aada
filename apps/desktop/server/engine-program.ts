// Finds the engine's program on this computer, and tells people why it does not start.
import { execFile } from "node:child_process";
import { promisify } from "node:util";
import { envText } from "@tidewell/base/env.ts";
import { errorMessage } from "@tidewell/base/errors.ts";
import type { ExecResult } from "@tidewell/types";

/**
 * `path` is either the text given in the environment or a bare command name, which the system
 * looks up on its search path at launch.
 */
export interface EngineProgram {
  path: string;
  source: "environment" | "search-path";
}

/**
 * `found` tells that the program ran and answered, not merely that a file exists. `notes` holds
 * the error's words if it did not.
 */
export interface EngineReport extends EngineProgram {
  found: boolean;
  version: string | null;
  notes: string[];
}

const ANSWER_MS = 10_000;

/**
 * Returns a choice without checking that the program exists. A program named in the environment
 * wins over the search path.
 */
export function findEngineProgram(env: NodeJS.ProcessEnv = process.env): EngineProgram {
  const named = envText("TIDEWELL_OPENCODE_BIN", env);
  return named ? { path: named, source: "environment" } : { path: "opencode", source: "search-path" };
}

/**
 * A missing program, a failing exit and an answer later than `ANSWER_MS` all end in the `catch`,
 * so callers get a report instead of a rejection.
 */
export async function examineEngine(env: NodeJS.ProcessEnv = process.env): Promise<EngineReport> {
  const program = findEngineProgram(env);
  try {
    const { stdout } = await promisify(execFile)(program.path, ["--version"], {
      env,
      timeout: ANSWER_MS,
      windowsHide: true,
    });
    // A program that succeeds without printing anything counts as found, with `version` null.
    return { ...program, found: true, version: stdout.trim() || null, notes: [] };
  } catch (error) {
    return { ...program, found: false, version: null, notes: [errorMessage(error)] };
  }
}

/** Refuses to install an engine: the app could not verify a downloaded one. */
export function refuseEngineInstallation(): ExecResult {
  const stderr =
    "Velmora does not install engines. Install opencode, or name its program in TIDEWELL_OPENCODE_BIN.";
  return { ok: false, status: 1, stdout: "", stderr };
}
