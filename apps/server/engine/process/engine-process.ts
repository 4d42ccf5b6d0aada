// Runs one engine process, of either generation. The process is recorded before it exists, read from its first line on,
// and ended.
import { type ChildProcess, spawn } from "node:child_process";
import { withDeadline } from "@tidewell/base/deadline.ts";
import { createEngineStartupLineReader, EngineOutput } from "./engine-output.ts";
import type { EngineRecord } from "./engine-record.ts";
import { guardMemory } from "./memory-guard.ts";
import { createManagedProcessClose, type ManagedProcessClose } from "./process-close.ts";
import { agentCommandsOf, endGroup, endPrograms } from "./started-programs.ts";
import { removeUnpackedLibraries } from "./unpacked-libraries.ts";

/**
 * How long to wait for the last output. A program that the engine started may hold the pipes open after the engine's
 * end.
 */
const LAST_OUTPUT_MS = 1000;

/** The process ids of the living engines that lead a group of their own. */
const ownGroups = new Set<number>();

/** Ends all engines with everything that the agent runs. For a server that ends without having closed its engines. */
export function endOwnGroups(): void {
  for (const pid of ownGroups) {
    const commands = agentCommandsOf(pid);
    removeUnpackedLibraries(pid);
    endGroup(pid);
    endPrograms(commands);
  }
}

export interface EngineProcessOptions {
  command: string;
  args: string[];
  cwd?: string;
  env: NodeJS.ProcessEnv;
  /** The address where the engine will listen, and the `Authorization` value that it will accept. */
  url: string;
  authProbe: string;
  record?: EngineRecord;
  /** Matches the line that names the engine's address. Only standard output counts, not standard error. */
  announcement: RegExp;
  /**
   * True for a process group of its own. Ctrl+C in the server's terminal then doesn't end the engine before the server
   * can wind it down.
   */
  ownGroup?: boolean;
  termTimeoutMs?: number;
  killTimeoutMs?: number;
}

export interface EngineBoot<T> {
  timeoutMs: number;
  /** Ends the start, and with it the process. */
  signal?: AbortSignal;
  /**
   * Called with the first line that matches the announcement. `limit` fires when the time is over or the process has
   * ended.
   */
  whenAnnounced: (line: string, limit: AbortSignal) => T | Promise<T>;
  timedOut: () => Error;
  /** Makes the error for a process that ended before it was ready. */
  ended: () => Error;
}

export class EngineProcess implements ManagedProcessClose {
  readonly isAlive: () => boolean;
  /** Resolves when the process has ended, for whatever reason. */
  readonly exited: Promise<void>;
  readonly close: () => Promise<void>;
  readonly env: NodeJS.ProcessEnv;
  readonly #child: ChildProcess;
  readonly #stdout: EngineOutput;
  readonly #stderr: EngineOutput;
  readonly #announced: Promise<string>;
  /** Resolves when the process has ended and its last output is read. Rejects if the process never began. */
  readonly #finished: Promise<void>;

  constructor(options: EngineProcessOptions) {
    const { command, args, cwd, env, url, authProbe, record } = options;
    this.env = env;
    record?.expect(url, authProbe);
    const detached = options.ownGroup === true && process.platform !== "win32";
    const child = spawn(command, args, {
      cwd,
      env,
      detached,
      stdio: ["ignore", "pipe", "pipe"],
      windowsHide: true,
    });
    const { pid } = child;
    record?.started(pid);
    if (pid !== undefined) child.once("exit", guardMemory(pid));
    if (detached && pid !== undefined) {
      ownGroups.add(pid);
      child.once("exit", () => {
        ownGroups.delete(pid);
        endGroup(pid);
      });
    }
    this.#child = child;
    this.#finished = new Promise((resolve, reject) => {
      // Use `on`, not `once`: a later error without a listener would end the server.
      child.on("error", reject);
      child.once("close", resolve);
      child.once("exit", () => setTimeout(resolve, LAST_OUTPUT_MS).unref());
    });
    // Avoid an unhandled rejection. `boot` reports the failure.
    this.#finished.catch(() => {});
    const { isAlive, exited, close } = createManagedProcessClose(child, options);
    this.isAlive = isAlive;
    this.exited = exited;
    this.close = close;

    let announce = (_line: string) => {};
    this.#announced = new Promise((resolve) => {
      announce = resolve;
    });
    const lines = createEngineStartupLineReader((line) => {
      if (!options.announcement.test(line)) return;
      lines.stop();
      announce(line);
    });
    this.#stdout = new EngineOutput(child.stdout, (text) => lines.write(text));
    this.#stderr = new EngineOutput(child.stderr);
  }

  get pid(): number | undefined {
    return this.#child.pid;
  }

  get exitCode(): number | null {
    return this.#child.exitCode;
  }

  /** The end of the process's standard output so far. */
  get stdout(): string {
    return this.#stdout.tail;
  }

  get stderr(): string {
    return this.#stderr.tail;
  }

  get foundAddressInUse(): boolean {
    return this.#stdout.namesAddressInUse() || this.#stderr.namesAddressInUse();
  }

  /** Discards the process's later output unread. */
  releaseOutput(): void {
    this.#stdout.release();
    this.#stderr.release();
  }

  /** Waits until the process is ready. If it doesn't get ready, it is closed before this call rejects. */
  async boot<T>({ timeoutMs, signal, whenAnnounced, timedOut, ended }: EngineBoot<T>): Promise<T> {
    const failed = async () => {
      await this.#finished;
      throw ended();
    };
    const ready = async (limit: AbortSignal) => {
      const result = await whenAnnounced(await this.#announced, limit);
      return this.isAlive() ? result : failed();
    };
    try {
      return await withDeadline(timeoutMs, (limit) => Promise.race([ready(limit), failed()]), {
        signal,
        onTimeout: timedOut,
      });
    } catch (error) {
      if (this.pid !== undefined) await this.close();
      throw error;
    }
  }
}
