// Configurations and records for tests of the engine registry.
import { join } from "node:path";
import type { ServerConfig } from "../base/types.ts";
import type { EngineRegistryRecord } from "./registry.ts";

export function testConfig(folder: string): ServerConfig {
  return {
    host: "127.0.0.1",
    port: 0,
    token: "client-token",
    hostToken: "host-token",
    configPath: join(folder, "server.json"),
    approval: { mode: "auto", timeoutMs: 1000 },
    corsOrigins: [],
    workspaces: [],
    authorizedRoots: [],
    readOnly: false,
    startedAt: 0,
    tokenSource: "generated",
    hostTokenSource: "generated",
    logFormat: "pretty",
    logRequests: false,
  };
}

export function testRecord(values: Partial<EngineRegistryRecord>): EngineRegistryRecord {
  return {
    id: "engine",
    pid: 1,
    port: 1,
    url: "http://127.0.0.1:1",
    startedAt: 1,
    role: "primary",
    serverRunId: "run",
    ownerPid: 1,
    authProbe: "Basic dTpw",
    bin: "opencode",
    ...values,
  };
}
