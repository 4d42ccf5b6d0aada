// Protects the server from a standard output that leads to a closed pipe or a full disk. The server goes on without
// that output.
import { errorCode } from "@tidewell/base/errors.ts";

const UNAVAILABLE_OUTPUT = new Set(["EPIPE", "ENOSPC", "EDQUOT", "EIO", "ERR_STREAM_DESTROYED"]);

/** How much may wait for a reader. Further lines are dropped, as a pipe that nobody reads would fill the memory. */
const MAX_WAITING_BYTES = 1024 * 1024;

let switchedOff = false;
let guarded = false;

export function writeStdoutLogLine(line: string): void {
  guardStandardOutputs();
  if (!switchedOff && process.stdout.writableLength < MAX_WAITING_BYTES) process.stdout.write(`${line}\n`);
}

export function switchOffStdoutLogging(): void {
  switchedOff = true;
}

export function isUnavailableLogOutputError(error: unknown): boolean {
  const code = errorCode(error);
  return code !== undefined && UNAVAILABLE_OUTPUT.has(code);
}

/**
 * Handles errors of both outputs, once in each process. Without this, a message that can't be written would end the
 * process.
 */
export function guardStandardOutputs(): void {
  if (guarded) return;
  guarded = true;
  process.stdout.on("error", (error) => {
    if (isUnavailableLogOutputError(error)) switchOffStdoutLogging();
    else raise(error);
  });
  process.stderr.on("error", (error) => {
    if (!isUnavailableLogOutputError(error)) raise(error);
  });
}

/** Applies the limit to everything printed as an error, also by libraries. Only for a program of our own. */
export function limitWaitingErrors(): void {
  process.stderr.write = new Proxy(process.stderr.write, {
    apply: (write, stream, message) =>
      process.stderr.writableLength < MAX_WAITING_BYTES && Reflect.apply(write, stream, message),
  });
}

/** Throws other errors again. The handler must not hide them. */
function raise(error: Error): void {
  setImmediate(() => {
    throw error;
  });
}
