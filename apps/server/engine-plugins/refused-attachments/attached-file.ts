// Describes an attached file of a type that no model takes, and keeps a copy for the agent.
import { join } from "node:path";
import { unescape as decodePercents } from "node:querystring";
import { errorCode } from "@tidewell/base/errors.ts";
import { portableFileName } from "@tidewell/base/file-name.ts";
import { asText, type JsonRecord } from "@tidewell/base/values.ts";
import { confinedDirectory, writeVerifiedFile } from "@tidewell/pdf-attachments/verified-files.ts";
import { copyFolder } from "../../engine/calls/attached-files.ts";

const INBOX = ".opencode/tidewell/inbox";
/** About as much as the agent's own tool reads at a time. */
const SHOWN_BYTES = 48_000;

export function describeFile(file: JsonRecord, path: string | undefined): string {
  const name = JSON.stringify(asText(file.filename) || "attachment");
  const content = contentOf(file);
  const place = path ?? (content ? undefined : asText(file.url));
  const head = `The file ${name} (${asText(file.mime)}) is attached${place ? `, and lies at ${place}` : ""}.`;
  const text = content && beginningAsText(content);
  if (!content || text === undefined) {
    const advice = place ? "Work on it there if your tools can; otherwise say so." : "Say so.";
    return `${head} You can't read it as an attachment. ${advice}`;
  }
  const isCut = content.length > SHOWN_BYTES;
  // Name the encoding, as the agent's own tools read every text as UTF-8.
  const encoding = text.isWindows ? " It is encoded in Windows-1252." : "";
  return `${head}${encoding} ${isCut ? `It has ${content.length} bytes, and begins` : "It says"}:\n\n${text.words}`;
}

/**
 * Saves a copy in the workspace, and returns its path. Returns undefined if the message holds no content, or the folder
 * can't take the copy.
 */
export async function keepCopy(folder: string, file: JsonRecord): Promise<string | undefined> {
  const content = contentOf(file);
  if (!content) return undefined;
  const place = join(folder, INBOX, copyFolder(file));
  const name = portableFileName(asText(file.filename) || "attachment");
  const path = join(place, name);
  try {
    await writeVerifiedFile(await confinedDirectory(folder, place), name, content, "create");
    return path;
  } catch (error) {
    // Keep an existing copy: an earlier step has made it, and the agent may have changed it since.
    return errorCode(error) === "EEXIST" ? path : undefined;
  }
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

/** Control characters that texts don't have. Those for line ends, page ends and tabs are allowed. */
const NO_TEXT = /[^\P{Cc}\t\n\f\r\x80-\x9f]/u;

/**
 * The characters of Windows-1252 from byte 128 to 159, where Latin-1 has control characters. Node's decoder confuses
 * the two.
 */
const WINDOWS_SIGNS = "€\u0081‚ƒ„…†‡ˆ‰Š‹Œ\u008dŽ\u008f\u0090‘’“”•–—˜™š›œ\u009džŸ";

function beginningAsText(content: Buffer): { words: string; isWindows?: true } | undefined {
  const beginning = content.subarray(0, SHOWN_BYTES);
  const signs = beginning.toString("latin1");
  if (NO_TEXT.test(signs)) return undefined;
  try {
    // Decode as a stream, since the cut may go through a character.
    return { words: new TextDecoder("utf-8", { fatal: true }).decode(beginning, { stream: true }) };
  } catch {
    // Try Windows-1252, in which Excel saves tables in Western Europe and America.
    const words = signs.replace(/[\x80-\x9f]/g, (sign) => WINDOWS_SIGNS.charAt(sign.charCodeAt(0) - 128));
    return { words, isWindows: true };
  }
}
