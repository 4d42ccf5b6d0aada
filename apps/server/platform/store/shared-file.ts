// A small file that several programs of one user read and change, such as two servers and the desktop app. Each read
// first looks whether the file has changed, and each change starts from what it says now.
import { readFileSync, statSync } from "node:fs";
import { writeFileAtomic } from "@tidewell/base/files.ts";
import { notRegularFile } from "@tidewell/base/read-file.ts";
import { onFileChange } from "./file-changes.ts";
import { withFileLock } from "./file-lock.ts";

export interface SharedFileOptions<T> {
  path: string;
  /** Nothing stands for a missing file. Fails for a text that can't be used. */
  parse: (text: string | undefined) => T;
  render: (value: T) => string;
  /** Permission bits; without them an existing file keeps its own. */
  mode?: number;
  /** What a file that can't be read or parsed fails with. It is never replaced. */
  unusable: (cause: unknown) => Error;
  /** Called once when the file has become unusable. */
  onDamage?: (error: Error) => void;
}

/** `isOwn` tells a change made here from one by another program, or by hand. */
export type ChangeListener = (isOwn: boolean) => unknown;

interface Reading<T> {
  /** Tells the file from every later state of it; null while it is too young for that. */
  stamp: string | null;
  text: string | undefined;
  value: T;
}

/** Changes that follow each other faster than this may have the same time stamp. */
const CLOCK_STEP_MS = 100;

/** Reads synchronously, as the database beside it does: the file is small, and a request waits for it. */
export class SharedFile<T> {
  readonly #options: SharedFileOptions<T>;
  readonly #listeners = new Set<ChangeListener>();
  #stopLooking: () => unknown = () => {};
  #latest: Reading<T> | undefined;
  #isDamaged = false;
  /** The text that listeners were last told of. */
  #told: string | undefined;
  /** Of the change that is under way: a look may find it in the file before it is told. */
  #writing: string | undefined;

  constructor(options: SharedFileOptions<T>) {
    this.#options = options;
  }

  /** What the file says now. When it has become unusable, what it said before stays in force. */
  read(): T {
    try {
      return this.#readNow().value;
    } catch (error) {
      if (!this.#latest) throw error;
      return this.#latest.value;
    }
  }

  /** `edit` gives the new content, or nothing when there is nothing to change; true when there was. */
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
      // Tells first of another program's change that this one was made on top of.
      if (before.text !== this.#told) this.#tell(before.text, false);
      this.#tell(text, true);
      return true;
    });
  }

  /** Calls the listener after every change, whoever made it. The returned function ends that. */
  onChange(listener: ChangeListener): () => void {
    if (this.#listeners.size === 0) {
      // What was read before may be outdated; then this look tells of it.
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
      // Reading a pipe would never end.
      if (info && !info.isFile()) throw notRegularFile(path);
      // Read after `stat`: a change in between gives another stamp at the next look.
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
