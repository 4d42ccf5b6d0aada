// One shell in its terminal. Its output goes to the page no faster than the page takes it; a page that was
// reloaded gets the latest of it once more.
import type { IPty } from "@lydell/node-pty";
import { createInput } from "./pty-input.ts";
import { keepLastOutput } from "./pty-output.ts";
import { endSession } from "./session-end.ts";

/** Characters that may be on their way to the page before the program has to wait: less than it reads in a frame. */
const MOST_UNDERWAY = 32 * 1024;
/** Characters that are kept: some thousand lines. */
const MOST_RECENT = 256 * 1024;

export interface TerminalExit {
  exitCode: number;
  signal: number | undefined;
}

export class Terminal {
  readonly write: (text: string) => void;
  readonly exit: Promise<TerminalExit>;
  readonly #pty: IPty;
  /** Where output goes while the page listens. */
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

  /** The latest output in one piece, also when there was none. */
  repeat(): void {
    const text = this.#recent.join("");
    // What was cut may have been cut within a control sequence.
    this.#pass(this.#isCut ? text.slice(text.indexOf("\n") + 1) : text);
  }

  /** Nobody takes the output now, and the program need not wait for anybody. */
  showToNobody(): void {
    this.#send = undefined;
    this.#underway = 0;
    this.#pty.resume();
  }

  /** The page has dealt with so many characters. */
  acknowledge(length: number): void {
    this.#underway = Math.max(0, this.#underway - length);
    if (this.#underway < MOST_UNDERWAY / 2) this.#pty.resume();
  }

  resize(cols: number, rows: number): void {
    try {
      this.#pty.resize(cols, rows);
    } catch {
      // The program has just ended.
    }
  }

  /** Settles once nothing is left of all that ran in this terminal. */
  end(): Promise<void> {
    return endSession(this.#pty, this.exit);
  }

  #pass(data: string): void {
    if (!this.#send) return;
    this.#underway += data.length;
    if (this.#underway > MOST_UNDERWAY) this.#pty.pause();
    this.#send(data);
  }

  #remember(data: string): void {
    this.#recent.push(data);
    this.#recentLength += data.length;
    while (this.#recentLength > MOST_RECENT) {
      this.#recentLength -= this.#recent.shift()?.length ?? 0;
      this.#isCut = true;
    }
  }
}
