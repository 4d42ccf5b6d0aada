// Reads the answers of remote services to an action, up to a limit. A refusal becomes an error without credentials.

import { readBoundedBody } from "@tidewell/base/bounded-body.ts";
import { ApiError } from "@tidewell/base/errors.ts";
import { parseJsonOrNothing } from "@tidewell/base/values.ts";
import { sanitizeDiagnosticString } from "../../platform/redaction/diagnostic-text.ts";

/** Returns the body's text, or undefined if it can't be read to its end or exceeds the limit. */
export async function readAnswerText(response: Response, maxBytes: number): Promise<string | undefined> {
  const body = await readBoundedBody(response.body, maxBytes).catch(() => undefined);
  return body?.toString("utf8");
}

export async function readAnswerJson(response: Response, maxBytes: number): Promise<unknown> {
  return parseJsonOrNothing((await readAnswerText(response, maxBytes)) ?? "");
}

/** Makes an error with the service's own status and a code of ours. A status that is no failure becomes 502. */
export function refusedBy(
  { status }: Response,
  code: string,
  message: string,
  details?: Record<string, string>,
): ApiError {
  const isFailure = status >= 400 && status <= 599;
  return new ApiError(isFailure ? status : 502, code, sanitizeDiagnosticString(message), details);
}
