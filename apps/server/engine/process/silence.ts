// Notices an engine that hangs. Such an engine accepts requests, but neither answers them nor makes them fail.

export interface SilenceLimits {
  /** How long the engine may leave all requests unanswered. */
  silenceMs: number;
  /** How long the engine may take to say that it is well. A busy engine must not lose its turns. */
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
  /** Starts with the first request after the last answer. */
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
    // Stop here if the engine has answered a request meanwhile.
    if (this.#timer !== examined) return;
    this.#timer = undefined;
    // Go on watching: a long turn answers late, and its engine may still hang later.
    if (isStillWell) this.noteRequest();
    else onHung();
  }
}
