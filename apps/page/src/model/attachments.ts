// Files that go with the next prompt of a conversation. They stay with the conversation while the person turns to
// another one. Once they have arrived, they also survive a reload.
import type { Inbox } from "./inbox.ts";
import { type Memory, recallJson } from "./memory.ts";
import type { Attachment, Store } from "./state.ts";

const NAME = "attachments";

export class Attachments {
  readonly #store: Store;
  readonly #memory: Memory;
  readonly #inbox: Inbox;

  constructor(store: Store, memory: Memory, inbox: Inbox) {
    this.#store = store;
    this.#memory = memory;
    this.#inbox = inbox;
    store.set({ attachments: recallJson(memory, NAME) ?? [] });
  }

  get #all(): readonly Attachment[] {
    return this.#store.get().attachments;
  }

  add(draft: string, files: Iterable<File>, areOnDisk?: boolean): void {
    for (const file of files) void this.#bring(draft, file, areOnDisk);
  }

  remove(gone: readonly Attachment[]): void {
    const ids = new Set(gone.map(({ id }) => id));
    this.#set(this.#all.filter(({ id }) => !ids.has(id)));
  }

  /**
   * Discards files that will go with no prompt. They leave the folder too, so that the agent doesn't find them, unless
   * a message names them already.
   */
  discard(unwanted: readonly Attachment[]): void {
    this.remove(unwanted);
    for (const { file, isNamed } of unwanted) if (file && !isNamed) this.#inbox.takeOut(file);
  }

  /** Puts files back whose prompt could not be sent. They may still be there, if the page ended just then. */
  putBack(files: readonly Attachment[]): void {
    const urls = new Set(files.map(({ file }) => file?.url));
    this.#set([...files, ...this.#all.filter(({ file }) => !file || !urls.has(file.url))]);
  }

  move(from: string, to: string): void {
    this.#set(this.#all.map((one) => (one.draft === from ? { ...one, draft: to } : one)));
  }

  async #bring(draft: string, file: File, isOnDisk?: boolean): Promise<void> {
    const coming: Attachment = { id: Math.random().toString(36), draft, name: file.name };
    this.#set([...this.#all, coming]);
    const arrived = await this.#inbox.put(file, isOnDisk);
    if (!arrived) return this.remove([coming]);
    // Take the file out again if the person has discarded it on its way.
    if (!this.#all.some(({ id }) => id === coming.id)) return this.#inbox.takeOut(arrived);
    this.#set(this.#all.map((one) => (one.id === coming.id ? { ...one, file: arrived } : one)));
  }

  #set(attachments: readonly Attachment[]): void {
    this.#store.set({ attachments });
    const here = attachments.filter(({ file }) => file);
    this.#memory.keep(NAME, here.length > 0 ? JSON.stringify(here) : "");
  }
}
