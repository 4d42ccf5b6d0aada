// Notices an engine that hangs: it takes requests and answers none, and fails none of them either.

export interface SilenceLimits {
  /** Without an answer to any request. */
  silenceMs: number;
  /** For the question how it is: one that only has much to do must not lose its turns. */
  patienceMs: number;
}

const LIMITS: SilenceLimits = { silenceMs: 30_000, patienceMs: 30_000 };

interface SilenceOptions {
  isWell: (patienceMs: number) => Promise<boolean>;
  onHung: () => void;
  limits?: SilenceLimits;
}

export class Silence {
  readonly #options: SilenceOptions;
  /** Runs from the first request that nothing has been answered after. */
  #timer: NodeJS.Timeout | undefined;

  constructor(options: SilenceOptions) {
    this.#options = options;
  }

  noteRequest(): void {
    const { silenceMs } = this.#options.limits ?? LIMITS;
    this.#timer ??= setTimeout(() => void this.#examine(), silenceMs).unref();
  }

  noteAnswer(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
  }

  async #examine(): Promise<void> {
    const { isWell, onHung, limits = LIMITS } = this.#options;
    const examined = this.#timer;
    const isStillWell = await isWell(limits.patienceMs);
    // Something was answered meanwhile.
    if (this.#timer !== examined) return;
    this.#timer = undefined;
    // A long turn answers late, and its engine may still come to hang.
    if (isStillWell) this.noteRequest();
    else onHung();
  }
}
