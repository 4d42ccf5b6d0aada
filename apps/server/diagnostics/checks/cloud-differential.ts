// Compares this server's view of the cloud's endpoint with the engine's. If only one side fails, the fault lies there.
import type { AgentContextDiagnosticCheck } from "@tidewell/types";
import type { CloudCatalogProbeResult } from "../probe/contracts.ts";
import { type CloudVerdict, differentialCloudVerdict } from "../probe/failure-classification.ts";
import { diagnosticCheck, NO_ACTION, type Verdict } from "./check.ts";

/**
 * Maps each verdict to its fixed wording. Typing it as a Record over CloudVerdict makes the
 * compiler demand an entry for every verdict, so a new one can't be added without its text. The
 * code is left out of the entries because the key already is the code. A failure of the engine
 * alone counts as failed, while a failure of the runtime probe alone is only a warning, since the
 * engine still reports a live connection.
 */
const VERDICTS: Record<CloudVerdict, Omit<Verdict, "code">> = {
  runtime_and_engine_connected: {
    status: "passed",
    evidenceKind: "derived",
    owner: "tidewell-server",
    message:
      "The independent TideWell runtime probe and the engine registration evidence both report the TideWell Cloud endpoint as reachable.",
    action: NO_ACTION,
  },
  runtime_connected_engine_failed: {
    status: "failed",
    evidenceKind: "derived",
    owner: "opencode-engine",
    message:
      "The TideWell runtime reached the Cloud endpoint directly, but the engine registration evidence reports a failure; the engine-side connection path or registration lifecycle is implicated, not the endpoint.",
    action:
      "Reconnect TideWell Cloud or restart the selected workspace engine, then rerun diagnostics; the endpoint itself is reachable from this machine.",
  },
  runtime_failed_engine_connected: {
    status: "warning",
    evidenceKind: "derived",
    owner: "network-admin",
    message:
      "The engine registration evidence reports a live connection, but the independent runtime probe failed; the TideWell runtime network path is implicated rather than the endpoint or the engine.",
    action:
      "Compare proxy, DNS, and trust-store configuration between the TideWell runtime and the engine process, then rerun diagnostics.",
  },
  runtime_and_engine_failed: {
    status: "failed",
    evidenceKind: "derived",
    owner: "network-admin",
    message:
      "Both the independent runtime probe and the engine registration evidence report failures; the endpoint or the shared network path is implicated.",
    action: "Verify endpoint availability, network egress, and credentials, then rerun diagnostics.",
  },
  engine_evidence_stale_or_unavailable: {
    status: "warning",
    evidenceKind: "derived",
    owner: "opencode-engine",
    message:
      "The engine registration evidence for TideWell Cloud is stale or was never recorded, so only the independent runtime observation is current.",
    action:
      "Start or reconnect the selected workspace engine to refresh its registration evidence, then rerun diagnostics.",
  },
  runtime_probe_not_performed: {
    status: "skipped",
    evidenceKind: "unavailable",
    owner: "tidewell-server",
    message:
      "The independent runtime probe was not performed, so endpoint availability cannot be compared with the engine registration evidence.",
    action: "Address the probe eligibility code reported by the cloud catalog check, then rerun diagnostics.",
  },
};

/**
 * Combines an earlier probe result with the engine's present reachability. The function makes no
 * request of its own: both inputs decide the verdict, and both also go into the details, so a
 * reader of the report can trace why that verdict was chosen.
 */
export function cloudDifferentialCheck(
  probe: CloudCatalogProbeResult,
  engineReachableNow: boolean,
): AgentContextDiagnosticCheck {
  // One value serves as both the lookup key and the reported code, so code and wording can't drift
  // apart. For runtime_connected_engine_failed the report carries that same string, the status
  // failed and the owner opencode-engine.
  const code = differentialCloudVerdict(probe, engineReachableNow);
  // The details are picked field by field instead of spreading the probe, so a field added to the
  // probe result stays out of the report until it is listed here.
  return diagnosticCheck(
    "cloud-endpoint-differential",
    { ...VERDICTS[code], code },
    {
      runtimeProbeStatus: probe.status,
      runtimeProbeStage: probe.stage,
      runtimeProbeCode: probe.code,
      runtimeProbeRetryable: probe.retryable,
      runtimeFamily: probe.runtimeFamily,
      transport: probe.transport,
      engineRegistrationStatus: probe.engineRegistrationStatus,
      engineEvidenceSource: probe.engineEvidenceSource,
      engineEvidenceAgeMs: probe.engineEvidenceAgeMs,
      engineReachableNow,
    },
  );
}
