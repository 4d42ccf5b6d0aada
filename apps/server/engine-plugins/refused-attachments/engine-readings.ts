// Corrects what the engine says of the files that it has read for a message, and notes their versions.
import { basename } from "node:path";
import { pathToFileURL } from "node:url";
import { asText, ensurePlainObject, type JsonRecord } from "@tidewell/base/values.ts";
import { announcedPath } from "../../engine/calls/attached-files.ts";
import { noteVersion } from "../../engine/calls/seen-versions.ts";
import { READ_ALREADY } from "../message-parts.ts";
import { binaryRefusalOf, showText } from "../person-files/real-letters.ts";
import { describeFile } from "./attached-file.ts";

/** Begins the engine's sentence before the content of an attached resource. */
const RESOURCE = "Reading MCP resource: ";

export async function correctReadings(parts: JsonRecord[], folder: string): Promise<void> {
  for (const part of [...parts]) {
    // Stop at an attached resource. Behind it are the words of an MCP server, which could announce any file.
    if (part.synthetic === true && asText(part.text).startsWith(RESOURCE)) return;
    await correctReading(part, parts, folder);
  }
}

async function correctReading(part: JsonRecord, parts: JsonRecord[], folder: string): Promise<void> {
  const path = announcedPath(part);
  if (!path) return;
  part.metadata = { ...ensurePlainObject(part.metadata), seen: await noteVersion(path) };
  const answer = parts[parts.indexOf(part) + 1];
  if (answer?.synthetic !== true) return;
  const isMissing = asText(answer.text).endsWith(binaryRefusalOf(path));
  const filename = basename(path);
  const shown = await showText(path, { isRefused: isMissing });
  if (shown) answer.text = shown.output;
  else if (isMissing) answer.text = describeFile({ filename }, path, folder);
  if (!isMissing) return;
  // A file that the engine takes for a program is missing in the message, so clients wouldn't show it.
  const { id, sessionID, messageID } = answer;
  const file = { id: `${id}_file`, sessionID, messageID, type: "file", mime: READ_ALREADY, filename };
  parts.splice(parts.indexOf(answer) + 1, 0, { ...file, url: pathToFileURL(path).href });
}
