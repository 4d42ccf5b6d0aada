// Replaces attached files that models don't take by words: the file's place, and its text if it has one. The engine
// sends every file to the model's provider, and one refused file would fail this turn and all later ones. The built
// plugin is called "tidewell-office-attachments", but handles all types.
import { basename } from "node:path";
import { pathToFileURL } from "node:url";
import { asText, ensurePlainObject, type JsonRecord } from "@tidewell/base/values.ts";
import { announcedPath, linkedPath } from "../../engine/calls/attached-files.ts";
import { copiesOf, noteCopy, placeForResult } from "../../engine/calls/kept-copies.ts";
import { noteVersion } from "../../engine/calls/seen-versions.ts";
import { isSummaryMark, notePart } from "../message-parts.ts";
import { refusalOf, showText } from "../person-files/real-letters.ts";
import { definePlugin } from "../plugin-host.ts";
import { describeFile, keepCopy, withAddressOfType } from "./attached-file.ts";

/** Begins the engine's sentence before the content of an attached resource. */
const RESOURCE = "Reading MCP resource: ";
/** The type of files that the engine has read already, and doesn't send. */
const READ_ALREADY = "text/plain";
/** Types that stay as they are. Another plugin puts PDF files into words. */
const SHOWN = new Set(["application/pdf", "image/png", "image/jpeg", "image/gif", "image/webp"]);
const TAKEN = new Set([READ_ALREADY, "application/x-directory", ...SHOWN]);

const EARLIER =
  "The user attached these files earlier in this conversation. They are copies. If the result of one is there, go on in that, as the user may have changed it:";

/**
 * Corrects what the engine says of a file that it has read for a message, and notes the file's version. A file that it
 * takes for a program is missing in the message, so clients wouldn't show it.
 */
async function showAnnounced(part: JsonRecord, parts: JsonRecord[], folder: string): Promise<void> {
  const path = announcedPath(part);
  if (!path) return;
  part.metadata = { ...ensurePlainObject(part.metadata), seen: await noteVersion(path) };
  const answer = parts[parts.indexOf(part) + 1];
  if (answer?.synthetic !== true) return;
  const isMissing = asText(answer.text).endsWith(refusalOf(path));
  const filename = basename(path);
  const shown = await showText(path);
  if (shown) answer.text = shown.output;
  else if (isMissing) answer.text = describeFile({ filename }, path, folder);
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
      parts.splice(index, 1, file, { ...notePart(part, describeFile(part, path, directory)), metadata });
    }
    await noteCopies(parts);
  }

  const noted = new Set<string>();
  /** Has the copies of attached files stay as long as their conversation. */
  async function noteCopies(parts: readonly JsonRecord[]): Promise<void> {
    for (const part of parts) {
      const conversation = asText(part.sessionID);
      const path = linkedPath(part) ?? announcedPath(part);
      if (!path || noted.has(`${conversation} ${path}`)) continue;
      noted.add(`${conversation} ${path}`);
      await noteCopy(directory, path, conversation).catch(() => {});
    }
  }

  /**
   * Tells where the files from before a summary lie, and what was made of them, as the summary may leave that out. The
   * text doesn't change with the results, so that the provider goes on using what it has read of the conversation.
   */
  async function tellCopies(mark: JsonRecord): Promise<JsonRecord[]> {
    const copies = await copiesOf(directory, asText(mark.sessionID));
    const lines = copies.map((copy) => `${copy} (result: ${placeForResult(copy, directory)})`);
    const text = [EARLIER, ...lines].join("\n");
    return copies.length > 0 ? [notePart(mark, text)] : [];
  }

  return {
    // Replace files before the message is stored: the request for a title passes no later hook, and the engine doesn't
    // even store a picture that it can't decode.
    async beforeStoring(parts) {
      for (const part of [...parts]) {
        // What follows are the words of an MCP server, which could announce any file.
        if (part.synthetic === true && asText(part.text).startsWith(RESOURCE)) break;
        await showAnnounced(part, parts, directory);
      }
      await replaceFiles(parts);
    },
    async beforeModel(messages) {
      for (const { parts } of messages) {
        // Replace files in messages that were stored without this plugin.
        await replaceFiles(parts);
        const mark = parts.find(isSummaryMark);
        if (mark) parts.push(...(await tellCopies(mark)));
      }
    },
  };
});
