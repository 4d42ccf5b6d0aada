// Lets small shells start programs, and wait for drives. To start a program by itself, a large process first copies the
// tables of all its memory, and stands still meanwhile.
import { type ChildProcessByStdio, spawn } from "node:child_process";
import { Socket } from "node:net";
import type { Readable, Writable } from "node:stream";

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

  /** The lines find the question in "$line", and write the answer. */
  constructor(lines: string) {
    this.#script = `while IFS= read -r line; do ${lines}\nprintf '\\0.\\0'; done`;
  }

  /** Returns what the lines have written. Fails for a question of several lines, and without a shell. */
  async ask(question: string): Promise<string> {
    if (/[\0\n]/.test(question)) throw new Error("A shell can't be asked about a line break");
    let shell = this.#idle.pop();
    while (shell?.hasEnded) shell = this.#idle.pop();
    shell ??= new Shell(this.#script);
    const answer = await shell.ask(question);
    if (this.#idle.length < MAX_IDLE) this.#idle.push(shell);
    else shell.end();
    return answer;
  }
}

class Shell {
  hasEnded = false;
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
    let text = "";
    stdout.setEncoding("utf8").on("data", (piece: string) => {
      text += piece;
      if (!text.endsWith(END)) return;
      this.#settle?.resolve(text.slice(0, -END.length));
      text = "";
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

  end(): void {
    this.#process.kill("SIGKILL");
  }

  #fail(reason: unknown): void {
    this.hasEnded = true;
    running.delete(this);
    if (running.size === 0) process.off("exit", endShells);
    this.#settle?.reject(reason);
  }
}
