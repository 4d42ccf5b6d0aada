// Waits for a spawned engine until it prints the line that announces its address.
import {
  describeRefusedSettings,
  type RefusedSettings,
  readRefusedSettingsInOutput,
} from "@tidewell/types/refused-settings.ts";
import { databaseFailure } from "./database-failure.ts";
import type { EngineProcess } from "./engine-process.ts";

export const ENGINE_ANNOUNCEMENT = /^opencode server listening/;
const ANNOUNCED_URL = /on\s+(https?:\/\/\S+)/;

/** The error when the process ended before it was ready. */
export class ManagedOpencodeExitError extends Error {
  readonly exitCode: number | null;
  readonly addressInUse: boolean;

  constructor(exitCode: number | null, addressInUse: boolean, output: string) {
    super(`Velmora server exited with code ${exitCode}${addressInUse ? " (EADDRINUSE)" : ""}\n${output}`);
    this.name = "ManagedOpencodeExitError";
    this.exitCode = exitCode;
    this.addressInUse = addressInUse;
  }
}

/** The error when the engine refuses to start with the user's settings. */
export class RefusedStartError extends Error {
  readonly refused: RefusedSettings;

  constructor(refused: RefusedSettings) {
    super(describeRefusedSettings(refused));
    this.refused = refused;
  }
}

/** The error when the process was not ready in time. */
export class ManagedOpencodeTimeoutError extends Error {
  /** True if standard output was blank. The engine may then only be slow. */
  readonly silent: boolean;

  constructor(timeoutMs: number, silent: boolean, output: string) {
    super(`Timeout waiting for Velmora server after ${timeoutMs}ms\n${output}`);
    this.name = "ManagedOpencodeTimeoutError";
    this.silent = silent;
  }
}

/** Waits until the engine is ready, and returns the address that it announces. */
export async function engineReady(
  engine: EngineProcess,
  timeoutMs: number,
  signal?: AbortSignal,
): Promise<string> {
  const output = () => `stdout:\n${engine.stdout}\nstderr:\n${engine.stderr}`;
  const url = await engine.boot({
    timeoutMs,
    signal,
    whenAnnounced(line) {
      const announced = ANNOUNCED_URL.exec(line)?.[1];
      if (announced) return announced;
      throw new Error(`Failed to parse Velmora server URL from: ${line}\n${output()}`);
    },
    timedOut: () => new ManagedOpencodeTimeoutError(timeoutMs, engine.stdout.trim() === "", output()),
    ended() {
      const refused = readRefusedSettingsInOutput(engine.stderr);
      if (refused) return new RefusedStartError(refused);
      const failure = databaseFailure(engine.stderr, engine.env);
      if (failure) return failure;
      const trouble = fileTrouble(engine.stderr);
      if (trouble) return trouble;
      return new ManagedOpencodeExitError(engine.exitCode, engine.foundAddressInUse, output());
    },
  });
  engine.releaseOutput();
  return url;
}

/**
 * Reads the system's error from the output. If the engine can't make or open a folder or file, it prints nothing else.
 */
function fileTrouble(output: string): Error | undefined {
  const [said, code, syscall, path] = /^(E[A-Z]+): .*, (mkdir|open) '(.+)'$/m.exec(output) ?? [];
  return said === undefined ? undefined : Object.assign(new Error(said), { code, syscall, path });
}
