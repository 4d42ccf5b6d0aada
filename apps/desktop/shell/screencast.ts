// Has a page send exact pictures while little happens in it, and quick ones while it moves.
import type { Page } from "./page.ts";

/** Changing over leaves out a few pictures, which a short movement isn't worth. */
const MOTION_MS = 250;
/** More than this between two pictures is no movement; a blinking caret needs twice as long. */
const REST_MS = 300;

type Filmed = Pick<Page, "destroyed" | "startScreencast" | "stopScreencast">;

export class Screencast {
  readonly #page: Filmed;
  #isRunning = false;
  #isExact = true;
  #movingSince = 0;
  #lastPicture = 0;
  #rest: NodeJS.Timeout | undefined;

  constructor(page: Filmed) {
    this.#page = page;
  }

  async start(): Promise<void> {
    this.#isRunning = true;
    await this.#change(true);
  }

  async stop(): Promise<void> {
    this.#isRunning = false;
    clearTimeout(this.#rest);
    if (!this.#page.destroyed) await this.#page.stopScreencast();
  }

  /** To be called for every picture that comes. */
  follow(): void {
    if (!this.#isRunning) return;
    const now = performance.now();
    if (now - this.#lastPicture > REST_MS) this.#movingSince = now;
    this.#lastPicture = now;
    clearTimeout(this.#rest);
    if (!this.#isExact) this.#rest = setTimeout(() => void this.#change(true).catch(() => {}), REST_MS);
    else if (now - this.#movingSince > MOTION_MS) void this.#change(false).catch(() => {});
  }

  async #change(isExact: boolean): Promise<void> {
    this.#isExact = isExact;
    await this.#page.startScreencast(isExact ? "exact" : "quick");
  }
}
