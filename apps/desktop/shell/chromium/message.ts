// Reads what Chromium sends. Pictures are by far the longest messages and come many times a second. So their data is
// taken out as bytes, before the rest becomes text.
import type { ProtocolMessage } from "./protocol.ts";

const PICTURE = Buffer.from(`{"method":"Page.screencastFrame","params":{"data":"`);
/**
 * Length of the strings in which a picture is decoded. Strings of this length cost next to nothing; much longer ones
 * do.
 */
const PIECE = 65_536;

export function parseMessage(message: Buffer): ProtocolMessage {
  if (!message.subarray(0, PICTURE.length).equals(PICTURE)) return parseText(message.toString());
  const end = message.indexOf('"', PICTURE.length);
  const parsed = JSON.parse(message.toString("utf8", 0, PICTURE.length) + message.toString("utf8", end));
  parsed.params.data = fromBase64(message.subarray(PICTURE.length, end));
  return parsed;
}

/**
 * Reads any message. Pictures too: another version of Chromium may write the parts of a picture's message in another
 * order.
 */
function parseText(text: string): ProtocolMessage {
  const parsed = JSON.parse(text);
  if (parsed.method === "Page.screencastFrame")
    parsed.params.data = Buffer.from(parsed.params.data, "base64");
  return parsed;
}

function fromBase64(text: Buffer): Buffer {
  const bytes = Buffer.allocUnsafe(Math.ceil(text.length / 4) * 3);
  let length = 0;
  for (let start = 0; start < text.length; start += PIECE) {
    length += bytes.write(text.toString("latin1", start, start + PIECE), length, "base64");
  }
  return bytes.subarray(0, length);
}
