// Has PDFs read by a worker. Nothing interrupts PDFium within a page, and one drawing can take it minutes: a worker
// that is late is ended, and what it gave until then counts. It is a process, since the engine can't end a thread that
// is inside WebAssembly.
import { type ChildProcess, fork } from "node:child_process";
import { dirname } from "node:path";
import { fileURLToPath } from "node:url";
import type { EmbeddedFiles } from "./embedded-files.ts";
import {
  OPENING_MS,
  PAGE_GRACE_MS,
  PAGE_IMAGE_MAX_BYTES,
  PICTURE_EDGE_PX,
  PICTURE_MS,
  RENDER_TIME_BUDGET_MS,
  TEXT_TIME_BUDGET_MS,
} from "./limits.ts";
import type { PdfJob, PdfWorkerMessage } from "./pdf-worker.ts";
import { looksLikePdf } from "./pdfium.ts";
import { pictureHead } from "./picture-page.ts";
import type { PageRender } from "./read-pdf.ts";
import { placeOf } from "./verified-files.ts";

export interface PdfText {
  pageCount: number;
  files: EmbeddedFiles;
  /** The text of page 1 and on. */
  pages: string[];
  /** Of the first pages, those with large pictures. */
  picturedPages: number[];
  budgetExhausted: boolean;
  loadError: string | null;
}

/** Beside this module in a build; in a checkout the one of the last build. */
const WORKER_FILE = fileURLToPath(
  new URL(
    import.meta.url.endsWith(".ts") ? "../../dist/opencode-plugins/pdf-worker.js" : "pdf-worker.js",
    import.meta.url,
  ),
);
/** With these the engine's program runs a script as Node does, and keeps no cache of it. */
const WORKER_ENV = { BUN_BE_BUN: "1", BUN_RUNTIME_TRANSPILER_CACHE_PATH: "0" };
/** PDFium never gives memory back. */
const IDLE_MS = 30_000;
const TOO_SLOW = "opening it takes too long";
const ENDED = "its reader ended";

let worker: ChildProcess | undefined;
let idleTimer: NodeJS.Timeout | undefined;
let lastJob: Promise<unknown> = Promise.resolve();

/** Never fails: what can't be read is said in `loadError`. */
export async function extractText(bytes: Uint8Array): Promise<PdfText> {
  const files = { count: 0, names: [] };
  const nothing = () => ({ pageCount: 0, pages: [], picturedPages: [] });
  const text: PdfText = { ...nothing(), files, budgetExhausted: false, loadError: null };
  if (!looksLikePdf(bytes)) return { ...text, loadError: "The attachment is not a PDF file." };
  try {
    const job: PdfJob = { kind: "text", source: sourceOf(bytes), budgetMs: TEXT_TIME_BUDGET_MS };
    text.budgetExhausted = await inTurn(() =>
      run(job, (message) => {
        if (message.kind === "opened") ({ pageCount: text.pageCount, files: text.files } = message);
        if (message.kind !== "text") return;
        text.pages.push(message.text);
        if (message.isPictured) text.picturedPages.push(text.pages.length);
      }),
    );
    if (text.pageCount === 0 && text.budgetExhausted) throw new Error(TOO_SLOW);
    return text;
  } catch (error) {
    const reason = error instanceof Error ? error.message : error;
    return { ...text, ...nothing(), loadError: `PDF could not be opened: ${reason}` };
  }
}

/** Whether it was the computer's fault, not the document's. */
export function mayPass(loadError: string): boolean {
  return loadError.endsWith(TOO_SLOW) || loadError.endsWith(ENDED);
}

/** The texts of pages that lie beyond what is read of each document; those that take too long are missing. */
export async function extractPages(
  bytes: Uint8Array,
  pages: readonly number[],
): Promise<Map<number, string>> {
  const texts: string[] = [];
  const job: PdfJob = { kind: "text", source: sourceOf(bytes), budgetMs: TEXT_TIME_BUDGET_MS, pages };
  await inTurn(() =>
    run(job, (message) => {
      if (message.kind === "text") texts.push(message.text);
    }),
  );
  return new Map(texts.map((text, index) => [pages[index] ?? 0, text]));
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
    return run({ kind: "pages", source: sourceOf(bytes), pages, budgetMs }, (message) => {
      if (message.kind === "page") renders.push(message.render);
    });
  });
  return { renders, budgetExhausted };
}

/** Of a picture that is too large for models, one that isn't; undefined when there is none, or it takes too long. */
export async function smallerPicture(bytes: Buffer): Promise<PageRender | undefined> {
  const head = pictureHead(bytes);
  if (!head || (Math.max(head.width, head.height) <= PICTURE_EDGE_PX && bytes.length <= PAGE_IMAGE_MAX_BYTES))
    return undefined;
  const job: PdfJob = { kind: "picture", source: bytes, budgetMs: PICTURE_MS };
  let smaller: PageRender | undefined;
  await inTurn(() =>
    run(job, (message) => {
      if (message.kind === "page") smaller = message.render;
    }),
  );
  return smaller;
}

const sourceOf = (bytes: Uint8Array) => placeOf(bytes) ?? bytes;

/** One document at a time: ending a late worker must not end another document's work. */
function inTurn<T>(work: () => Promise<T>): Promise<T> {
  const result = lastJob.then(work);
  lastJob = result.catch(() => {});
  return result;
}

/** Hands on what the worker says. Gives whether the time was up before the job was done. */
async function run(job: PdfJob, take: (message: PdfWorkerMessage) => void): Promise<boolean> {
  clearTimeout(idleTimer);
  worker ??= startWorker();
  const reader = worker;
  let leave = () => {};
  try {
    return await new Promise((resolve, reject) => {
      const late = () => {
        resolve(true);
        endWorker();
      };
      const workMs = job.budgetMs + PAGE_GRACE_MS;
      let timer = setTimeout(late, job.kind === "text" ? OPENING_MS : workMs);
      const hear = (message: PdfWorkerMessage) => {
        if (message.kind === "opened") {
          clearTimeout(timer);
          timer = setTimeout(late, workMs);
        }
        if (message.kind === "done") resolve(message.budgetExhausted);
        else if (message.kind === "failed") reject(new Error(message.reason));
        else take(message);
      };
      const fail = () => reject(new Error(ENDED));
      leave = () => {
        clearTimeout(timer);
        reader.off("message", hear).off("exit", fail).off("error", fail);
      };
      reader.on("message", hear).on("exit", fail).on("error", fail).send(job);
    });
  } finally {
    leave();
    idleTimer = setTimeout(endWorker, IDLE_MS).unref();
  }
}

/** It reads what strangers have made: it gets none of the engine's keys, and no settings from a workspace's folder. */
function startWorker(): ChildProcess {
  const started = fork(WORKER_FILE, {
    cwd: dirname(WORKER_FILE),
    env: WORKER_ENV,
    execArgv: [],
    serialization: "advanced",
    stdio: ["ignore", "ignore", "ignore", "ipc"],
  });
  const forget = () => {
    if (worker === started) worker = undefined;
  };
  // Without a listener its error would end the engine.
  started.on("error", forget).on("exit", forget);
  // The timer of a job keeps this process alive, an idle worker doesn't.
  started.unref();
  started.channel?.unref?.();
  return started;
}

function endWorker(): void {
  worker?.kill("SIGKILL");
  worker = undefined;
}
