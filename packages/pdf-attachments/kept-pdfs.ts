// Keeps what was read of the PDFs in conversations, for later processes. Reading a scan again takes a while, and its
// file may have changed by then.
import { readFile, stat, writeFile } from "node:fs/promises";
import { basename, join } from "node:path";
import { lastNoted, noteConversation, releaseFolders } from "@tidewell/base/conversation-folders.ts";
import { writeFileAtomic } from "@tidewell/base/files.ts";
import { ensureDir, exists } from "@tidewell/base/own-files.ts";
import type { DerivedPdf, RenderedPdfPage } from "./derived-pdf.ts";

export interface KeptPdf {
  derived: DerivedPdf;
  /** Page images by page number. */
  images: ReadonlyMap<number, Uint8Array>;
  /** Pages that could not be drawn in time. Another attempt isn't worth the wait. */
  late: readonly number[];
}

const RECORD = "record.json";
const VERSION = 1;
/** Begins the name of a folder for a document without copies. */
const READ = "read-";
const UNUSED_MS = 30 * 24 * 60 * 60 * 1000;

/** The documents of one workspace. Each has a folder, which goes with the last conversation that has the document. */
export class KeptPdfs {
  readonly #folder: string;

  /** The folder must be one where only the person's own programs write. */
  constructor(folder: string) {
    this.#folder = folder;
  }

  /**
   * Makes the folder that gets the copies of an attached document, at the same places as in a workspace. It is the root,
   * and thus the scope, of the document's record.
   */
  async makeRoot(digest: string, conversation: string): Promise<string> {
    const root = this.rootOf(digest);
    await noteConversation(root, conversation);
    return root;
  }

  rootOf(digest: string): string {
    return join(this.#folder, digest);
  }

  /** Returns the document, or undefined if it was never kept or can't be read. */
  async read(scope: string, digest: string, conversation: string): Promise<KeptPdf | undefined> {
    const place = this.#placeOf(scope, digest);
    try {
      const { version, derived, late } = JSON.parse(await readFile(join(place, RECORD), "utf8"));
      if (version !== VERSION || derived.sha256 !== digest) return undefined;
      const images = new Map<number, Uint8Array>();
      for (const { page, fileName, bytes } of derived.renderedPages) {
        const image = await readFile(join(place, derived.directory ?? "", fileName)).catch(() => undefined);
        // An image of another size is incomplete, as its process ended while writing.
        if (image && image.length === bytes) images.set(page, image);
      }
      await noteConversation(place, conversation);
      const renderedPages = derived.renderedPages.filter(({ page }: RenderedPdfPage) => images.has(page));
      return { derived: { ...derived, renderedPages }, images, late };
    } catch {
      return undefined;
    }
  }

  /** Notes that the conversation has the document too. Returns false if the document isn't kept. */
  async addConversation(scope: string, digest: string, conversation: string): Promise<boolean> {
    const place = this.#placeOf(scope, digest);
    if (!(await exists(join(place, RECORD)))) return false;
    return noteConversation(place, conversation).then(
      () => true,
      () => false,
    );
  }

  async write({ derived, images, late }: KeptPdf, conversation: string): Promise<void> {
    const place = this.#placeOf(derived.scope, derived.sha256);
    await noteConversation(place, conversation);
    // The copies of an attached document have images of its pages already.
    const pages = join(place, derived.directory ?? "");
    await ensureDir(pages, 0o700);
    for (const { page, fileName, bytes } of derived.renderedPages) {
      const image = images.get(page);
      const path = join(pages, fileName);
      const known = await stat(path).catch(() => undefined);
      if (image && known?.size !== bytes) await writeFile(path, image, { mode: 0o600 });
    }
    const record = JSON.stringify({ version: VERSION, derived, late });
    await writeFileAtomic(join(place, RECORD), record, { mode: 0o600 });
  }

  /** Removes documents without copies that no conversation has used for a month. They are read anew when needed. */
  forgetUnused(): Promise<void> {
    const oldest = Date.now() - UNUSED_MS;
    return releaseFolders(
      this.#folder,
      async (folder, conversation) =>
        basename(folder).startsWith(READ) && (await lastNoted(folder, conversation)) < oldest,
    );
  }

  #placeOf(scope: string, digest: string): string {
    return scope || join(this.#folder, READ + digest);
  }
}
