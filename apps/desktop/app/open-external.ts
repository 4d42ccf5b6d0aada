// Hands an address to the program that the system has for it. Never throws and never hangs.
import { spawn } from "node:child_process";
import { appendFile } from "node:fs/promises";
import { join } from "node:path";
import { withDeadline } from "@tidewell/base/deadline.ts";
import type { ExternalOpenResult } from "@tidewell/types";

/** Name of the file in which evaluation runs write one line of JSON for each address instead of opening it. */
export const EXTERNAL_OPEN_CAPTURE_FILENAME = "tidewell-eval-external-opens.jsonl";
const TIMEOUT_MS = 4_000;

/** What the opener must know of the app. */
export interface ExternalOpenHost {
  isPackaged: boolean;
  userData(): string;
  openExternal(url: string): Promise<void>;
}

export interface ExternalOpenOptions {
  host: ExternalOpenHost;
  env?: NodeJS.ProcessEnv;
  timeoutMs?: number;
  platform?: NodeJS.Platform;
  appendCapture?: (path: string, line: string) => Promise<void>;
  spawnProcess?: typeof spawn;
}

export async function openExternalUrl(
  url: string,
  options: ExternalOpenOptions,
): Promise<ExternalOpenResult> {
  const { host, env = process.env, platform = process.platform, timeoutMs = TIMEOUT_MS } = options;
  if (env.TIDEWELL_SIMULATE_OPEN_EXTERNAL_FAILURE === "1") return failed("simulated failure");
  const isCaptured = shouldCaptureExternalOpens(host.isPackaged, env);
  const open = async () => {
    if (!isCaptured) return host.openExternal(url);
    const append = options.appendCapture ?? appendPrivately;
    return append(join(host.userData(), EXTERNAL_OPEN_CAPTURE_FILENAME), `${JSON.stringify(url)}\n`);
  };
  try {
    await withDeadline(timeoutMs, open, { onTimeout: () => new Error(`timed out after ${timeoutMs}ms`) });
    return { ok: true };
  } catch (error) {
    const result = failed(reasonOf(error));
    if (platform === "win32" && !isCaptured) openWithProtocolHandler(url, options.spawnProcess ?? spawn);
    return result;
  }
}

export function shouldCaptureExternalOpens(isPackaged: unknown, env: NodeJS.ProcessEnv): boolean {
  return (
    isPackaged === false && env.TIDEWELL_DEV_MODE === "1" && env.TIDEWELL_EVAL_CAPTURE_EXTERNAL_OPENS === "1"
  );
}

function failed(error: string): ExternalOpenResult {
  console.error("[shell] openExternal failed:", error);
  return { ok: false, error };
}

/** Opens the address through `rundll32`, for a Windows whose table of programs is broken. */
function openWithProtocolHandler(url: string, spawnProcess: typeof spawn): void {
  console.error("[shell] attempting rundll32 browser fallback");
  const onFailure = (error: unknown) =>
    console.error("[shell] rundll32 browser fallback failed:", reasonOf(error));
  try {
    const child = spawnProcess("rundll32", ["url.dll,FileProtocolHandler", url], {
      detached: true,
      stdio: "ignore",
    });
    child.on("error", onFailure);
    child.unref();
  } catch (error) {
    onFailure(error);
  }
}

function reasonOf(error: unknown): string {
  if (error instanceof Error && error.message.trim() !== "") return error.message;
  return error === undefined || error === null ? "unknown error" : String(error);
}

async function appendPrivately(path: string, line: string): Promise<void> {
  await appendFile(path, line, { mode: 0o600 });
}
