#!/usr/bin/env node

// The program `tidewell-server`.

import { type CliArgs, parseCliArgs, printHelp } from "./core/cli.ts";
import { resolveServerConfig } from "./core/config.ts";
import { serverUrl } from "./platform/base/http-url.ts";
import { createServerLogger, type ServerLogger } from "./platform/log/logger.ts";
import type { ServerConfig } from "./platform/model/types.ts";
import { SERVER_VERSION } from "./platform/model/versions.ts";
import { ServerRun } from "./server-run.ts";

/** For a starter that goes on in the same process; nothing when no server runs. */
export const runningConfig = await main(parseCliArgs(process.argv.slice(2))).catch((failure) => {
  // Left to Node, it would come with the line that threw, and in the bundle that is half the program.
  console.error(failure);
  process.exit(1);
});

async function main(args: CliArgs): Promise<ServerConfig | undefined> {
  if (args.help) return void printHelp();
  if (args.version) return void console.log(SERVER_VERSION);
  const config = await resolveServerConfig(args);
  const logger = createServerLogger(config);
  const run = new ServerRun(config, {
    logger,
    manageEngine: process.env.TIDEWELL_MANAGE_OPENCODE === "1",
    incompleteCleanupMessage: "Managed engine startup failed and cleanup was incomplete",
  });
  let signalled = false;
  for (const signal of ["SIGINT", "SIGTERM"] as const) {
    // Once each: a second signal of the same kind ends the program at once.
    process.once(signal, () => {
      signalled = true;
      run
        .stop()
        .catch(() => {})
        .finally(() => process.exit(0));
    });
  }
  try {
    await run.start();
  } catch (failure) {
    // The signal's own exit is on its way.
    if (signalled) return undefined;
    throw failure;
  }
  const engine = run.engine?.handle;
  if (engine) logger.log("info", `Managed OpenCode listening on ${engine.url}`);
  announce(config, logger, args.verbose === true);
  return config;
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
