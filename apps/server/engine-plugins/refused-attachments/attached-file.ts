// Describes an attached file of a type that no model takes, and keeps a copy for the agent.
import { unescape as decodePercents } from "node:querystring";
import { decodeText, withWholeLetters } from "@tidewell/base/encoded-text.ts";
import { asText, type JsonRecord } from "@tidewell/base/values.ts";
import { addContent, placeForResult } from "../../engine/calls/kept-copies.ts";
import { SHOWN } from "../../engine/calls/seen-versions.ts";

/** Returns the words that the model gets in place of the file. `folder` is the workspace's. */
export function describeFile(file: JsonRecord, path: string | undefined, folder: string): string {
  const name = JSON.stringify(asText(file.filename) || "attachment");
  const content = contentOf(file);
  const place = path ?? (content ? undefined : asText(file.url));
  const type = file.mime ? ` (${asText(file.mime)})` : "";
  const head = `The file ${name}${type} is attached${place ? `, and lies at ${place}` : ""}.`;
  const text =
    content && decodeText(content.subarray(0, SHOWN.bytes), { isCut: content.length > SHOWN.bytes });
  if (!text) {
    return `${head} You can't read it as an attachment. ${place ? adviceFor(place, folder) : "Say so."}`;
  }
  const isCut = content.length > SHOWN.bytes;
  // Name another encoding than UTF-8, as the agent's commands would read the text wrongly.
  const encoding = text.encoding === "UTF-8" ? "" : ` It is encoded in ${text.encoding}.`;
  return `${head}${encoding} ${isCut ? `It has ${content.length} bytes, and begins` : "It says"}:\n\n${withWholeLetters(text.text)}`;
}

/**
 * Says what the agent may do with the file. The message keeps these words, so they must still be true once there is a
 * result.
 */
function adviceFor(place: string, folder: string): string {
  const result = placeForResult(place, folder);
  if (!result) return "Work on it there if your tools can; otherwise say so.";
  return `It is a copy. If your tools can work on it, save the result as ${result}; otherwise say so. Once that file is there, go on in it and never save over it from the copy, as the user may have changed it.`;
}

/** Keeps a copy, and returns its path. Returns undefined if the message holds no content, or the disk is full. */
export async function keepCopy(folder: string, file: JsonRecord): Promise<string | undefined> {
  const content = contentOf(file);
  const part = { id: asText(file.id), name: asText(file.filename) || "attachment" };
  return content && addContent(folder, { ...part, content }).catch(() => undefined);
}

/**
 * Puts the type into the address. If an address holds the file itself, the engine reads the type there; an address
 * without a type makes all later turns fail.
 */
export function withAddressOfType(file: JsonRecord, mime: string): JsonRecord {
  const wanted = `data:${mime};base64,`;
  if (file.mime === mime && asText(file.url).startsWith(wanted)) return file;
  const content = contentOf(file);
  return content ? { ...file, mime, url: wanted + content.toString("base64") } : file;
}

function contentOf({ url }: JsonRecord): Buffer | undefined {
  const [head] = /^data:[^,]*,/i.exec(asText(url)) ?? [];
  if (!head) return undefined;
  const data = asText(url).slice(head.length);
  return /;base64,$/i.test(head) ? Buffer.from(data, "base64") : Buffer.from(decodePercents(data));
}
