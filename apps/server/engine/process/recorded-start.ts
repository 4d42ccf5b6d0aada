// Starts an engine that the next server finds, from the first moment of its process on, should this one die.
import { randomUUID } from "node:crypto";
import { processAlive } from "../../platform/base/process-alive.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import {
  createManagedOpencodeServer,
  type ManagedEngineHandle,
  type ManagedEngineStartOptions,
  type SpawnedEngine,
} from "./launcher.ts";
import {
  buildEngineAuthProbeHeader,
  type EngineRole,
  portOf,
  registerEngineInstance,
  removeEngineInstance,
} from "./registry.ts";

export interface EngineRecordOptions {
  role: EngineRole;
  /** For people who read the file. */
  serverRunId(pid: number): string;
  bin?: string;
}

export interface RecordedEngine {
  handle: ManagedEngineHandle;
  registryId: string;
}

/** A failed start leaves no record, unless its process would not exit. */
export async function startRecordedEngine(
  config: ServerConfig,
  options: ManagedEngineStartOptions,
  record: EngineRecordOptions,
): Promise<RecordedEngine> {
  const registryId = randomUUID();
  let last: SpawnedEngine | undefined;
  const onSpawn = (engine: SpawnedEngine) => {
    last = engine;
    void recordEngine(config, registryId, engine, record);
  };
  try {
    const handle = await createManagedOpencodeServer({ ...options, onSpawn });
    if (last && last.url !== handle.url) {
      await recordEngine(config, registryId, { ...last, url: handle.url }, record);
    }
    return { handle, registryId };
  } catch (error) {
    if (last && !processAlive(last.pid)) await removeEngineInstance(config, registryId).catch(() => {});
    throw error;
  }
}

/** An engine without a record still serves; only a later server could not find it. */
export async function recordEngine(
  config: ServerConfig,
  registryId: string,
  { pid, url, username, password }: SpawnedEngine,
  { role, serverRunId, bin }: EngineRecordOptions,
): Promise<void> {
  await registerEngineInstance(config, {
    id: registryId,
    pid,
    port: portOf(url) ?? 0,
    url,
    startedAt: Date.now(),
    role,
    serverRunId: serverRunId(pid),
    ownerPid: process.pid,
    authProbe: buildEngineAuthProbeHeader(username, password),
    bin: bin?.trim() || "opencode",
  }).catch(() => {});
}
