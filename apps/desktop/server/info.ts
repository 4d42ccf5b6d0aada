// Describes the runtime to the page, running or idle.

import { envText } from "@tidewell/base/env.ts";
import { parseUrl } from "@tidewell/base/http-url.ts";
import type { EmbeddedServerHandle } from "@tidewell/server/embedded.ts";
import { enginePoolForConfig } from "@tidewell/server/engine/process/pool/for-config.ts";
import { SERVER_LOG_FILE_ENV } from "@tidewell/server/platform/log/log-file.ts";
import type { DesktopEngineInfo, DesktopServerInfo } from "@tidewell/types";
import { findEngineProgram } from "./engine-program.ts";
import { servedPaths } from "./running-server.ts";

export interface RunningRuntime {
  server: EmbeddedServerHandle;
  ownerToken: string | null;
}

const LOOPBACK = new Set(["127.0.0.1", "localhost", "::1", "[::1]"]);

/**
 * Without a runtime the server's fields fall back to null, but the engine's program is still
 * looked up, so the page can show it while idle. `pid` is that of this process, because the server
 * runs inside it.
 */
export function describeServer(runtime: RunningRuntime | undefined): DesktopServerInfo {
  const { url = null, port = null, config } = runtime?.server ?? {};
  const program = findEngineProgram();
  return {
    running: runtime !== undefined,
    remoteAccessEnabled: config !== undefined && !LOOPBACK.has(config.host),
    host: config?.host ?? null,
    port,
    baseUrl: url,
    connectUrl: url,
    mdnsUrl: null,
    lanUrl: null,
    clientToken: config?.token ?? null,
    ownerToken: runtime?.ownerToken ?? null,
    hostToken: config?.hostToken ?? null,
    managedOpencodeBinPath: program.path,
    managedOpencodeBinSource: program.source,
    logFilePath: envText(SERVER_LOG_FILE_ENV) ?? null,
    pid: runtime ? process.pid : null,
    lastStdout: null,
    lastStderr: null,
  };
}

/**
 * Merges two sources: the pool's primary connection comes first, and the server's configuration
 * fills in what it lacks.
 */
export function describeEngine(runtime: RunningRuntime | undefined): DesktopEngineInfo {
  const { config, managedOpencode } = runtime?.server ?? {};
  const managed =
    config &&
    enginePoolForConfig(config)
      ?.connections()
      .find(({ role }) => role === "primary");
  const baseUrl = managed?.baseUrl ?? config?.opencodeBaseUrl ?? null;
  const address = parseUrl(baseUrl);
  const program = findEngineProgram();
  // An engine that the server manages is asked whether it lives. For any other, a known address is
  // enough to count as running, and nothing is sent there to check.
  return {
    running: managedOpencode ? managedOpencode.isAlive() : baseUrl !== null,
    runtime: "direct",
    managedByServer: Boolean(managedOpencode),
    baseUrl,
    projectDir: (runtime && servedPaths(runtime.server)[0]) ?? null,
    hostname: address?.hostname ?? null,
    port: address?.port ? Number(address.port) : null,
    opencodeUsername: managed?.username ?? config?.opencodeUsername ?? null,
    opencodePassword: managed?.password ?? config?.opencodePassword ?? null,
    opencodeBinPath: program.path,
    opencodeBinSource: program.source,
    pid: managedOpencode?.pid ?? null,
    lastStdout: null,
    lastStderr: null,
  };
}
