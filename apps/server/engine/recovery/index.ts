// Resumes the agent's tasks after a stop or a crash of the server.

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
 * Makes the server's task recovery. `request` is the server's own dispatch, so recovery's requests pass the same checks
 * as a client's. Tasks are resumed only after `beforeResume` has resolved.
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

/** Marks an engine's tasks as interrupted. Called for engines that crashed, or that a later start found and ended. */
export function noteEnginesEnded(config: ServerConfig, engine: EngineKind): void {
  coordinators.get(config)?.noteEnginesEnded(engine);
}

/**
 * Reports an event of the first generation about a session. `message` is set if the event is about a message.
 */
export function hearTaskEvent(config: ServerConfig, sessionId: string, message?: JsonRecord): void {
  coordinators.get(config)?.hear(sessionId, message);
}

/** Reports whether an event stream is being read. `source` stands for the stream. */
export function hearTaskEvents(config: ServerConfig, source: object, isHeard: boolean): void {
  coordinators.get(config)?.follow(source, isHeard);
}

/** Stops all running tasks, as the person wants. None of them is resumed. */
export async function abortAllTasks(config: ServerConfig): Promise<void> {
  await coordinators.get(config)?.abortAll();
}

export async function stopTaskRecovery(config: ServerConfig): Promise<void> {
  await coordinators.get(config)?.stop();
}
