// Replaces attached files that models don't take by words: the file's place, and its text if it has one. The engine
// sends every file to the model's provider, and one refused file would fail this turn and all later ones. The built
// plugin is called "tidewell-office-attachments", but handles all types.
import { pathToFileURL } from "node:url";
import { asText, type JsonRecord } from "@tidewell/base/values.ts";
import { announcedPath, linkedPath } from "../../engine/calls/attached-files.ts";
import { noteVersion } from "../../engine/calls/seen-versions.ts";
import { isSummaryMark, notePart, READ_ALREADY } from "../message-parts.ts";
import { definePlugin } from "../plugin-host.ts";
import { describeFile, keepCopy, withAddressOfType } from "./attached-file.ts";
import { ConversationCopies } from "./conversation-copies.ts";
import { correctReadings } from "./engine-readings.ts";

/** Another plugin puts PDF files into words. */
const LEFT_AS_THEY_ARE = new Set(["application/pdf", "image/png", "image/jpeg", "image/gif", "image/webp"]);
const TAKEN = new Set([READ_ALREADY, "application/x-directory", ...LEFT_AS_THEY_ARE]);

const isRefused = ({ type, mime }: JsonRecord): boolean => type === "file" && !TAKEN.has(asText(mime));

export default definePlugin(({ directory }) => {
  const copies = new ConversationCopies(directory);

  /** Replaces the refused files. Each file stays in the message under its name, so that clients can show it. */
  async function replaceFiles(parts: JsonRecord[]): Promise<void> {
    for (const [index, part] of parts.entries()) {
      const mime = asText(part.mime).toLowerCase();
      if (part.type === "file" && LEFT_AS_THEY_ARE.has(mime)) parts[index] = withAddressOfType(part, mime);
    }
    for (const part of parts.filter(isRefused)) {
      const index = parts.indexOf(part);
      const path = linkedPath(part) ?? announcedPath(parts[index - 1]) ?? (await keepCopy(directory, part));
      const file = { ...part, mime: READ_ALREADY, url: path ? pathToFileURL(path).href : part.url };
      const metadata = { seen: path ? await noteVersion(path) : {} };
      parts.splice(index, 1, file, { ...notePart(part, describeFile(part, path, directory)), metadata });
    }
    await copies.note(parts);
  }

  return {
    // Replace files before the message is stored: the request for a title passes no later hook, and the engine doesn't
    // even store a picture that it can't decode.
    async beforeStoring(parts) {
      await correctReadings(parts, directory);
      await replaceFiles(parts);
    },
    async beforeModel(messages) {
      for (const { parts } of messages) {
        // Replace files in messages that were stored without this plugin.
        await replaceFiles(parts);
        const mark = parts.find(isSummaryMark);
        if (mark) parts.push(...(await copies.tell(mark)));
      }
    },
  };
});
