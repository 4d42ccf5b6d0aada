// Standard output and standard error may lead to a closed pipe or a full disk: the server goes on without them.
import { errorCode } from "@tidewell/base/errors.ts";

const UNAVAILABLE_OUTPUT = new Set(["EPIPE", "ENOSPC", "EDQUOT", "EIO", "ERR_STREAM_DESTROYED"]);

/** What may wait for a reader. Lines beyond are dropped: a pipe that nobody reads would fill the memory. */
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

/** Once per process. Without it, a message that cannot be written ends the process. */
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

/** For a program of our own: all that is printed as an error obeys the limit, the messages of libraries included. */
export function limitWaitingErrors(): void {
  process.stderr.write = new Proxy(process.stderr.write, {
    apply: (write, stream, message) =>
      process.stderr.writableLength < MAX_WAITING_BYTES && Reflect.apply(write, stream, message),
  });
}

/** Having a handler must not hide other failures: they surface as if there were none. */
function raise(error: Error): void {
  setImmediate(() => {
    throw error;
  });
}
