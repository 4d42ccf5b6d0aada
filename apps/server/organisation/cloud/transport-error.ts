// Describes why a request got no answer. The helpful reason, such as a wrong certificate, is often deep in the causes.
import { sanitizeDiagnosticString } from "../../platform/redaction/diagnostic-text.ts";
import type { TransportErrorDescription, TransportErrorRecord } from "./contracts.ts";

/**
 * Also ends the loop for an error that is, directly or through others, its own cause.
 */
const MAX_RECORDS = 5;

/**
 * Flattens the chain of causes: the outermost error gives the main fields, the deeper ones follow
 * in order in `causes`. A "fetch failed" error caused by a refused connection gives that message,
 * with `ECONNREFUSED` as the `code` of the first cause.
 */
export function describeTransportError(error: unknown): TransportErrorDescription {
  const records: TransportErrorRecord[] = [];
  let next = error;
  while (records.length < MAX_RECORDS && next !== undefined && next !== null) {
    records.push(describe(next));
    next = next instanceof Error ? next.cause : undefined;
  }
  // The default applies when null or undefined was thrown, as the loop then records nothing.
  const [first = { message: "unknown transport error" }, ...causes] = records;
  return { ...first, ...(causes.length > 0 && { causes }) };
}

function describe(error: unknown): TransportErrorRecord {
  if (!(error instanceof Error)) return { message: sanitizeDiagnosticString(String(error)) };
  // Any code can set these fields on an error, so each is copied only if it has the expected type.
  const { name, message, code, errno, syscall }: Error & SystemErrorFacts = error;
  return {
    message: sanitizeDiagnosticString(message),
    ...(name && name !== "Error" && { name: sanitizeDiagnosticString(name) }),
    ...(typeof code === "string" && { code: sanitizeDiagnosticString(code) }),
    ...(typeof errno === "number" && { errno }),
    ...(typeof syscall === "string" && { syscall: sanitizeDiagnosticString(syscall) }),
  };
}

interface SystemErrorFacts {
  code?: unknown;
  errno?: unknown;
  syscall?: unknown;
}
