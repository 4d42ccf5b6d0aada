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
  /** When the first request was sent that nothing has been answered after. */
  #since: number | undefined;

  constructor(options: SilenceOptions) {
    this.#options = options;
  }

  noteRequest(now = Date.now()): void {
    const { silenceMs, patienceMs } = this.#options.limits ?? LIMITS;
    this.#since ??= now;
    if (now - this.#since < silenceMs) return;
    this.#since = undefined;
    void this.#examine(patienceMs);
  }

  noteAnswer(): void {
    this.#since = undefined;
  }

  async #examine(patienceMs: number): Promise<void> {
    const { isWell, onHung } = this.#options;
    if (!(await isWell(patienceMs))) onHung();
  }
}
