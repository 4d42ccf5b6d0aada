// Makes pictures smaller before the engine does so itself. The engine serves nobody meanwhile, so a single photograph
// would cost all conversations seconds. Pictures from the app's page are small already.
import { asText, type JsonRecord } from "@tidewell/base/values.ts";
import { smallerPicture } from "@tidewell/pdf-attachments";

const PICTURE = /^data:image\/(?:png|jpe?g);base64,/i;

/**
 * Makes the picture in a part smaller. The part belongs to a message, or to the answer of one of the engine's own
 * tools.
 */
export async function withSmallerPicture(part: JsonRecord): Promise<JsonRecord> {
  const [head] = PICTURE.exec(asText(part.url).slice(0, 40)) ?? [];
  const smaller = part.type === "file" && head && (await reduce(asText(part.url).slice(head.length)));
  return smaller ? { ...part, mime: smaller.mime, url: `data:${smaller.mime};base64,${smaller.data}` } : part;
}

/** Makes a picture in the answer of an MCP server's tool smaller. */
export async function withSmallerImage(content: JsonRecord): Promise<JsonRecord> {
  const smaller = content.type === "image" && (await reduce(asText(content.data)));
  return smaller ? { ...content, mimeType: smaller.mime, data: smaller.data } : content;
}

/**
 * Draws the picture again in a smaller size. Returns undefined if that fails: the engine handles such a picture itself.
 */
async function reduce(base64: string): Promise<{ mime: string; data: string } | undefined> {
  const render = await smallerPicture(Buffer.from(base64, "base64")).catch(() => undefined);
  return render && { mime: render.page.mime, data: Buffer.from(render.image).toString("base64") };
}
