// Log lines on standard output. It may lead to a closed pipe or a full disk: then it falls silent for good.
import { errorCode } from "../base/errors.ts";

const UNAVAILABLE_OUTPUT = new Set(["EPIPE", "ENOSPC", "EDQUOT", "EIO", "ERR_STREAM_DESTROYED"]);

let switchedOff = false;
let handlerInstalled = false;

export function writeStdoutLogLine(line: string): void {
  ensureStdoutErrorHandler();
  if (!switchedOff) process.stdout.write(`${line}\n`);
}

export function switchOffStdoutLogging(): void {
  switchedOff = true;
}

export function isUnavailableLogOutputError(error: unknown): boolean {
  const code = errorCode(error);
  return code !== undefined && UNAVAILABLE_OUTPUT.has(code);
}

function ensureStdoutErrorHandler(): void {
  if (handlerInstalled) return;
  handlerInstalled = true;
  process.stdout.on("error", (error) => {
    if (isUnavailableLogOutputError(error)) return switchOffStdoutLogging();
    // Having a handler must not hide other failures: they surface as if there were none.
    setImmediate(() => {
      throw error;
    });
  });
}
