#!/usr/bin/env -S UV_THREADPOOL_SIZE=16 node

// The program `tidewell-server`. Node's own four threads for files would all be taken by the calls that are under way when
// a drive begins to hang.

import { withDeadline } from "@tidewell/base/deadline.ts";
import { serverUrl } from "@tidewell/base/http-url.ts";
import { endWithoutThreads } from "@tidewell/base/process-end.ts";
import { readPlacesFromHome } from "@tidewell/paths";
import { cliWarnings, parseCliArgs, printHelp } from "./core/cli.ts";
import { resolveServerConfig } from "./core/config.ts";
import { describeStartFailure } from "./core/start-failure.ts";
import { webSignInUrl } from "./core/web-sign-in.ts";
import { endOwnGroups } from "./engine/process/engine-process.ts";
import { createServerLogger, type ServerLogger } from "./platform/log/logger.ts";
import { guardStandardOutputs, limitWaitingErrors } from "./platform/log/stdout.ts";
import type { ServerConfig } from "./platform/model/types.ts";
import { SERVER_VERSION } from "./platform/model/versions.ts";
import { EnvService } from "./platform/store/env-store.ts";
import { ServerRun } from "./server-run.ts";

/** Every step of a stop has a shorter limit, unless it hangs in something that has none. */
const STOP_MS = 15_000;

/** For a starter that goes on in the same process; undefined if no server runs. */
export const runningConfig = await main(process.argv.slice(2));

async function main(argv: string[]): Promise<ServerConfig | undefined> {
  guardStandardOutputs();
  limitWaitingErrors();
  endWithoutThreads();
  readPlacesFromHome(process.env);
  const args = parseCliArgs(argv);
  if (args.help) return void printHelp();
  if (args.version) return void console.log(SERVER_VERSION);
  for (const warning of cliWarnings(argv)) console.error(warning);
  let config: ServerConfig | undefined;
  try {
    config = await resolveServerConfig(args);
    return await run(config, args.verbose === true);
  } catch (failure) {
    console.error(args.verbose ? failure : describeStartFailure(failure, config));
    process.exit(1);
  }
}

async function run(config: ServerConfig, verbose: boolean): Promise<ServerConfig | undefined> {
  const logger = createServerLogger(config);
  const { port: wantedPort } = config;
  const server = new ServerRun(config, {
    logger,
    manageEngine: process.env.TIDEWELL_MANAGE_OPENCODE === "1",
    engineVariables: () => EnvService.readForInjection(),
    incompleteCleanupMessage: "Managed engine startup failed and cleanup was incomplete",
  });
  let ending = false;
  const end = (code: number) => {
    ending = true;
    withDeadline(STOP_MS, () => server.stop(), { onTimeout: endLate })
      .catch(() => {})
      .finally(() => process.exit(code));
  };
  for (const signal of ["SIGINT", "SIGTERM"] as const) {
    process.once(signal, () => {
      // A second signal of the same kind ends the program at once, unless its starter expects that one.
      if (process.listenerCount(signal) === 0) process.once(signal, endAtOnce);
      end(0);
    });
  }
  process.once("SIGQUIT", endAtOnce);
  // The terminal was closed, which the engine is not told. It may come twice, from the shell and from the system.
  process.on("SIGHUP", () => end(0));
  // Nobody can tell what state such a failure leaves, but the engines must not outlive the server.
  process.on("uncaughtException", (failure) => {
    console.error("[tidewell-server] Unexpected failure:", failure);
    if (!ending) end(1);
  });
  try {
    await server.start();
  } catch (failure) {
    // The exit is on its way already.
    if (ending) return undefined;
    throw failure;
  }
  const engine = server.engine?.handle;
  if (engine) logger.log("info", `Managed OpenCode listening on ${engine.url}`);
  if (wantedPort !== 0 && config.port !== wantedPort) {
    logger.log(
      "warn",
      `Port ${wantedPort} is taken, perhaps by another TideWell; this server has port ${config.port}.`,
    );
  }
  announce(config, logger, verbose);
  return config;
}

function endLate(): Error {
  endOwnGroups();
  return new Error("The server did not stop in time");
}

/** As the signal would without a listener, but not without the engines. */
function endAtOnce(signal: NodeJS.Signals): void {
  endOwnGroups();
  process.kill(process.pid, signal);
}

/** Only tokens that this run made are shown: they exist nowhere else. */
function announce(config: ServerConfig, logger: ServerLogger, verbose: boolean): void {
  const { workspaces, approval } = config;
  const lines = [
    `TideWell server listening on ${serverUrl(config.host, config.port)}`,
    ...(config.tokenSource === "generated" ? [`Client token: ${config.token}`] : []),
    ...(config.hostTokenSource === "generated" ? [`Host token: ${config.hostToken}`] : []),
    workspaces.length === 0
      ? "No workspaces configured. Add --workspace or update server.json."
      : `Workspaces: ${workspaces.length}`,
  ];
  const signInUrl = webSignInUrl(config);
  if (signInUrl) lines.push(`Web interface, signs in one browser: ${signInUrl}`);
  if (verbose) {
    lines.push(
      `Config path: ${config.configPath ?? "unknown"}`,
      `Read-only: ${config.readOnly}`,
      `Approval: ${approval.mode} (${approval.timeoutMs}ms)`,
      `CORS origins: ${config.corsOrigins.join(", ")}`,
      `Authorized roots: ${config.authorizedRoots.join(", ")}`,
      `Token source: ${config.tokenSource}`,
      `Host token source: ${config.hostTokenSource}`,
    );
  }
  for (const line of lines) logger.log("info", line);
}
