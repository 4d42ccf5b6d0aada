// Converts attached files when their message is stored.
import { readFileSync } from "node:fs";
import { fileURLToPath } from "node:url";

/** First characters of PNG, JPEG, GIF and WebP in base64. */
const PICTURE = /^data:[^,]*,(iVBOR|\/9j\/|R0lGOD|UklGR)/;

/**
 * Returns the parts for an attached file. Texts go through the read tool, other files into the message. A file that
 * claims to be a picture must be one.
 */
export function withContents(part) {
  if (part.type !== "file") return [part];
  const path = part.url.startsWith("file:") && fileURLToPath(part.url);
  const note = (text) => ({ type: "text", synthetic: true, text });
  const input = JSON.stringify({ filePath: path });
  const notes = path ? [note(`Called the Read tool with the following input: ${input}`)] : [];
  if (path && part.mime === "text/plain") return [...notes, note(readAsText(path)), part];
  const url = path ? `data:${part.mime};base64,${readFileSync(path, "base64")}` : part.url;
  if (part.mime.startsWith("image/") && !PICTURE.test(url))
    throw new Error("ImageDecodeError: Image could not be decoded");
  return [...notes, { ...part, url }];
}

function readAsText(path) {
  try {
    const text = readFileSync(path, "utf8");
    if (text.includes("\0")) throw new Error(`Cannot read binary file: ${path}`);
    return `<path>${path}</path>\n<type>file</type>\n<content>\n${text}\n</content>`;
  } catch (error) {
    return `Read tool failed to read ${path} with the following error: ${error.message}`;
  }
}
