// Brings pictures into the app's windows. The window fetches them from a port of this process: Chromium's own protocol
// would need longer for a picture than the window needs to draw it.
import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";

export class PictureFeed {
  /**
   * The secret that opens this feed. It travels in bodies only, never in addresses: the window's page can read which
   * addresses were fetched.
   */
  readonly key = randomUUID();
  #picture: Buffer | undefined;
  #isNew = false;
  #waiting: ServerResponse | undefined;

  constructor() {
    feeds.set(this.key, this);
  }

  /** Offers a picture. It replaces an older one that nobody has fetched yet. */
  show(picture: Buffer): void {
    this.#picture = picture;
    this.#isNew = true;
    this.#answer();
  }

  /** Answers with the next picture, once there is one. With `isAgain`, answers at once with the last one. */
  give(response: ServerResponse, isAgain: boolean): void {
    this.#dismiss();
    this.#waiting = response;
    response.once("close", () => {
      if (this.#waiting === response) this.#waiting = undefined;
    });
    if (isAgain) this.#isNew = this.#picture !== undefined;
    this.#answer();
  }

  close(): void {
    feeds.delete(this.key);
    this.#dismiss();
  }

  #answer(): void {
    if (!this.#isNew || !this.#waiting) return;
    this.#waiting.end(this.#picture);
    this.#waiting = undefined;
    this.#isNew = false;
  }

  #dismiss(): void {
    this.#waiting?.writeHead(404).end();
    this.#waiting = undefined;
  }
}

const feeds = new Map<string, PictureFeed>();
let address: Promise<string> | undefined;

/**
 * Starts the listener on first need, and returns its address. It takes POST requests with a feed's key as the body.
 * With " again" behind the key, the last picture is sent once more.
 */
export function pictureAddress(): Promise<string> {
  address ??= listen();
  return address;
}

async function listen(): Promise<string> {
  const server = createServer((request, response) => {
    answer(request, response).catch(() => response.destroy());
  });
  server.listen(0, "127.0.0.1").unref();
  await once(server, "listening");
  return `http://127.0.0.1:${Object(server.address()).port}/`;
}

const MAX_BODY = 64;

async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
  let body = "";
  for await (const part of request) {
    body += part;
    if (body.length > MAX_BODY) break;
  }
  const [key = "", again] = body.split(" ");
  const feed = request.method === "POST" ? feeds.get(key) : undefined;
  // Allow any origin, as the app's page may have any, or none.
  response.setHeader("access-control-allow-origin", "*").setHeader("cache-control", "no-store");
  if (feed) feed.give(response, again !== undefined);
  else response.writeHead(404).end();
}
