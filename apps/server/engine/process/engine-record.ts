// Records an engine on disk, so that a later server finds it if its own server is killed. The record is written before
// the process exists.
import { randomUUID } from "node:crypto";
import { processAlive } from "@tidewell/base/process-alive.ts";
import type { EngineKind } from "../../platform/model/engine-kind.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import {
  type EngineRegistryRecord,
  type EngineRole,
  portOf,
  registerEngineInstance,
  removeEngineInstance,
} from "./registry.ts";

export interface EngineRecordOptions {
  engine?: EngineKind;
  role: EngineRole;
  /** Names the server's run, for people who read the file. */
  serverRunId: (pid: number) => string;
  bin?: string;
}

export class EngineRecord {
  readonly id = randomUUID();
  readonly #config: ServerConfig;
  readonly #options: EngineRecordOptions;
  #url = "";
  #authProbe = "";
  #pid: number | undefined;

  constructor(config: ServerConfig, options: EngineRecordOptions) {
    this.#config = config;
    this.#options = options;
  }

  /**
   * Prepares the record for the next start: the address where the process will listen, and the `Authorization` value
   * that it will accept.
   */
  expect(url: string, authProbe: string): void {
    this.#authProbe = authProbe;
    this.#pid = undefined;
    this.#write(url);
  }

  started(pid: number | undefined): void {
    this.#pid = pid;
    this.#write(this.#url);
  }

  /** Records the address that the engine reports, if it differs from the expected one. */
  announced(url: string): void {
    if (url !== this.#url) this.#write(url);
  }

  /** Removes the record after a failed start. It stays if the process is still alive. */
  async removeIfEnded(): Promise<void> {
    if (this.#pid === undefined || !processAlive(this.#pid)) await this.remove();
  }

  async remove(): Promise<void> {
    await removeEngineInstance(this.#config, this.id, this.#options.engine).catch(() => {});
  }

  #write(url: string): void {
    this.#url = url;
    const { engine, role, serverRunId, bin } = this.#options;
    // Name the server's own process until the engine's exists, as a record must always name one.
    const pid = this.#pid ?? process.pid;
    const record: EngineRegistryRecord = {
      id: this.id,
      pid,
      port: portOf(url) ?? 0,
      url,
      startedAt: Date.now(),
      role: this.#pid === undefined ? "starting" : role,
      serverRunId: serverRunId(pid),
      ownerPid: process.pid,
      authProbe: this.#authProbe,
      bin: bin?.trim() || "opencode",
    };
    // Ignore a failure: an engine without a record still serves. Only a later server could not find it.
    registerEngineInstance(this.#config, record, engine).catch(() => {});
  }
}
