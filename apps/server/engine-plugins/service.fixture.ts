// Stands in for the server or the app, which plugins ask over HTTP.
import { once } from "node:events";
import { createServer, type ServerResponse } from "node:http";
import { json } from "node:stream/consumers";
import { onTestFinished } from "vitest";

export interface Call {
  path: string;
  authorization: string | undefined;
  // biome-ignore lint/suspicious/noExplicitAny: tests read whatever was sent
  body: any;
}

export type Answer = (call: Call, response: ServerResponse) => unknown;

/** Starts a service on this computer that answers as `answer` says, or not at all. Returns its address. */
export async function startService(answer: Answer): Promise<string> {
  const server = createServer(async (request, response) => {
    const body = request.method === "POST" ? await json(request) : undefined;
    const call = { path: request.url ?? "", authorization: request.headers.authorization, body };
    const given = await answer(call, response);
    if (given !== undefined) response.end(JSON.stringify(given));
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  const address = server.address();
  return `http://127.0.0.1:${typeof address === "object" ? address?.port : ""}`;
}
