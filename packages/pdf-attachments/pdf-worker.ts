// The worker process: reads one document at a time and reports each page.
import { Worker } from "node:worker_threads";
import type { PageContent, PdfDocumentView } from "./pdfium.ts";
import { pageOfPicture } from "./picture-page.ts";
import { type PageRender, readPages, readTexts } from "./read-pdf.ts";
import { readUnchanged, type SourceFile } from "./verified-files.ts";

/** A task for the worker. `source` is the document itself, or its place on the disk. */
export type PdfJob = { source: Uint8Array | SourceFile; budgetMs: number } & (
  | { kind: "text"; pages?: readonly number[] }
  | { kind: "pages"; pages: readonly number[] }
  /** Reduces a picture to a size for models. */
  | { kind: "picture" }
);

export type PdfWorkerMessage =
  | ({ kind: "opened" } & PdfDocumentView["info"])
  | ({ kind: "text" } & PageContent)
  | { kind: "page"; render: PageRender }
  | { kind: "done"; budgetExhausted: boolean }
  | { kind: "failed"; reason: string };

/**
 * Ends this process when the engine has gone. In a thread of its own: while PDFium works on a page, the main thread
 * notices nothing.
 */
const WATCH = `setInterval(() => {
  if (process.ppid !== ${process.ppid}) process.kill(process.pid, "SIGKILL");
}, 500)`;

new Worker(WATCH, { eval: true }).unref();
process.on("disconnect", () => process.exit());
process.on("message", async (job: PdfJob) => {
  const report = (message: PdfWorkerMessage) => void process.send?.(message);
  try {
    report({ kind: "done", budgetExhausted: await read(job, report) });
  } catch (error) {
    report({ kind: "failed", reason: error instanceof Error ? error.message : String(error) });
  }
});

/** The last document that was read, as most are needed twice: for their text, then for their images. */
let latest: { digest: string; bytes: Uint8Array } | undefined;

async function bytesOf(source: PdfJob["source"]): Promise<Uint8Array> {
  if (source instanceof Uint8Array) return source;
  const { path, digest } = source;
  if (latest?.digest === digest) return latest.bytes;
  const bytes = await readUnchanged(path, digest);
  if (!bytes) throw new Error("the file was changed meanwhile");
  latest = { digest, bytes };
  return bytes;
}

async function read(job: PdfJob, report: (message: PdfWorkerMessage) => void): Promise<boolean> {
  const { budgetMs } = job;
  const bytes = await bytesOf(job.source);
  const reportPage = (render: PageRender) => report({ kind: "page", render });
  if (job.kind === "pages") return readPages(bytes, budgetMs, job.pages, reportPage);
  if (job.kind === "picture") return readPages(pageOfPicture(Buffer.from(bytes)), budgetMs, [1], reportPage);
  const opened = (info: PdfDocumentView["info"]) => report({ kind: "opened", ...info });
  const text = (content: PageContent) => report({ kind: "text", ...content });
  return readTexts(bytes, budgetMs, { opened, text }, job.pages);
}
