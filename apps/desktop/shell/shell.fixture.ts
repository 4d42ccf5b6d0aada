// A host without a display and a small site on a loopback port, shared by this layer's tests.
import { mkdtemp, rm } from "node:fs/promises";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { closePartitions } from "./open-partitions.ts";
import type { WindowHost } from "./window.ts";

/**
 * Extends the host with its own clean-up. A test that makes one has to call `remove`, or its
 * browsers and its folder stay behind.
 */
export interface TestHost extends WindowHost {
  remove(): Promise<void>;
}

/**
 * Makes host names fail to resolve except those of this machine, so a page in a test can't reach
 * the network.
 */
const NOWHERE = "MAP * ~NOTFOUND , EXCLUDE localhost , EXCLUDE 127.0.0.1 , EXCLUDE *.localhost";

export async function testHost(switches: Record<string, string | null> = {}): Promise<TestHost> {
  const userData = await mkdtemp(join(tmpdir(), "tidewell-shell-"));
  // The caller's switches are spread last, so one with the same name replaces a default.
  const all = new Map(Object.entries({ "host-resolver-rules": NOWHERE, "disable-gpu": null, ...switches }));
  const host: TestHost = {
    userData,
    appName: "TideWell Test",
    headless: true,
    windowOpened: () => {},
    switchesFor: () => all,
    remove: async () => {
      // Partitions are closed first, as a running browser would still write to the folder being
      // deleted.
      await closePartitions(host);
      await rm(userData, { recursive: true, force: true, maxRetries: 5 });
    },
  };
  return host;
}

export interface Site {
  url: string;
  /** Paths that were requested so far. */
  hits: string[];
  close(): void;
}

type Answer = string | ((request: IncomingMessage, response: ServerResponse) => void);

export async function startSite(pages: Record<string, Answer>): Promise<Site> {
  const hits: string[] = [];
  const server = createServer((request, response) => {
    // This includes the query, so "/a?b=1" needs its own key in `pages`.
    const path = request.url ?? "/";
    hits.push(path);
    const answer = pages[path];
    // A function has to end the response itself.
    if (typeof answer === "function") return answer(request, response);
    response.writeHead(answer === undefined ? 404 : 200, { "content-type": "text/html" });
    return response.end(answer);
  });
  // Port 0 has the system pick a free port, which is known only once listening has begun.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const { port } = server.address() as AddressInfo;
  return {
    url: `http://127.0.0.1:${port}`,
    hits,
    close: () => {
      // Kept-alive connections would otherwise hold the server open.
      server.closeAllConnections();
      server.close();
    },
  };
}
