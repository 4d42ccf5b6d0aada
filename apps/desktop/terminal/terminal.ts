// One shell in its terminal. Its output goes to the page no faster than the page takes it. A reloaded page gets the
// latest output once more.
import type { IPty } from "@lydell/node-pty";
import { createInput } from "./pty-input.ts";
import { keepLastOutput } from "./pty-output.ts";
import { endSession } from "./session-end.ts";

/**
 * How many characters may be on their way to the page before the program has to wait. Less than the page reads in a
 * frame.
 */
const MAX_UNDERWAY_CHARACTERS = 32 * 1024;
/** How many characters are kept for a reloaded page: some thousand lines. */
const MAX_KEPT_CHARACTERS = 256 * 1024;

export interface TerminalExit {
  exitCode: number;
  signal: number | undefined;
}

export class Terminal {
  readonly write: (text: string) => void;
  readonly exit: Promise<TerminalExit>;
  readonly #pty: IPty;
  /** Sends output to the page, while the page listens. */
  #send: ((data: string) => void) | undefined;
  #underway = 0;
  readonly #recent: string[] = [];
  #recentLength = 0;
  #isCut = false;

  constructor(pty: IPty) {
    this.#pty = pty;
    this.write = createInput(pty);
    keepLastOutput(pty);
    this.exit = new Promise((resolve) => {
      pty.onExit(({ exitCode, signal }) => resolve({ exitCode, signal }));
    });
    pty.onData((data) => {
      this.#remember(data);
      this.#pass(data);
    });
  }

  showTo(send: (data: string) => void): void {
    this.#send = send;
  }

  /** Sends the latest output in one piece, even if that is empty. */
  repeat(): void {
    const text = this.#recent.join("");
    // The kept text may begin in the middle of a control sequence. So start at its first whole line.
    this.#pass(this.#isCut ? text.slice(text.indexOf("\n") + 1) : text);
  }

  /** Lets the program run on without waiting, as no page takes its output now. */
  showToNobody(): void {
    this.#send = undefined;
    this.#underway = 0;
    this.#pty.resume();
  }

  /** The page has processed this many characters. */
  acknowledge(length: number): void {
    this.#underway = Math.max(0, this.#underway - length);
    if (this.#underway < MAX_UNDERWAY_CHARACTERS / 2) this.#pty.resume();
  }

  resize(cols: number, rows: number): void {
    try {
      this.#pty.resize(cols, rows);
    } catch {
      // The program has just ended.
    }
  }

  /** Ends everything that runs in this terminal, and settles when nothing is left. */
  end(): Promise<void> {
    return endSession(this.#pty, this.exit);
  }

  #pass(data: string): void {
    if (!this.#send) return;
    this.#underway += data.length;
    if (this.#underway > MAX_UNDERWAY_CHARACTERS) this.#pty.pause();
    this.#send(data);
  }

  #remember(data: string): void {
    this.#recent.push(data);
    this.#recentLength += data.length;
    while (this.#recentLength > MAX_KEPT_CHARACTERS) {
      this.#recentLength -= this.#recent.shift()?.length ?? 0;
      this.#isCut = true;
    }
  }
}
