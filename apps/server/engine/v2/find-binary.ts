// Finds the program of the second-generation engine on this computer.
import { execFile } from "node:child_process";
import { promisify } from "node:util";
import { envText } from "@tidewell/base/env.ts";
import { errorMessage } from "@tidewell/base/errors.ts";
import { ENGINE_CONSTANTS } from "../../platform/model/versions.ts";
import { engineV2Environment } from "./environment.ts";
import { installOpencodeV2Binary } from "./launcher.ts";

const COMMAND = "opencode2";
const PROBE_TIMEOUT_MS = 10_000;

const run = promisify(execFile);

export type EngineV2BinarySource = "env" | "path" | "cache";

export interface EngineV2Binary {
  path: string;
  source: EngineV2BinarySource;
}

/** Returns the configured path, else the command on the search path, else a verified copy from the cache. */
export async function findEngineV2Binary(cacheRoot: string, signal?: AbortSignal): Promise<EngineV2Binary> {
  // The configured path wins without a trial run, so a wrong one shows only when the engine is
  // started from it.
  const explicit = envText("TIDEWELL_OPENCODE2_BIN");
  if (explicit) return { path: explicit, source: "env" };

  let searchFailure: string;
  try {
    // A missing command, a failing exit code, the time limit of 10 seconds and an abort all reject
    // here and lead on to the cache.
    await run(COMMAND, ["--version"], { env: engineV2Environment(), timeout: PROBE_TIMEOUT_MS, signal });
    // This is the bare name, so whoever starts it searches the path again.
    return { path: COMMAND, source: "path" };
  } catch (error) {
    // Kept because the final error names both failures, while its `cause` holds just the second
    // one.
    searchFailure = errorMessage(error);
  }
  try {
    const path = await installOpencodeV2Binary(cacheRoot, ENGINE_CONSTANTS.opencodeV2Version, { signal });
    return { path, source: "cache" };
  } catch (error) {
    const failures = `${searchFailure}; verified download: ${errorMessage(error)}`;
    const advice = "Set TIDEWELL_OPENCODE2_BIN to a working opencode2 binary.";
    throw new Error(`Unable to resolve OpenCode v2 (${failures}). ${advice}`, { cause: error });
  }
}
