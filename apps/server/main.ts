#!/usr/bin/env -S UV_THREADPOOL_SIZE=16 node

// The program `tidewell-server`. The first line gives Node more than its four threads for files. Calls to a drive that
// hangs would take all four.

import { isatty } from "node:tty";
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

/** The limit of a whole stop. Every step has a shorter limit, unless a call hangs that can have none. */
const STOP_MS = 15_000;

/** The configuration, for a starter that goes on in the same process; undefined if no server runs. */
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
      // End at once at a second signal of the same kind, unless the starter listens for that signal itself.
      if (process.listenerCount(signal) === 0) process.once(signal, endAtOnce);
      end(0);
    });
  }
  process.once("SIGQUIT", endAtOnce);
  // SIGHUP says that the terminal was closed, and doesn't reach the engine. Both the shell and the system may send it,
  // so it may come twice. It doesn't concern a server that was started without a terminal as its input, as with "nohup".
  process.on("SIGHUP", isatty(0) ? () => end(0) : () => {});
  // End the server after an unexpected failure, as its state is unknown. The engines must not outlive it.
  process.on("uncaughtException", (failure) => {
    console.error("[tidewell-server] Unexpected failure:", failure);
    if (!ending) end(1);
  });
  try {
    await server.start();
  } catch (failure) {
    // Ignore the failure if a stop has interrupted the start: the exit follows.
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

/** Ends the engines, then lets the signal end the program as it would without a listener. */
function endAtOnce(signal: NodeJS.Signals): void {
  endOwnGroups();
  process.kill(process.pid, signal);
}

/** Prints the address and the generated tokens. Only tokens of this run are shown, as they exist nowhere else. */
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
