// What remote services answer to an action: read up to a limit, and fit to be handed on when it is a refusal.

import { readBoundedBody } from "@tidewell/base/bounded-body.ts";
import { ApiError } from "@tidewell/base/errors.ts";
import { parseJsonOrNothing } from "@tidewell/base/values.ts";
import { sanitizeDiagnosticString } from "../../platform/redaction/diagnostic-text.ts";

/** The body's text; undefined if it can't be read to its end or is longer than the limit. */
export async function readAnswerText(response: Response, maxBytes: number): Promise<string | undefined> {
  const body = await readBoundedBody(response.body, maxBytes).catch(() => undefined);
  return body?.toString("utf8");
}

export async function readAnswerJson(response: Response, maxBytes: number): Promise<unknown> {
  return parseJsonOrNothing((await readAnswerText(response, maxBytes)) ?? "");
}

/** The service's own status under a code of ours. A status that can't carry an answer of ours becomes 502. */
export function refusedBy(
  { status }: Response,
  code: string,
  message: string,
  details?: Record<string, string>,
): ApiError {
  const isFailure = status >= 400 && status <= 599;
  return new ApiError(isFailure ? status : 502, code, sanitizeDiagnosticString(message), details);
}
