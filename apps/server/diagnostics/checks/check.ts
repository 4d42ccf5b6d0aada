// The parts of every check in a report: a verdict, which is fixed text, and the details that led to it.
import type { AgentContextDiagnosticCheck, AgentContextDiagnosticCheckId } from "@tidewell/types";

export type Verdict = Omit<AgentContextDiagnosticCheck, "id" | "details" | "durationMs">;

export const NO_ACTION = "No action is required.";

export const RERUN_WITH_HEALTHY_ENGINE = "Check the selected workspace engine health and rerun diagnostics.";

export function diagnosticCheck(
  id: AgentContextDiagnosticCheckId,
  { status, evidenceKind, code, message, owner, action }: Verdict,
  details: AgentContextDiagnosticCheck["details"],
  durationMs = 0,
): AgentContextDiagnosticCheck {
  return { id, status, evidenceKind, code, message, owner, action, details, durationMs };
}
