// Finds out where the files of a person's message lie. The engine keeps most files in the message itself, and their
// path only in a sentence of its own that stands before them.
import { isAbsolute } from "node:path";
import { fileURLToPath } from "node:url";
import { asText, type JsonRecord } from "@tidewell/base/values.ts";
import { announcedFile } from "@tidewell/types/attached-path.ts";

/** The path that the engine's sentence names; undefined for any other part. */
export function announcedPath(part: JsonRecord | undefined): string | undefined {
  const path = announcedFile(part);
  return path && isAbsolute(path) ? path : undefined;
}

/** The path of a file part that still has its address. One that holds the file itself is long, and not parsed. */
export function linkedPath({ type, url }: JsonRecord): string | undefined {
  const address = asText(url);
  try {
    return type === "file" && /^file:/i.test(address) ? fileURLToPath(address) : undefined;
  } catch {
    return undefined;
  }
}
