// The time between an engine's spawn and the line in which it announces its address.
import type { ChildProcess } from "node:child_process";
import type { Readable } from "node:stream";
import { StringDecoder } from "node:string_decoder";
import { appendEngineOutputTail, createEngineStartupLineReader } from "./engine-output.ts";

const READY_PREFIX = "opencode server listening";
const READY_URL = /on\s+(https?:\/\/\S+)/;

/** The process ended before it was ready. */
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

/** The process was not ready in time. */
export class ManagedOpencodeTimeoutError extends Error {
  /** Nothing but white space came on standard output: it may only be slow. */
  readonly silent: boolean;

  constructor(timeoutMs: number, silent: boolean, output: string) {
    super(`Timeout waiting for Velmora server after ${timeoutMs}ms\n${output}`);
    this.name = "ManagedOpencodeTimeoutError";
    this.silent = silent;
  }
}

/**
 * The URL that the engine announces. Both output pipes stay open and are read to their end afterwards:
 * an engine that writes into a full pipe would stop.
 */
export function engineReady(child: ChildProcess, timeoutMs: number, signal?: AbortSignal): Promise<string> {
  return new Promise((resolve, reject) => {
    const stdout = new StartupOutput();
    const stderr = new StartupOutput();
    const output = () => `stdout:\n${stdout.tail}\nstderr:\n${stderr.tail}`;

    const lines = createEngineStartupLineReader((line) => {
      if (!line.startsWith(READY_PREFIX)) return;
      const url = READY_URL.exec(line)?.[1];
      if (url) settle(() => resolve(url));
      else fail(new Error(`Failed to parse Velmora server URL from: ${line}\n${output()}`));
    });
    const onStdout = (chunk: Buffer) => lines.write(stdout.add(chunk));
    const onStderr = (chunk: Buffer) => void stderr.add(chunk);
    // "close" comes after "exit", when the pipes have ended too: a process that inherited them may
    // still be writing the reason.
    const onClose = (exitCode: number | null) => {
      const addressInUse = stdout.namesAddressInUse() || stderr.namesAddressInUse();
      fail(new ManagedOpencodeExitError(exitCode, addressInUse, output()));
    };
    const timer = setTimeout(() => {
      fail(new ManagedOpencodeTimeoutError(timeoutMs, stdout.tail.trim() === "", output()));
    }, timeoutMs);

    const fail = (error: Error) => settle(() => reject(error));
    const onAbort = () => fail(signal?.reason);
    const settle = (finish: () => void) => {
      clearTimeout(timer);
      signal?.removeEventListener("abort", onAbort);
      lines.stop();
      child.off("close", onClose);
      child.stdout?.off("data", onStdout).resume();
      child.stderr?.off("data", onStderr).resume();
      finish();
    };

    readForLife(child.stdout, onStdout);
    readForLife(child.stderr, onStderr);
    child.on("close", onClose);
    // Stays: a process error without a listener would end the server.
    child.on("error", fail);
    if (signal?.aborted) onAbort();
    else signal?.addEventListener("abort", onAbort, { once: true });
  });
}

function readForLife(stream: Readable | null, onData: (chunk: Buffer) => void): void {
  stream?.on("data", onData).on("error", () => {});
}

/** The word must stand alone: something has to follow it, or the stream has to end there. */
const ADDRESS_IN_USE = /(?<!\w)EADDRINUSE(?=\W)/;
const ADDRESS_IN_USE_LAST = /(?<!\w)EADDRINUSE$/;
const OVERLAP_CHARS = 16;

class StartupOutput {
  tail = "";
  readonly #decoder = new StringDecoder("utf8");
  #addressInUse = false;

  /** Returns the chunk as text. */
  add(chunk: Buffer): string {
    const text = this.#decoder.write(chunk);
    // The word may be split between chunks, and much later output may push it out of the tail.
    const cut = this.tail.length > OVERLAP_CHARS ? "_" : "";
    this.#addressInUse ||= ADDRESS_IN_USE.test(cut + this.tail.slice(-OVERLAP_CHARS) + text);
    this.tail = appendEngineOutputTail(this.tail, text);
    return text;
  }

  namesAddressInUse(): boolean {
    return this.#addressInUse || ADDRESS_IN_USE_LAST.test(this.tail);
  }
}
