// Runs a whole server in the test's own process, on a port and in folders of its own.
import { mkdir, mkdtemp, realpath, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { onTestFinished } from "vitest";
import type { CliArgs } from "../../apps/server/core/cli.ts";
import type { ServerConfig } from "../../apps/server/platform/model/types.ts";

export { until } from "./until.ts";

export interface Answer {
  status: number;
  headers: Headers;
  // biome-ignore lint/suspicious/noExplicitAny: tests read whatever JSON the server answers
  body: any;
}

export interface CallOptions {
  /** Sender of the request, "client" by default. Any other text is used as a token. */
  as?: "client" | "host" | "nobody" | (string & {});
  body?: unknown;
  headers?: Record<string, string>;
}

export interface TestServer {
  config: ServerConfig;
  url: string;
  /** Folder with `server.json`. */
  home: string;
  /** Folder and id of the first workspace. */
  folder: string;
  id: string;
  call(method: string, path: string, options?: CallOptions): Promise<Answer>;
  stop(): Promise<void>;
}

/** Options for every test server. `call` uses the same tokens. */
export const SERVER_OPTIONS: Partial<CliArgs> = {
  port: 0,
  token: "client-token",
  hostToken: "host-token",
  approvalMode: "auto",
  logRequests: false,
};

export async function temporaryFolder(): Promise<string> {
  const folder = await realpath(await mkdtemp(join(tmpdir(), "tidewell-")));
  // Retry, as a process that was just killed may have written a last file meanwhile.
  onTestFinished(() => rm(folder, { recursive: true, force: true, maxRetries: 20 }));
  return folder;
}

/** Starts a server without an engine. It is stopped when the test ends. */
export async function startTestServer(options: Partial<CliArgs> = {}): Promise<TestServer> {
  // Loaded on demand, as that takes seconds, and most tests that import this file run the built server.
  const { resolveServerConfig } = await import("../../apps/server/core/config.ts");
  const { startServer } = await import("../../apps/server/start-server.ts");
  const home = options.configPath ? join(options.configPath, "..") : await temporaryFolder();
  const folder = join(home, "work");
  await mkdir(folder, { recursive: true });
  const config = await resolveServerConfig({
    configPath: join(home, "server.json"),
    ...SERVER_OPTIONS,
    workspaces: [folder],
    ...options,
  });
  const server = await startServer(config);
  let stopping: Promise<void> | undefined;
  const stop = () => {
    stopping ??= server.stop();
    return stopping;
  };
  onTestFinished(stop);
  const url = `http://127.0.0.1:${server.port}`;
  return {
    config,
    url,
    home,
    folder,
    id: config.workspaces[0]?.id ?? "",
    stop,
    call: (method, path, callOptions) => call(`${url}${path}`, method, callOptions),
  };
}

const JSON_TYPE = { "content-type": "application/json" };

export async function call(url: string, method: string, options: CallOptions = {}): Promise<Answer> {
  const { as = "client", body, headers } = options;
  const response = await fetch(url, {
    method,
    headers: { ...(typeof body === "object" && JSON_TYPE), ...credentials(as), ...headers },
    ...(body !== undefined && { body: typeof body === "string" ? body : JSON.stringify(body) }),
  });
  const text = await response.text();
  const isJson = response.headers.get("content-type")?.includes("json");
  return {
    status: response.status,
    headers: response.headers,
    body: isJson && text ? JSON.parse(text) : text,
  };
}

function credentials(as: string): Record<string, string> {
  if (as === "nobody") return {};
  if (as === "host") return { "X-TideWell-Host-Token": "host-token" };
  return { Authorization: `Bearer ${as === "client" ? "client-token" : as}` };
}
