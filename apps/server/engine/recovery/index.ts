// Goes on with the agent's tasks that a stop or a crash of the server interrupted.

import type { JsonRecord } from "@tidewell/base/values.ts";
import { createServerLogger, warnErrorLogger } from "../../platform/log/logger.ts";
import type { EngineKind } from "../../platform/model/engine-kind.ts";
import { perConfig } from "../../platform/model/per-config.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { TaskRecoveryCoordinator } from "./coordinator.ts";
import { TaskRecoveryJournal } from "./journal.ts";

export type { TaskRecoveryCoordinator as TaskRecovery } from "./coordinator.ts";
export { RECOVERY_CONCURRENCY, RECOVERY_INTERVAL_MS } from "./transitions.ts";

const coordinators = perConfig<TaskRecoveryCoordinator>();

/**
 * `request` is the server's own dispatch: what recovery asks of an engine passes the same gates as a client's
 * request. Nothing is resumed before `beforeResume` has let it pass.
 */
export async function createTaskRecovery(
  config: ServerConfig,
  request: (request: Request) => Promise<Response>,
  beforeResume: () => Promise<void> = async () => {},
): Promise<TaskRecoveryCoordinator> {
  const logger = warnErrorLogger(createServerLogger(config));
  const journal = new TaskRecoveryJournal(config, logger);
  const interrupted = await journal.load();
  const recovery = new TaskRecoveryCoordinator({
    config,
    request,
    beforeResume,
    journal,
    logger,
    interrupted,
  });
  recovery.start();
  return recovery;
}

export function setTaskRecovery(config: ServerConfig, recovery: TaskRecoveryCoordinator): void {
  coordinators.set(config, recovery);
}

/** For engines that nobody stopped on purpose: they crashed, or a later start found and ended them. */
export function noteEnginesEnded(config: ServerConfig, engine: EngineKind): void {
  coordinators.get(config)?.noteEnginesEnded(engine);
}

/** An event of the first generation bears on the session's task. `user` is the message that it tells of, if any. */
export function hearTaskEvent(config: ServerConfig, sessionId: string, user?: JsonRecord): void {
  coordinators.get(config)?.hear(sessionId, user);
}

/** Whether such events come in from now on. `source` stands for the stream. */
export function hearTaskEvents(config: ServerConfig, source: object, isHeard: boolean): void {
  coordinators.get(config)?.follow(source, isHeard);
}

export async function stopTaskRecovery(config: ServerConfig): Promise<void> {
  await coordinators.get(config)?.stop();
}
