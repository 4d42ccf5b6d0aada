// Reads a site's icon as a small PNG for the app's page. The site's own file never gets there: the site's process draws
// it first, so that a file made to do harm can't reach anything else.
import { withDeadline } from "@tidewell/base/deadline.ts";
import { type Page, SHELL_WORLD } from "../shell/index.ts";

const MAX_FILE_BYTES = 200_000;
const MAX_DRAWN_LENGTH = 20_000;
const TIMEOUT_MS = 10_000;

/** Returns null if the site has none, or none that can be drawn. */
export async function readFavicon(page: Page): Promise<string | null> {
  return withDeadline(TIMEOUT_MS, async () => {
    const url = await page.tell(SHELL_WORLD, "icon-address");
    if (typeof url !== "string") return null;
    const file = url.startsWith("data:") ? await readData(url) : await load(page, url);
    const drawn = file && (await page.tell(SHELL_WORLD, "icon-drawn", file));
    const isPng = typeof drawn === "string" && /^data:image\/png;base64,[\w+/=]+$/.test(drawn);
    return isPng && drawn.length <= MAX_DRAWN_LENGTH ? drawn : null;
  }).catch(() => null);
}

async function readData(url: string): Promise<string | undefined> {
  if (url.length > MAX_FILE_BYTES) return undefined;
  const response = await fetch(url);
  return Buffer.from(await response.arrayBuffer()).toString("base64");
}

/** Loads the icon through the tab's own session, without its cookies. */
async function load(page: Page, url: string): Promise<string | undefined> {
  const { resource } = await page.send("Network.loadNetworkResource", {
    frameId: page.mainFrame.id,
    url,
    options: { disableCache: false, includeCredentials: false },
  });
  const { success, stream: handle } = Object(resource);
  if (success !== true || typeof handle !== "string") return undefined;
  const chunks: Buffer[] = [];
  let size = 0;
  try {
    for (;;) {
      const { data, base64Encoded, eof } = await page.send("IO.read", { handle });
      const chunk = Buffer.from(String(data ?? ""), base64Encoded === true ? "base64" : "utf8");
      chunks.push(chunk);
      size += chunk.length;
      if (size > MAX_FILE_BYTES) return undefined;
      if (eof === true) return Buffer.concat(chunks).toString("base64");
    }
  } finally {
    page.send("IO.close", { handle }).catch(() => {});
  }
}
