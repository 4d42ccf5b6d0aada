// The app always quits, and in bounded time: services get a while to stop, then are killed, then the process ends.
import type { CancellableNotice } from "../shell/index.ts";

export type QuitPhase = "idle" | "stopping" | "quitting" | "gone";

export interface QuitSequencerOptions {
  /** Stops the app's services. */
  stop(): Promise<unknown>;
  /** Asks the shell to quit. The shell then gives its notice "before-quit" again. */
  quit(): void;
  /** Ends the process at once. */
  exit(): void;
  /** Kills what the app owns and could not stop. */
  forceKill?: () => Promise<unknown>;
  stopDeadlineMs?: number;
  forceKillBudgetMs?: number;
  exitFailsafeMs?: number;
  report?: (message: string, error?: unknown) => void;
}

export interface QuitSequencer {
  handleBeforeQuit(notice: CancellableNotice): void;
  handleWillQuit(): void;
  phase(): QuitPhase;
}

export function createQuitSequencer(options: QuitSequencerOptions): QuitSequencer {
  return new Sequencer(options);
}

class Sequencer implements QuitSequencer {
  readonly #options: QuitSequencerOptions;
  readonly #report: (message: string, error?: unknown) => void;
  #phase: QuitPhase = "idle";
  #failsafe: NodeJS.Timeout | undefined;

  constructor(options: QuitSequencerOptions) {
    this.#options = options;
    this.#report = options.report ?? console.error;
  }

  phase(): QuitPhase {
    return this.#phase;
  }

  handleBeforeQuit(notice: CancellableNotice): void {
    // This sequence asks the shell to quit at its end, which gives the same notice again.
    if (this.#phase === "quitting" || this.#phase === "gone") return;
    notice.preventDefault();
    if (this.#phase === "stopping") return;
    this.#phase = "stopping";
    void this.#stop();
  }

  handleWillQuit(): void {
    this.#phase = "gone";
    clearTimeout(this.#failsafe);
  }

  async #stop(): Promise<void> {
    const { stop, stopDeadlineMs = 10_000 } = this.#options;
    const deadline = setTimeout(() => {
      const reason = `stopping services took longer than ${stopDeadlineMs}ms`;
      void this.#forceKill(reason).then(() => this.#resume(reason));
    }, stopDeadlineMs);
    try {
      await stop();
    } catch (error) {
      this.#report("[desktop] stop services before quit failed", error);
    }
    clearTimeout(deadline);
    this.#resume();
  }

  async #forceKill(reason: string): Promise<void> {
    const { forceKill, forceKillBudgetMs = 6_000 } = this.#options;
    if (!forceKill) return;
    const killed = Promise.resolve()
      .then(forceKill)
      .catch((error) => this.#report(`[desktop] ${reason}; force kill failed`, error));
    let budget: NodeJS.Timeout | undefined;
    const isOver = new Promise((resolve) => {
      budget = setTimeout(resolve, forceKillBudgetMs);
    });
    await Promise.race([killed, isOver]);
    clearTimeout(budget);
  }

  /**
   * Goes on after the services have stopped or the deadline has passed, whichever comes first. The later of the two
   * changes nothing.
   */
  #resume(reason?: string): void {
    if (this.#phase !== "stopping") return;
    this.#phase = "quitting";
    if (reason) this.#report(`[desktop] ${reason}; quitting anyway`);
    // In a later turn of the event loop: the shell reads whether its quit was cancelled only after its notice has
    // returned.
    setTimeout(() => {
      const { quit, exit, exitFailsafeMs = 5_000 } = this.#options;
      this.#failsafe = setTimeout(() => {
        if (this.#phase === "gone") return;
        this.#report("[desktop] quit did not complete; exiting");
        exit();
      }, exitFailsafeMs);
      quit();
    }, 0);
  }
}
