// Has PDFs read by a worker process. Nothing interrupts PDFium within a page, and one drawing can take minutes. So a
// late worker is ended, and its results until then count. A thread would not do, as the engine can't end one that is
// inside WebAssembly.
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
import { sourceFileOf } from "./verified-files.ts";

export interface PdfText {
  pageCount: number;
  files: EmbeddedFiles;
  /** Texts from page 1 on. */
  pages: string[];
  /** Pages that show more than their text says. */
  picturedPages: number[];
  budgetExhausted: boolean;
  loadError: string | null;
}

/** The worker's file: beside this module in a build, else in the last build of the checkout. */
const WORKER_FILE = fileURLToPath(
  new URL(
    import.meta.url.endsWith(".ts") ? "../../dist/opencode-plugins/pdf-worker.js" : "pdf-worker.js",
    import.meta.url,
  ),
);
/** With these variables, the engine's program runs a script as Node does, and keeps no cache of it. */
const WORKER_ENV = { BUN_BE_BUN: "1", BUN_RUNTIME_TRANSPILER_CACHE_PATH: "0" };
/** How long an idle worker lives. Ending it is the only way to get PDFium's memory back. */
const IDLE_MS = 30_000;
const TOO_SLOW = "opening it takes too long";
const ENDED = "its reader ended";

let worker: ChildProcess | undefined;
let idleTimer: NodeJS.Timeout | undefined;
let lastJob: Promise<unknown> = Promise.resolve();

/** Reads a document's text. Never throws: `loadError` tells why a document can't be read. */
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

/** Whether the error came from the computer, not from the document. */
export function mayPass(loadError: string): boolean {
  return loadError.endsWith(TOO_SLOW) || loadError.endsWith(ENDED);
}

/**
 * Reads the texts of further pages, beyond those that are read of each document. Pages that take too long are missing
 * in the result.
 */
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
 * Renders pages in the given order. Pages for which no time is left are missing in the result. The time begins when the
 * documents before have been served: of many that are opened at once, the last ones would get no images otherwise.
 */
export async function renderPages(
  bytes: Uint8Array,
  pages: readonly number[],
): Promise<{ renders: PageRender[]; budgetExhausted: boolean }> {
  const renders: PageRender[] = [];
  const job: PdfJob = { kind: "pages", source: sourceOf(bytes), pages, budgetMs: RENDER_TIME_BUDGET_MS };
  const budgetExhausted = await inTurn(() =>
    run(job, (message) => {
      if (message.kind === "page") renders.push(message.render);
    }),
  );
  return { renders, budgetExhausted };
}

/**
 * Reduces a picture that is too large for models. Returns undefined if it isn't too large, can't be read, or takes too
 * long.
 */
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

const sourceOf = (bytes: Uint8Array) => sourceFileOf(bytes) ?? bytes;

/** Works on one document at a time, as ending a late worker must not end another document's work. */
function inTurn<T>(work: () => Promise<T>): Promise<T> {
  const result = lastJob.then(work);
  lastJob = result.catch(() => {});
  return result;
}

/** Runs a job and passes the worker's messages to `take`. Returns whether the time was up before the job was done. */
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

/**
 * Starts a worker. As it reads files from strangers, it gets none of the engine's keys, and no settings from a
 * workspace's folder.
 */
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
  // Without this listener, the worker's error would end the engine.
  started.on("error", forget).on("exit", forget);
  // An idle worker must not keep this process alive. The timer of a job does.
  started.unref();
  started.channel?.unref?.();
  return started;
}

function endWorker(): void {
  worker?.kill("SIGKILL");
  worker = undefined;
}
