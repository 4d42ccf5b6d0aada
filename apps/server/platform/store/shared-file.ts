// A small file that several programs of one user read and change, such as two servers and the desktop app. Each read
// first checks whether the file has changed. Each change starts from the file's present content.
import { readFileSync, statSync } from "node:fs";
import { writeFileAtomic } from "@tidewell/base/files.ts";
import { notRegularFile } from "@tidewell/base/read-file.ts";
import { onFileChange } from "./file-changes.ts";
import { withFileLock } from "./file-lock.ts";

export interface SharedFileOptions<T> {
  path: string;
  /** Parses the text; undefined stands for a missing file. Throws for a text that can't be used. */
  parse: (text: string | undefined) => T;
  render: (value: T) => string;
  /** Permission bits. If absent, an existing file keeps its own. */
  mode?: number;
  /** Makes the error for a file that can't be read or parsed. Such a file is never replaced. */
  unusable: (cause: unknown) => Error;
  /** Called once when the file has become unusable. */
  onDamage?: (error: Error) => void;
}

/** Called after a change. `isOwn` is true for a change made here, false for one by another program, or by hand. */
export type ChangeListener = (isOwn: boolean) => unknown;

interface Reading<T> {
  /**
   * Identifies this state of the file, or null for a file that changed so recently that a later state could look the
   * same.
   */
  stamp: string | null;
  text: string | undefined;
  value: T;
}

/** Changes within this time may have the same time stamp. */
const CLOCK_STEP_MS = 100;

/**
 * Reads and changes the file. Reads synchronously, like the database beside it: the file is small, and a request waits
 * for its content.
 */
export class SharedFile<T> {
  readonly #options: SharedFileOptions<T>;
  readonly #listeners = new Set<ChangeListener>();
  #stopLooking: () => unknown = () => {};
  #latest: Reading<T> | undefined;
  #isDamaged = false;
  /** The text that the listeners know. */
  #told: string | undefined;
  /** The text of a change in progress. A check may find it in the file before the listeners were told. */
  #writing: string | undefined;

  constructor(options: SharedFileOptions<T>) {
    this.#options = options;
  }

  /** Returns the present content. If the file has become unusable, its last usable content stays in force. */
  read(): T {
    try {
      return this.#readNow().value;
    } catch (error) {
      if (!this.#latest) throw error;
      return this.#latest.value;
    }
  }

  /**
   * Changes the content. `edit` returns the new one, or undefined if nothing should change. Settles with true if there
   * was a change.
   */
  change(edit: (value: T) => T | undefined): Promise<boolean> {
    const { path, render, mode } = this.#options;
    return withFileLock(path, async () => {
      const before = this.#readNow();
      const value = edit(before.value);
      if (value === undefined) return false;
      const text = render(value);
      this.#writing = text;
      await writeFileAtomic(path, text, { mode, dirMode: 0o700 }).finally(() => {
        this.#writing = undefined;
      });
      this.#latest = { stamp: null, text, value };
      // Another program's change comes first, as this one was made on top of it.
      if (before.text !== this.#told) this.#tell(before.text, false);
      this.#tell(text, true);
      return true;
    });
  }

  /** Calls the listener after every change, whoever made it. Returns the function that ends this. */
  onChange(listener: ChangeListener): () => void {
    if (this.#listeners.size === 0) {
      // The last known text may be outdated. The first look then reports the difference.
      this.#told = this.#latest?.text ?? this.#readText();
      this.#stopLooking = onFileChange([this.#options.path], async () => this.#look());
    }
    this.#listeners.add(listener);
    return () => {
      this.#listeners.delete(listener);
      if (this.#listeners.size === 0) this.#stopLooking();
    };
  }

  #look(): void {
    const text = this.#readText();
    if (text !== this.#told && text !== this.#writing) this.#tell(text, false);
  }

  #tell(text: string | undefined, isOwn: boolean): void {
    this.#told = text;
    for (const listener of [...this.#listeners]) listener(isOwn);
  }

  #readText(): string | undefined {
    try {
      return this.#readNow().text;
    } catch {
      return this.#told;
    }
  }

  #readNow(): Reading<T> {
    const { path, parse, unusable, onDamage } = this.#options;
    try {
      const info = statSync(path, { bigint: true, throwIfNoEntry: false });
      const stamp = info ? [info.ino, info.size, info.mtimeNs, info.ctimeNs].join() : "";
      if (this.#latest?.stamp === stamp) return this.#latest;
      // A pipe must not be read, as reading it might never end.
      if (info && !info.isFile()) throw notRegularFile(path);
      // Read after `stat`. If the file changes in between, its stamp differs at the next look.
      const text = info && readFileSync(path, "utf8");
      const isSettled = !info || Date.now() - Number(info.mtimeMs) > CLOCK_STEP_MS;
      this.#latest = { stamp: isSettled ? stamp : null, text, value: parse(text) };
      this.#isDamaged = false;
      return this.#latest;
    } catch (cause) {
      const error = unusable(cause);
      if (!this.#isDamaged) onDamage?.(error);
      this.#isDamaged = true;
      throw error;
    }
  }
}
