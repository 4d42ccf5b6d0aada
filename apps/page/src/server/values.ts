// Helpers that read JSON of any form without trusting it.

export {
  ensurePlainObject as record,
  isRecord,
  type JsonRecord,
  listOrEmpty as list,
  parseJsonOrNothing,
  textOrEmpty as text,
  textsIn as texts,
} from "@tidewell/base/values.ts";

export function number(value: unknown): number {
  return typeof value === "number" && Number.isFinite(value) ? value : 0;
}

/** Returns the words with which a person is told of an error, or of anything else that was thrown. */
export function reason(error: unknown): string {
  const told = error instanceof Error ? error.message : String(error);
  // Remove the name of the error's class, which the desktop app puts before the message.
  return told.replace(/^\w+Error: /, "") || "Something went wrong.";
}

/** Returns the "file:" address for a path on the server's computer, which may run any system. */
export function fileUrl(path: string): string {
  // Only on Windows does a backslash separate folders. On other systems it may be a letter of a file's name.
  const isWindows = /^([a-z]:|\\\\)/i.test(path);
  const parts = (isWindows ? path.replaceAll("\\", "/") : path).split("/").map(encodeURIComponent);
  return `file://${/^[a-z]%3A$/i.test(parts[0] ?? "") ? "/" : ""}${parts.join("/").replace("%3A", ":")}`;
}
