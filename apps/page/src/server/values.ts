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

/** Returns the text that a person is told of anything that was thrown. */
export function reason(error: unknown): string {
  const told = error instanceof Error ? error.message : String(error);
  // The desktop app puts the class of an error before its message.
  return told.replace(/^\w+Error: /, "") || "Something went wrong.";
}

/** Returns the address of a file on the server's computer, whose system may be any. */
export function fileUrl(path: string): string {
  // Elsewhere than on Windows, a backslash is an ordinary letter of a name.
  const isWindows = /^([a-z]:|\\\\)/i.test(path);
  const parts = (isWindows ? path.replaceAll("\\", "/") : path).split("/").map(encodeURIComponent);
  return `file://${/^[a-z]%3A$/i.test(parts[0] ?? "") ? "/" : ""}${parts.join("/").replace("%3A", ":")}`;
}
