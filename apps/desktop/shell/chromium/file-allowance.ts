// How many files a page may hand over: some after a press of the user, and one in place of a page that was opened.

/** More than one, as a click on "Download all", for instance, brings several files. */
const FILES_OF_PRESS = 5;

export class FileAllowance {
  /** The allowance of the page that opened this one. Counts while this page has had no press of its own. */
  opener: FileAllowance | undefined;
  #left = 0;
  #isOpening = false;

  pressed(): void {
    this.#left = FILES_OF_PRESS;
  }

  /** Ends what presses have allowed, as the user goes elsewhere: they were not for what the next page hands over. */
  leave(): void {
    this.#left = 0;
    this.opener = undefined;
  }

  /** Allows one file until a document arrives, as the address that is opened may be that of a file. */
  opening(isOpening: boolean): void {
    if (isOpening) this.leave();
    this.#isOpening = isOpening;
  }

  /** Uses up one file of the allowance. Returns false when none is left. */
  take(): boolean {
    if (this.#left > 0) this.#left--;
    else if (this.#isOpening) this.#isOpening = false;
    else return this.opener?.take() ?? false;
    return true;
  }
}
