// Makes a page send exact pictures while little moves, and quick ones while much does.
import { sleep } from "@tidewell/base/deadline.ts";
import type { Page } from "./page.ts";

/**
 * How long a movement must last before quick pictures begin. Each change loses a few pictures, which a short movement
 * isn't worth.
 */
const MOTION_MS = 250;
/** A longer pause between two pictures means that nothing moves. A blinking caret makes pauses twice as long. */
const REST_MS = 300;
/** Wait before the next try: between two documents, a page can neither be filmed nor take a size. */
export const RETRY_MS = 50;

type Filmed = Pick<Page, "destroyed" | "startScreencast" | "stopScreencast">;

export class Screencast {
  readonly #page: Filmed;
  isRunning = false;
  #isExact = true;
  /** Counts the requests for a change. Only the last one matters. */
  #changes = 0;
  #movingSince = 0;
  #lastPicture = 0;
  #rest: NodeJS.Timeout | undefined;

  constructor(page: Filmed) {
    this.#page = page;
  }

  async start(): Promise<void> {
    this.isRunning = true;
    await this.#change(true);
  }

  async stop(): Promise<void> {
    this.isRunning = false;
    clearTimeout(this.#rest);
    if (!this.#page.destroyed) await this.#page.stopScreencast();
  }

  /** Must be called for every picture that comes. */
  follow(): void {
    if (!this.isRunning) return;
    const now = performance.now();
    if (now - this.#lastPicture > REST_MS) this.#movingSince = now;
    this.#lastPicture = now;
    clearTimeout(this.#rest);
    if (!this.#isExact) this.#rest = setTimeout(() => void this.#change(true), REST_MS);
    else if (now - this.#movingSince > MOTION_MS) void this.#change(false);
  }

  /** Starts or changes the screencast, and tries again until it works: without pictures, the page would stay white. */
  async #change(isExact: boolean): Promise<void> {
    this.#isExact = isExact;
    const change = ++this.#changes;
    while (this.isRunning && change === this.#changes && !this.#page.destroyed) {
      const kind = isExact ? "exact" : "quick";
      const isDone = await this.#page.startScreencast(kind).then(
        () => true,
        () => false,
      );
      if (isDone) return;
      await sleep(RETRY_MS);
    }
  }
}
