// Has PDFs read by a worker. Nothing interrupts PDFium within a page, and one drawing can take it minutes: a worker
// that is late is ended, and what it gave until then counts.
import { MessageChannel, Worker } from "node:worker_threads";
import { PAGE_GRACE_MS, RENDER_TIME_BUDGET_MS, TEXT_TIME_BUDGET_MS } from "./limits.ts";
import type { PdfJob, PdfWorkerMessage } from "./pdf-worker.ts";
import { looksLikePdf } from "./pdfium.ts";
import type { PageRender } from "./read-pdf.ts";

export interface PdfText {
  pageCount: number;
  /** The text of page 1 and on. */
  pages: string[];
  budgetExhausted: boolean;
  loadError: string | null;
}

/** Beside this module in a build; in a checkout the one of the last build. */
const WORKER_FILE = new URL(
  import.meta.url.endsWith(".ts") ? "../../dist/opencode-plugins/pdf-worker.js" : "pdf-worker.js",
  import.meta.url,
);

let worker: Worker | undefined;
let lastJob: Promise<unknown> = Promise.resolve();

/** Never fails: what can't be read is said in `loadError`. */
export async function extractText(bytes: Uint8Array): Promise<PdfText> {
  const text: PdfText = { pageCount: 0, pages: [], budgetExhausted: false, loadError: null };
  if (!looksLikePdf(bytes)) return { ...text, loadError: "The attachment is not a PDF file." };
  try {
    const job: PdfJob = { kind: "text", bytes, budgetMs: TEXT_TIME_BUDGET_MS };
    text.budgetExhausted = await inTurn(() =>
      run(job, (message) => {
        if (message.kind === "opened") text.pageCount = message.pageCount;
        if (message.kind === "text") text.pages.push(message.text);
      }),
    );
    if (text.pageCount === 0 && text.budgetExhausted) throw new Error("opening it takes too long");
    return text;
  } catch (error) {
    const reason = error instanceof Error ? error.message : error;
    return { ...text, pageCount: 0, pages: [], loadError: `PDF could not be opened: ${reason}` };
  }
}

/**
 * Renders pages in the given order. The time budget includes the wait for other documents; pages that it leaves no
 * time for are missing in the result.
 */
export async function renderPages(
  bytes: Uint8Array,
  pages: readonly number[],
): Promise<{ renders: PageRender[]; budgetExhausted: boolean }> {
  const end = performance.now() + RENDER_TIME_BUDGET_MS;
  const renders: PageRender[] = [];
  const budgetExhausted = await inTurn(() => {
    const budgetMs = Math.max(0, end - performance.now());
    return run({ kind: "pages", bytes, pages, budgetMs }, (message) => {
      if (message.kind === "page") renders.push(message.render);
    });
  });
  return { renders, budgetExhausted };
}

/** One document at a time: ending a late worker must not end another document's work. */
function inTurn<T>(work: () => Promise<T>): Promise<T> {
  const result = lastJob.then(work);
  lastJob = result.catch(() => {});
  return result;
}

/** Hands on what the worker says. Gives whether the time was up before the job was done. */
async function run(job: PdfJob, take: (message: PdfWorkerMessage) => void): Promise<boolean> {
  worker ??= startWorker();
  const { port1: port, port2: workersPort } = new MessageChannel();
  worker.postMessage({ job, port: workersPort }, [workersPort]);
  let timer: NodeJS.Timeout | undefined;
  try {
    return await new Promise((resolve, reject) => {
      port.on("message", (message: PdfWorkerMessage) => {
        if (message.kind === "done") resolve(message.budgetExhausted);
        else if (message.kind === "failed") reject(new Error(message.reason));
        else take(message);
      });
      port.on("close", () => reject(new Error("its reader ended")));
      timer = setTimeout(() => {
        resolve(true);
        void worker?.terminate();
        worker = undefined;
      }, job.budgetMs + PAGE_GRACE_MS);
    });
  } finally {
    clearTimeout(timer);
    port.close();
  }
}

function startWorker(): Worker {
  // The options of the engine's own start may not fit a worker.
  const started = new Worker(WORKER_FILE, { execArgv: [] });
  const forget = () => {
    if (worker === started) worker = undefined;
  };
  // Without a listener its error would end the engine.
  started.on("error", forget);
  started.on("exit", forget);
  // The open port of a job keeps the process alive, an idle worker doesn't.
  started.unref();
  return started;
}
