// The worker's side: reads the one document it is given at a time and reports page by page.
import { type MessagePort, parentPort } from "node:worker_threads";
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

parentPort?.on("message", async ({ job, port }: { job: PdfJob; port: MessagePort }) => {
  const report = (message: PdfWorkerMessage) => port.postMessage(message);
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
