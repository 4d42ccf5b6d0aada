// The server's log file, with one line for each record and one older file beside it. A failure never reaches the code
// that logs.
import { appendFileSync, closeSync, fstatSync, mkdirSync, openSync, renameSync, rmSync } from "node:fs";
import { dirname } from "node:path";
import { envText } from "@tidewell/base/env.ts";

export const SERVER_LOG_FILE_ENV = "TIDEWELL_SERVER_LOG_FILE";
export const DEFAULT_SERVER_LOG_FILE_MAX_BYTES = 20 * 1024 * 1024;

export interface ServerLogFileSink {
  readonly path: string;
  write(line: string): void;
  close(): void;
}

let processSink: ServerLogFileSink | null | undefined;

/** Returns the process's one log file, or null. The first call decides. The file is opened at the first write. */
export function resolveServerLogFileSink(env: NodeJS.ProcessEnv = process.env): ServerLogFileSink | null {
  if (processSink === undefined) {
    const path = envText(SERVER_LOG_FILE_ENV, env);
    processSink = path ? createServerLogFileSink({ path }) : null;
  }
  return processSink;
}

export function resetServerLogFileSink(): void {
  processSink?.close();
  processSink = undefined;
}

export function createServerLogFileSink(options: { path: string; maxBytes?: number }): ServerLogFileSink {
  return new LogFile(options.path, options.maxBytes ?? DEFAULT_SERVER_LOG_FILE_MAX_BYTES);
}

/**
 * Writes synchronously to an open file. A stream would open the file in the background, while a rotation may be
 * renaming it.
 */
class LogFile implements ServerLogFileSink {
  readonly path: string;
  readonly #maxBytes: number;
  #descriptor: number | undefined;
  #bytes = 0;
  #disabled = false;

  constructor(path: string, maxBytes: number) {
    this.path = path;
    this.#maxBytes = maxBytes;
  }

  write(line: string): void {
    if (this.#disabled) return;
    try {
      const text = Buffer.from(`${line}\n`);
      appendFileSync(this.#openWithRoom(), text);
      this.#bytes += text.length;
    } catch {
      this.#disabled = true;
      this.close();
    }
  }

  close(): void {
    const descriptor = this.#descriptor;
    this.#descriptor = undefined;
    if (descriptor !== undefined) attempt(() => closeSync(descriptor));
  }

  #openWithRoom(): number {
    if (this.#descriptor === undefined) {
      mkdirSync(dirname(this.path), { recursive: true });
      this.#descriptor = openSync(this.path, "a");
      this.#bytes = fstatSync(this.#descriptor).size;
    }
    if (this.#bytes < this.#maxBytes) return this.#descriptor;
    this.#rotate();
    this.#descriptor = openSync(this.path, "a");
    return this.#descriptor;
  }

  /** Starts a new file. If the rename is refused, the old file goes on growing until the next attempt. */
  #rotate(): void {
    this.close();
    const older = `${this.path}.1`;
    attempt(() => rmSync(older, { force: true }));
    attempt(() => renameSync(this.path, older));
    this.#bytes = 0;
  }
}

function attempt(step: () => void): void {
  try {
    step();
  } catch {
    // Logging goes on without this step, whatever has failed.
  }
}
