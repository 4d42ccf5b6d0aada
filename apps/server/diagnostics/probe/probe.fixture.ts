// For tests: the input of a probe for a signed-in local workspace.
import { cloudEntry } from "../../organisation/cloud/cloud.fixture.ts";
import { createDiagnosticTextGate } from "../text-safety.ts";
import type { CloudCatalogProbeInput } from "./contracts.ts";

export function probeInput(
  origin: string,
  overrides: Partial<CloudCatalogProbeInput> = {},
): CloudCatalogProbeInput {
  // `overrides` come last and replace whole fields: a test that gives `engineRegistration` has to
  // give its status, source and age together. The default text gate is new for each call.
  return {
    workspaceType: "local",
    runtimeConfigAvailable: true,
    config: cloudEntry(origin),
    linkedOrvikOrigin: null,
    requestId: "run-1",
    engineRegistration: { status: "connected", source: "engine_status", recordAgeMs: 5 },
    textGate: createDiagnosticTextGate(),
    ...overrides,
  };
}
