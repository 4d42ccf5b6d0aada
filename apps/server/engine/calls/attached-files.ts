// Where the files of a person's message lie. The engine keeps most files in the message itself, and their path only in
// a sentence of its own that stands before them.
import { basename, isAbsolute, join } from "node:path";
import { fileURLToPath } from "node:url";
import { portableFileName } from "@tidewell/base/file-name.ts";
import { asText, type JsonRecord } from "@tidewell/base/values.ts";
import { announcedFile } from "@tidewell/types/attached-path.ts";

/** The folder in a workspace with copies of what people have attached. */
export const INBOX = ".opencode/tidewell/inbox";

/** The path that the engine's sentence names; undefined for any other part. */
export function announcedPath(part: JsonRecord | undefined): string | undefined {
  const path = announcedFile(part);
  return path && isAbsolute(path) ? path : undefined;
}

/** The path of a file part that still has its address. */
export function linkedPath({ type, url }: JsonRecord): string | undefined {
  try {
    return type === "file" ? fileURLToPath(asText(url)) : undefined;
  } catch {
    return undefined;
  }
}

/** Where the person looks for what becomes of a copy in the inbox. Undefined for any other path. */
export function placeForResult(path: string): string | undefined {
  const [folder = "", copy] = path.split(`/${INBOX}/`);
  return copy && join(folder, basename(copy));
}

/** The folder of the inbox with the copy of a file that came without a path. It belongs to this one message. */
export function copyFolder({ id }: JsonRecord): string {
  return portableFileName(asText(id));
}
