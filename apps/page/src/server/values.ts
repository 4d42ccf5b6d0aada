// Looks into JSON from outside without trusting its form.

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

/** What a person is told of anything that was thrown. */
export function reason(error: unknown): string {
  const told = error instanceof Error ? error.message : String(error);
  // The desktop app puts the name of an error's class before its message.
  return told.replace(/^\w+Error: /, "") || "Something went wrong.";
}

/** The address of a file on the server's computer, whichever system that has. */
export function fileUrl(path: string): string {
  const parts = path.replaceAll("\\", "/").split("/").map(encodeURIComponent);
  return `file://${/^[a-z]%3A$/i.test(parts[0] ?? "") ? "/" : ""}${parts.join("/").replace("%3A", ":")}`;
}
