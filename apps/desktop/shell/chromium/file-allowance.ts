// How many files a page may hand over because somebody has asked for them.

/** A click on "Download all", for instance, brings several. */
const FILES_OF_PRESS = 5;

export class FileAllowance {
  /** Of the page that asked for this one, which has had no press of its own yet. */
  opener: FileAllowance | undefined;
  #left = 0;

  pressed(): void {
    this.#left = FILES_OF_PRESS;
  }

  /** The address that was opened may be one of a file. */
  opened(): void {
    this.#left = Math.max(this.#left, 1);
  }

  /** False when nobody has asked for one more. */
  take(): boolean {
    if (this.#left === 0) return this.opener?.take() ?? false;
    this.#left--;
    return true;
  }
}
