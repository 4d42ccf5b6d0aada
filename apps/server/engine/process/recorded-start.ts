// Starts an engine, and records it before its process exists. If this server is killed, the next one finds the engine.
import { hashToken } from "@tidewell/base/digests.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { guardEngine } from "../calls/folder-gate.ts";
import { EngineRecord, type EngineRecordOptions } from "./engine-record.ts";
import {
  createManagedOpencodeServer,
  type ManagedEngineHandle,
  type ManagedEngineStartOptions,
} from "./launcher.ts";

export interface RecordedEngine {
  handle: ManagedEngineHandle;
  registryId: string;
}

/** Starts the engine. A failed start leaves no record, unless its process would not exit. */
export async function startRecordedEngine(
  config: ServerConfig,
  options: ManagedEngineStartOptions,
  recordOptions: EngineRecordOptions,
): Promise<RecordedEngine> {
  const record = new EngineRecord(config, recordOptions);
  try {
    const handle = await createManagedOpencodeServer({ ...options, record });
    record.announced(handle.url);
    const guarded = { startedIn: options.cwd, rulesMark: hashToken(handle.password) };
    void handle.exited.then(guardEngine(config, handle.url, guarded));
    return { handle, registryId: record.id };
  } catch (error) {
    await record.removeIfEnded();
    throw error;
  }
}
