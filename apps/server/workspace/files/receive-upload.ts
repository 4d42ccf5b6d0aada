// Writes an uploaded file to a temporary file as it arrives, so that its size costs no memory.
import { readdir, rm, stat } from "node:fs/promises";
import { join } from "node:path";
import { type Readable, Transform } from "node:stream";
import { pipeline } from "node:stream/promises";
import { shortId } from "@tidewell/base/digests.ts";
import { ApiError, errorCode } from "@tidewell/base/errors.ts";
import { ensureDir, writeNewFile } from "@tidewell/base/own-files.ts";
import busboy from "busboy";

const TEMPORARY_FILE = /^\.upload-.+\.tmp$/;
/** After this time without growth, an upload was cut short by a crash. */
const STALE_MS = 24 * 60 * 60_000;

export interface ReceivedUpload {
  /** Path of the temporary file. The receiver may move it away. */
  temporary: string;
  bytes: number;
  /** Value of the form's field `path`. */
  path: string | undefined;
  fileName: string | undefined;
}

export interface ReceiveOptions {
  /** Folder for the temporary file. */
  folder: string;
  maxBytes: number;
}

/**
 * Reads a form with a file in its field `file`, and hands the file to `use`. Afterwards the temporary file is deleted,
 * unless it was moved away.
 */
export async function receiveUpload<T>(
  request: Request,
  options: ReceiveOptions,
  use: (upload: ReceivedUpload) => Promise<T>,
): Promise<T> {
  const temporary = join(options.folder, `.upload-${shortId()}.tmp`);
  try {
    return await use(await readForm(request, temporary, options));
  } finally {
    await rm(temporary, { force: true });
  }
}

async function readForm(
  request: Request,
  temporary: string,
  options: ReceiveOptions,
): Promise<ReceivedUpload> {
  const parser = parserFor(request);
  let storing: Promise<number> | undefined;
  let fileName: string | undefined;
  // If a field comes twice, the first value counts.
  const fields = new Map<string, string>();

  // The parser may still fail after the end of the form, while the rest of the file is written.
  parser.on("error", () => {});
  parser.on("field", (name, value) => {
    if ((name === "path" || name === "file") && !fields.has(name)) fields.set(name, value);
  });
  parser.on("file", (name, content, info) => {
    // Without this listener, a form that breaks off would end the whole server.
    content.on("error", () => {});
    if (name !== "file" || storing || fields.has("file")) return void content.resume();
    fileName = info.filename && unescaped(info.filename);
    storing = store(content, temporary, options);
    storing.catch((error) => parser.destroy(error));
  });

  try {
    await pipeline(request.body ?? [], parser);
    if (!storing) throw new ApiError(400, "file_required", "Form field 'file' is required");
    return { temporary, bytes: await storing, path: fields.get("path"), fileName };
  } catch (error) {
    await storing?.catch(() => {});
    // Errors of the parser have no code, unlike those of the connection and the disk.
    throw errorCode(error) === undefined ? malformed() : error;
  }
}

function parserFor(request: Request): busboy.Busboy {
  const contentType = request.headers.get("content-type") ?? "";
  if (!contentType.toLowerCase().includes("multipart/form-data")) {
    throw new ApiError(400, "invalid_payload", "Expected multipart/form-data");
  }
  try {
    return busboy({
      headers: { "content-type": contentType },
      defParamCharset: "utf8",
      preservePath: true,
    });
  } catch {
    throw malformed();
  }
}

async function store(content: Readable, path: string, { folder, maxBytes }: ReceiveOptions): Promise<number> {
  let size = 0;
  const count = new Transform({
    transform(chunk: Buffer, _encoding, done) {
      size += chunk.length;
      if (size <= maxBytes) return done(null, chunk);
      done(new ApiError(413, "file_too_large", "File exceeds upload limit", { maxBytes, size }));
    },
  });
  await ensureDir(folder);
  await removeStaleUploads(folder);
  await pipeline(content, count, await writeNewFile(path));
  return size;
}

async function removeStaleUploads(folder: string): Promise<void> {
  for (const name of await readdir(folder)) {
    if (!TEMPORARY_FILE.test(name)) continue;
    const path = join(folder, name);
    const info = await stat(path).catch(() => undefined);
    if (info && info.mtimeMs < Date.now() - STALE_MS) await rm(path, { force: true }).catch(() => {});
  }
}

/** Restores quotes and line ends, which forms encode in names. */
function unescaped(name: string): string {
  return name.replace(/%(22|0A|0D)/g, (code) => decodeURIComponent(code));
}

function malformed(): ApiError {
  return new ApiError(400, "invalid_payload", "Malformed multipart/form-data");
}
