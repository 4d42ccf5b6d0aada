// Keeps what was read of the PDFs in conversations, for later processes. Reading a scan again takes a while, and its
// file may have changed by then. Unlike the copies in a workspace, these files lie where only the person's own programs
// write.
import { createHash } from "node:crypto";
import { mkdir, readdir, readFile, rm, stat, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { writeFileAtomic } from "@tidewell/base/files.ts";
import { ensureDir, exists } from "@tidewell/base/own-files.ts";
import type { DerivedPdf, RenderedPdfPage } from "./derived-pdf.ts";
import { memoryKey } from "./memory.ts";

export interface KeptPdf {
  derived: DerivedPdf;
  /** Page images by page number. */
  images: ReadonlyMap<number, Uint8Array>;
  /** Pages that could not be drawn in time. Another attempt isn't worth the wait. */
  late: readonly number[];
}

const RECORD = "record.json";
const VERSION = 1;
/** Folder with an empty file for each conversation that has the document. */
const USERS = "conversations";
const UNUSED_MS = 30 * 24 * 60 * 60 * 1000;
const SAFE_ID = /^[\w-]{1,100}$/;

export class KeptPdfs {
  readonly #folder: string;

  constructor(folder: string) {
    this.#folder = folder;
  }

  /** Returns the document, or undefined if it was never kept or can't be read. */
  async read(scope: string, digest: string, conversation: string): Promise<KeptPdf | undefined> {
    const place = this.#placeOf(scope, digest);
    try {
      const { version, derived, late } = JSON.parse(await readFile(join(place, RECORD), "utf8"));
      if (version !== VERSION || derived.sha256 !== digest) return undefined;
      const images = new Map<number, Uint8Array>();
      for (const { page, fileName, bytes } of derived.renderedPages) {
        const image = await readFile(join(place, fileName)).catch(() => undefined);
        // An image of another size is incomplete, as its process ended while writing.
        if (image && image.length === bytes) images.set(page, image);
      }
      await this.#note(place, conversation);
      const renderedPages = derived.renderedPages.filter(({ page }: RenderedPdfPage) => images.has(page));
      return { derived: { ...derived, renderedPages }, images, late };
    } catch {
      return undefined;
    }
  }

  /** Notes that the conversation has the document too, if the document is kept. */
  async addUser(scope: string, digest: string, conversation: string): Promise<void> {
    const place = this.#placeOf(scope, digest);
    if (await exists(join(place, RECORD))) await this.#note(place, conversation);
  }

  async write({ derived, images, late }: KeptPdf, conversation: string): Promise<void> {
    const place = this.#placeOf(derived.scope, derived.sha256);
    await this.#note(place, conversation);
    for (const { page, fileName, bytes } of derived.renderedPages) {
      const image = images.get(page);
      const path = join(place, fileName);
      const known = await stat(path).catch(() => undefined);
      if (image && known?.size !== bytes) await writeFile(path, image, { mode: 0o600 });
    }
    const record = JSON.stringify({ version: VERSION, derived, late });
    await writeFileAtomic(join(place, RECORD), record, { mode: 0o600 });
  }

  /** Removes a deleted conversation, and the documents that only it has. */
  forget(conversation: string): Promise<void> {
    return this.#release(async (_place, user) => user === conversation);
  }

  /** Removes documents that no conversation has used for a month. They are read anew when needed. */
  forgetUnused(): Promise<void> {
    const oldest = Date.now() - UNUSED_MS;
    return this.#release(async (users, user) => (await stat(join(users, user))).mtimeMs < oldest);
  }

  async #release(isOver: (users: string, user: string) => Promise<boolean>): Promise<void> {
    for (const name of await readdir(this.#folder).catch(() => [])) {
      const users = join(this.#folder, name, USERS);
      const over: string[] = [];
      const known = await readdir(users).catch(() => []);
      for (const user of known) if (await isOver(users, user)) over.push(user);
      for (const user of over) await rm(join(users, user), { force: true });
      // A document without any conversation stays: another process may just be storing it.
      if (over.length > 0 && over.length === known.length)
        await rm(join(this.#folder, name), { recursive: true, force: true });
    }
  }

  async #note(place: string, conversation: string): Promise<void> {
    if (!SAFE_ID.test(conversation)) throw new Error("No conversation has such an id");
    await ensureDir(place, 0o700);
    await mkdir(join(place, USERS), { recursive: true, mode: 0o700 });
    await writeFile(join(place, USERS, conversation), "", { mode: 0o600 });
  }

  #placeOf(scope: string, digest: string): string {
    return join(this.#folder, createHash("sha256").update(memoryKey(scope, digest)).digest("hex"));
  }
}
