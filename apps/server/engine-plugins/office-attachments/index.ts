// The engine hands every file to the model's provider as it is. One that the provider doesn't take would fail its turn
// and all later ones, so the model gets words in its place: where the file lies, and what it says if it is a text.
import { pathToFileURL } from "node:url";
import { asText, type JsonRecord } from "@tidewell/base/values.ts";
import { announcedPath, linkedPath } from "../../engine/calls/attached-files.ts";
import { notePart } from "../message-parts.ts";
import { definePlugin } from "../plugin-host.ts";
import { describeFile, keepCopy, withAddressOfType } from "./attached-file.ts";

/** The engine has read a file of this type itself, and never sends it. */
const READ_ALREADY = "text/plain";
/** PDF files are put into words elsewhere. */
const SHOWN = new Set(["application/pdf", "image/png", "image/jpeg", "image/gif", "image/webp"]);
const TAKEN = new Set([READ_ALREADY, "application/x-directory", ...SHOWN]);

const isRefused = ({ type, mime }: JsonRecord): boolean => type === "file" && !TAKEN.has(asText(mime));

export default definePlugin(({ directory }) => {
  /** The file stays in the message under its name, for those who show it. */
  async function replaceFiles(parts: JsonRecord[]): Promise<void> {
    for (const [index, part] of parts.entries()) {
      const mime = asText(part.mime).toLowerCase();
      if (part.type === "file" && SHOWN.has(mime)) parts[index] = withAddressOfType(part, mime);
    }
    for (const part of parts.filter(isRefused)) {
      const index = parts.indexOf(part);
      const path = linkedPath(part) ?? announcedPath(parts[index - 1]) ?? (await keepCopy(directory, part));
      const file = { ...part, mime: READ_ALREADY, url: path ? pathToFileURL(path).href : part.url };
      parts.splice(index, 1, file, notePart(part, describeFile(part, path)));
    }
  }

  return {
    // The request for a title passes no later hook, and a picture that the engine can't decode is not even stored.
    beforeStoring: replaceFiles,
    // For what was stored without this plugin.
    async beforeModel(messages) {
      for (const { parts } of messages) await replaceFiles(parts);
    },
  };
});
