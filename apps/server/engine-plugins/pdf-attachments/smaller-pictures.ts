// The engine makes large pictures smaller itself, and serves nobody meanwhile: a photograph costs all conversations
// seconds. So they come to it as small as models want them. The app's page has done that before already.
import { asText, type JsonRecord } from "@tidewell/base/values.ts";
import { smallerPicture } from "@tidewell/pdf-attachments";

const PICTURE = /^data:image\/(?:png|jpe?g);base64,/i;

/** A part of a message, or a file that one of the engine's own tools has read. */
export async function withSmallerPicture(part: JsonRecord): Promise<JsonRecord> {
  const [head] = PICTURE.exec(asText(part.url).slice(0, 40)) ?? [];
  const smaller = part.type === "file" && head && (await reduce(asText(part.url).slice(head.length)));
  return smaller ? { ...part, mime: smaller.mime, url: `data:${smaller.mime};base64,${smaller.data}` } : part;
}

/** In the answer of an MCP server's tool. */
export async function withSmallerImage(content: JsonRecord): Promise<JsonRecord> {
  const smaller = content.type === "image" && (await reduce(asText(content.data)));
  return smaller ? { ...content, mimeType: smaller.mime, data: smaller.data } : content;
}

/** One that can't be drawn is left to the engine. */
async function reduce(base64: string): Promise<{ mime: string; data: string } | undefined> {
  const render = await smallerPicture(Buffer.from(base64, "base64")).catch(() => undefined);
  return render && { mime: render.page.mime, data: Buffer.from(render.image).toString("base64") };
}
