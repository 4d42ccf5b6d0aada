// Opens a second listener at 127.0.0.1 if the server was given one other address. Browsers that return from providers
// call 127.0.0.1, and so does the engine for managed servers. The second listener only serves these few paths.
import { lookup } from "node:dns/promises";
import { errorMessage } from "@tidewell/base/errors.ts";
import { ANY_ADDRESS } from "@tidewell/base/http-url.ts";
import type { Service } from "@tidewell/base/service-list.ts";
import { type FetchHandler, type ListenerHandle, serve } from "../../platform/http/listener.ts";
import type { ServerLogger } from "../../platform/log/logger.ts";
import type { ServerConfig } from "../../platform/model/types.ts";

const LOOPBACK = "127.0.0.1";
const OPEN_PATHS = /^\/mcp\/(oauth\/callback$|managed\/)/;

export function managedMcpLoopback(config: ServerConfig, fetch: FetchHandler, logger: ServerLogger): Service {
  let listener: ListenerHandle | undefined;
  return {
    async start() {
      try {
        if (await isHeardOnLoopback(config.host)) return;
        listener = await open(config.port, fetch);
      } catch (error) {
        const message = `MCP servers with a managed sign-in can't be used: ${LOOPBACK}:${config.port} could not be opened.`;
        logger.log("warn", message, { error: errorMessage(error) });
      }
    },
    stop: () => listener?.stop(),
  };
}

async function isHeardOnLoopback(host: string): Promise<boolean> {
  if (ANY_ADDRESS.has(host)) return true;
  const { address } = await lookup(host);
  return address === LOOPBACK;
}

async function open(port: number, fetch: FetchHandler): Promise<ListenerHandle> {
  const listener = await serve({
    hostname: LOOPBACK,
    port,
    fetch: (request) =>
      OPEN_PATHS.test(new URL(request.url).pathname) ? fetch(request) : new Response(null, { status: 404 }),
  });
  if (listener.port === port) return listener;
  // Close the listener if it got another port, as no browser or engine would call that one.
  await listener.stop();
  throw new Error("another program listens there");
}
