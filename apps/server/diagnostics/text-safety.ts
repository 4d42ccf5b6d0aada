// The one gate for texts that a diagnostics report copies from outside: names, ids, error messages, addresses. A text
// that can't be shown becomes null or "[redacted-sensitive-label]", so that no name can spoil a whole report.
import {
  createAgentContextDiagnosticsSchemas,
  isAgentContextDiagnosticTextSafe,
  isCloudMcpPathSafe,
  isDiagnosticOriginSafe,
  MAX_DIAGNOSTIC_ENDPOINT_LENGTH,
  REDACTED_DIAGNOSTIC_LABEL,
  sanitizeAgentContextDiagnosticText,
  scrubAgentContextDiagnosticText,
} from "@tidewell/types";

export interface DiagnosticTextGate {
  /** Returns at most `max` characters that the report accepts, or null when nothing is left to show. */
  label(text: string | null | undefined, max: number): string | null;
  /**
   * Returns the path of the cloud's endpoint. Its first part depends on the deployment, and may be a credential, too.
   */
  cloudMcpPath(path: string): string | null;
  /** Returns an error message of the engine, with placeholders for addresses and paths. */
  errorSummary(text: string | null | undefined): string | null;
  /** The contract's schemas. They don't judge a text again that the gate has judged. */
  schemas: ReturnType<typeof createAgentContextDiagnosticsSchemas>;
}

const MAX_ERROR_SUMMARY_LENGTH = 400;

/** Longer messages are replaced as a whole. A message that fits into a report once it is scrubbed is far shorter. */
const MAX_SCRUBBED_LENGTH = 8000;

/** Makes the gate for one run. The gate keeps its verdicts together with the texts. */
export function createDiagnosticTextGate(): DiagnosticTextGate {
  const isSafe = remembering(isAgentContextDiagnosticTextSafe);
  const sanitize = remembering((text) => sanitizeAgentContextDiagnosticText(text, isSafe));

  const label = (text: string | null | undefined, max: number) => {
    const shown = sanitize(text ?? "").trim();
    if (shown.length <= max) return shown || null;
    // The cut can leave half a character, or half an escape, which would count as unsafe.
    const cut = shown
      .slice(0, max)
      .replace(/\p{Surrogate}$/u, "")
      .trim();
    return isSafe(cut) ? cut : REDACTED_DIAGNOSTIC_LABEL;
  };

  return {
    label,
    cloudMcpPath(path) {
      const shown = diagnosticCloudMcpPath(path);
      return shown?.split("/").every(isSafe) === false ? `/${REDACTED_DIAGNOSTIC_LABEL}/mcp/agent` : shown;
    },
    errorSummary(text) {
      const isTooLong = (text ?? "").length > MAX_SCRUBBED_LENGTH;
      const message = isTooLong ? REDACTED_DIAGNOSTIC_LABEL : scrubAgentContextDiagnosticText(text ?? "");
      return label(message, MAX_ERROR_SUMMARY_LENGTH);
    },
    schemas: createAgentContextDiagnosticsSchemas(isSafe),
  };
}

/** Returns the origin that a report may show, or null for anything but an exact web origin. */
export function diagnosticOrigin(text: string): string | null {
  return text.length <= MAX_DIAGNOSTIC_ENDPOINT_LENGTH && isDiagnosticOriginSafe(text) ? text : null;
}

/** Returns the path, or null if a report can't show it. Such an endpoint is not probed either. */
export function diagnosticCloudMcpPath(text: string): string | null {
  return text.length <= MAX_DIAGNOSTIC_ENDPOINT_LENGTH && isCloudMcpPathSafe(text) ? text : null;
}

function remembering<Verdict>(judge: (text: string) => Verdict): (text: string) => Verdict {
  const verdicts = new Map<string, Verdict>();
  return (text) => {
    const known = verdicts.get(text);
    if (known !== undefined) return known;
    const verdict = judge(text);
    verdicts.set(text, verdict);
    return verdict;
  };
}
