// The worker's side: reads the one document it is given at a time and reports page by page.
import { Worker } from "node:worker_threads";
import { type PageRender, readPages, readTexts } from "./read-pdf.ts";

export type PdfJob = { bytes: Uint8Array; budgetMs: number } & (
  | { kind: "text" }
  | { kind: "pages"; pages: readonly number[] }
);

export type PdfWorkerMessage =
  | { kind: "opened"; pageCount: number }
  | { kind: "text"; text: string }
  | { kind: "page"; render: PageRender }
  | { kind: "done"; budgetExhausted: boolean }
  | { kind: "failed"; reason: string };

/** Inside a page this thread hears nothing, and an engine that has ended can't end it: another thread keeps watch. */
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

function read(job: PdfJob, report: (message: PdfWorkerMessage) => void): Promise<boolean> {
  const { bytes, budgetMs } = job;
  if (job.kind === "pages") {
    return readPages(bytes, budgetMs, job.pages, (render) => report({ kind: "page", render }));
  }
  return readTexts(bytes, budgetMs, {
    opened: (pageCount) => report({ kind: "opened", pageCount }),
    text: (text) => report({ kind: "text", text }),
  });
}
