// Lets small shells start programs, and wait for drives. To start a program by itself, a large process first copies the
// tables of all its memory, and stands still meanwhile.
import { type ChildProcessByStdio, spawn } from "node:child_process";
import { Socket } from "node:net";
import type { Readable, Writable } from "node:stream";
import { setImmediate as nextTurn } from "node:timers/promises";
import { withDeadline } from "./deadline.ts";
import { KeyedChain } from "./keyed-chain.ts";

/** Ends each answer. No path is like it. */
const END = "\0.\0";
const MAX_IDLE = 4;

/** All shells of this process. */
const running = new Set<Shell>();
/**
 * Ends all shells with this process. A shell that hangs could keep others that wait for the drive from being killed,
 * such as this process's own threads.
 */
const endShells = () => {
  for (const shell of running) shell.end();
};

/** Shells that run the same lines for each question. */
export class Shells {
  readonly #script: string;
  /** Shells that have answered, and wait for the next question. */
  readonly #idle: Shell[] = [];
  /** Lets questions take or start their shells one after another. None waits there for another's answer. */
  readonly #turns = new KeyedChain();

  /** The lines find the question in "$line", and write the answer. */
  constructor(lines: string) {
    this.#script = `while IFS= read -r line; do ${lines}\nprintf '\\0.\\0'; done`;
  }

  /**
   * Returns what the lines have written, after the limit what they have written until then. Fails for a question of
   * several lines, and without a shell.
   */
  async ask(question: string, limitMs?: number): Promise<string> {
    if (/[\0\n]/.test(question)) throw new Error("A shell can't be asked about a line break");
    const asked = (await this.#turns.run("", () => this.#nextIdle())) ?? new Shell(this.#script);
    try {
      const answering = asked.ask(question);
      const answer = await (limitMs === undefined ? answering : withDeadline(limitMs, () => answering));
      this.#idle.push(asked);
      if (!this.#turns.isBusy("")) for (const spare of this.#idle.splice(MAX_IDLE)) spare.end();
      return answer;
    } catch (error) {
      if (asked.hasEnded) throw error;
      asked.end();
      return asked.written;
    }
  }

  /**
   * Returns undefined if a further shell is needed. Before, those at work get a moment to answer, so that hundreds of
   * questions share few shells.
   */
  async #nextIdle(): Promise<Shell | undefined> {
    if (this.#idle.length === 0) await nextTurn();
    let shell = this.#idle.pop();
    while (shell?.hasEnded) shell = this.#idle.pop();
    return shell;
  }
}

class Shell {
  hasEnded = false;
  /** The part of the answer that has arrived. */
  written = "";
  readonly #process: ChildProcessByStdio<Writable, Readable, null>;
  #settle: { resolve: (answer: string) => void; reject: (reason: unknown) => void } | undefined;

  constructor(script: string) {
    this.#process = spawn("/bin/sh", ["-c", script], {
      cwd: "/",
      env: { PATH: process.env.PATH },
      stdio: ["pipe", "pipe", "ignore"],
      // Ctrl+C in a terminal reaches all of its group.
      detached: true,
    });
    const { stdin, stdout } = this.#process;
    if (running.size === 0) process.once("exit", endShells);
    running.add(this);
    this.#process.unref();
    for (const pipe of [stdin, stdout]) if (pipe instanceof Socket) pipe.unref();
    stdout.setEncoding("utf8").on("data", (piece: string) => {
      this.written += piece;
      if (!this.written.endsWith(END)) return;
      this.#settle?.resolve(this.written.slice(0, -END.length));
      this.written = "";
    });
    const fail = (reason: unknown) => this.#fail(reason);
    stdin.on("error", fail);
    this.#process.on("error", fail).on("exit", () => fail(new Error("The shell has ended")));
  }

  /** Asks one question. The next one must wait for the answer. */
  ask(question: string): Promise<string> {
    return new Promise((resolve, reject) => {
      this.#settle = { resolve, reject };
      this.#process.stdin.write(`${question}\n`);
    });
  }

  /** Ends the shell with what it runs. */
  end(): void {
    const { pid, exitCode, signalCode } = this.#process;
    if (pid !== undefined && exitCode === null && signalCode === null) process.kill(-pid, "SIGKILL");
  }

  #fail(reason: unknown): void {
    this.hasEnded = true;
    running.delete(this);
    if (running.size === 0) process.off("exit", endShells);
    this.#settle?.reject(reason);
  }
}
