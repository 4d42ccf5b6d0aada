// How many files a page may hand over, after a press or a load by the user.

/** More than one, as a click on "Download all", for instance, brings several files. */
const FILES_OF_PRESS = 5;

export class FileAllowance {
  /** The allowance of the page that opened this one. Counts while this page has had no press of its own. */
  opener: FileAllowance | undefined;
  #left = 0;

  pressed(): void {
    this.#left = FILES_OF_PRESS;
  }

  /** Allows one file, as the address that was opened may be that of a file. */
  opened(): void {
    this.#left = Math.max(this.#left, 1);
  }

  /** Uses up one file of the allowance. Returns false when none is left. */
  take(): boolean {
    if (this.#left === 0) return this.opener?.take() ?? false;
    this.#left--;
    return true;
  }
}
