// Replaces attached files that models don't take by words: the file's place, and its text if it has one. The engine
// sends every file to the model's provider, and one refused file would fail this turn and all later ones. The built
// plugin is called "tidewell-office-attachments", but handles all types.
import { basename } from "node:path";
import { pathToFileURL } from "node:url";
import { asText, ensurePlainObject, type JsonRecord } from "@tidewell/base/values.ts";
import { announcedPath, linkedPath } from "../../engine/calls/attached-files.ts";
import { noteVersion, versionOf } from "../../engine/calls/seen-versions.ts";
import { notePart } from "../message-parts.ts";
import { refusedFile, showText } from "../person-files/real-letters.ts";
import { definePlugin } from "../plugin-host.ts";
import { describeFile, keepCopy, withAddressOfType } from "./attached-file.ts";

/** The type of files that the engine has read already, and doesn't send. */
const READ_ALREADY = "text/plain";
/** Types that stay as they are. Another plugin puts PDF files into words. */
const SHOWN = new Set(["application/pdf", "image/png", "image/jpeg", "image/gif", "image/webp"]);
const TAKEN = new Set([READ_ALREADY, "application/x-directory", ...SHOWN]);

/**
 * Corrects what the engine says of a file that it has read for a message, and notes the file's version. A file that it
 * takes for a program, or that was moved meanwhile, is missing in the message, so clients wouldn't show it.
 */
async function showAnnounced(part: JsonRecord, parts: JsonRecord[]): Promise<void> {
  const path = announcedPath(part);
  if (!path) return;
  part.metadata = { ...ensurePlainObject(part.metadata), seen: await noteVersion(path) };
  const answer = parts[parts.indexOf(part) + 1];
  if (answer?.synthetic !== true) return;
  const isGone = (await versionOf(path)) === undefined;
  const isMissing = isGone || refusedFile(answer.text) !== undefined;
  const filename = isGone ? `${basename(path)} (no longer there)` : basename(path);
  const shown = await showText(path);
  if (shown) answer.text = shown.output;
  else if (isMissing && !isGone) answer.text = describeFile({ filename }, path);
  if (!isMissing) return;
  const { id, sessionID, messageID } = answer;
  const file = { id: `${id}_file`, sessionID, messageID, type: "file", mime: READ_ALREADY, filename };
  parts.splice(parts.indexOf(answer) + 1, 0, { ...file, url: pathToFileURL(path).href });
}

const isRefused = ({ type, mime }: JsonRecord): boolean => type === "file" && !TAKEN.has(asText(mime));

export default definePlugin(({ directory }) => {
  /** Replaces the refused files. Each file stays in the message under its name, so that clients can show it. */
  async function replaceFiles(parts: JsonRecord[]): Promise<void> {
    for (const [index, part] of parts.entries()) {
      const mime = asText(part.mime).toLowerCase();
      if (part.type === "file" && SHOWN.has(mime)) parts[index] = withAddressOfType(part, mime);
    }
    for (const part of parts.filter(isRefused)) {
      const index = parts.indexOf(part);
      const path = linkedPath(part) ?? announcedPath(parts[index - 1]) ?? (await keepCopy(directory, part));
      const file = { ...part, mime: READ_ALREADY, url: path ? pathToFileURL(path).href : part.url };
      const metadata = { seen: path ? await noteVersion(path) : {} };
      parts.splice(index, 1, file, { ...notePart(part, describeFile(part, path)), metadata });
    }
  }

  return {
    // Replace files before the message is stored: the request for a title passes no later hook, and the engine doesn't
    // even store a picture that it can't decode.
    async beforeStoring(parts) {
      for (const part of [...parts]) await showAnnounced(part, parts);
      await replaceFiles(parts);
    },
    // Replace files in messages that were stored without this plugin.
    async beforeModel(messages) {
      for (const { parts } of messages) await replaceFiles(parts);
    },
  };
});
