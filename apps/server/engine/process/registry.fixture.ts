// Makes an engine's record in the registry, for tests.
import type { EngineRegistryRecord } from "./registry.ts";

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
