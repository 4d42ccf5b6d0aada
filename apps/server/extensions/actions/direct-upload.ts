// Sends a form of files to the organisation's cloud, beside the endpoint that the agent uses. The form is never sent
// twice: after a lost connection, nobody here can tell whether the cloud has acted on it.

import { deadlineSignal } from "@tidewell/base/deadline.ts";
import { ApiError } from "@tidewell/base/errors.ts";
import { parseUrl } from "@tidewell/base/http-url.ts";
import type { Transport } from "@tidewell/base/transports.ts";
import {
  ensurePlainObject,
  nonBlank,
  parseJsonOrNothing,
  withoutTrailingSlashes,
} from "@tidewell/base/values.ts";
import { AGENT_PATH } from "../../organisation/cloud/entry/endpoint.ts";
import { describeTransportError } from "../../organisation/cloud/transport-error.ts";
import { readAnswerJson, readAnswerText, refusedBy } from "./remote-answer.ts";

const DIRECT_UPLOAD_TIMEOUT_MS = 2 * 60_000;
const MAX_ANSWER_BYTES = 1024 * 1024;
const UNKNOWN = "outcome unknown; check Google Workspace before you try again.";

/** Codes of connections that failed before anything was sent. */
const NOT_SENT = new Set([
  "ECONNREFUSED",
  "ENOTFOUND",
  "EAI_AGAIN",
  "EHOSTUNREACH",
  "ENETUNREACH",
  "UND_ERR_CONNECT_TIMEOUT",
]);

export interface UploadTarget {
  url: string;
  authorization: string;
}

/** Reads address and credential of the uploads from the cloud's MCP entry. */
export function cloudUploadEndpoint(entry: unknown, suffix: string): UploadTarget {
  const { url: address, headers } = ensurePlainObject(entry);
  const { Authorization, authorization: lowerCase } = ensurePlainObject(headers);
  const authorization = typeof Authorization === "string" ? Authorization : lowerCase;
  if (!nonBlank(address) || typeof authorization !== "string" || !authorization.trim()) {
    const message = "Velmora Cloud must be connected before uploading files.";
    throw new ApiError(409, "cloud_not_connected", message);
  }
  const url = parseUrl(nonBlank(address));
  if (!url) throw invalidEndpoint("The configured Velmora Cloud endpoint is invalid.");
  const path = withoutTrailingSlashes(url.pathname);
  if (!path.endsWith(AGENT_PATH)) {
    throw invalidEndpoint(`The configured Velmora Cloud endpoint must end in ${AGENT_PATH}.`);
  }
  return { url: `${url.origin}${path.slice(0, -AGENT_PATH.length)}${suffix}`, authorization };
}

function invalidEndpoint(message: string): ApiError {
  return new ApiError(409, "cloud_endpoint_invalid", message);
}

/**
 * Sends the form and returns the cloud's answer. Once the cloud has accepted the form, this never reports a failure,
 * even if the answer is unreadable.
 */
export async function postDirectUpload(
  { url, authorization }: UploadTarget,
  form: FormData,
  { fetchImpl, signal }: { fetchImpl: Transport; signal?: AbortSignal | undefined },
): Promise<unknown> {
  const response = await fetchImpl(url, {
    method: "POST",
    headers: { authorization },
    body: form,
    signal: deadlineSignal(DIRECT_UPLOAD_TIMEOUT_MS, signal),
  }).catch((error) => {
    signal?.throwIfAborted();
    throw wasSent(error) ? outcomeUnknown() : error;
  });
  if (!response.ok) throw await refusal(response);
  const text = await readAnswerText(response, MAX_ANSWER_BYTES);
  if (text?.trim() === "") return { ok: true };
  const answer = parseJsonOrNothing(text ?? "");
  if (answer !== undefined) return answer || { ok: true };
  const message = `Velmora Cloud accepted the upload, but its answer could not be read: ${UNKNOWN}`;
  return { ok: true, outcome: "unknown", message };
}

function wasSent(error: unknown): boolean {
  const { causes = [], ...first } = describeTransportError(error);
  return ![first, ...causes].some(({ code = "" }) => NOT_SENT.has(code));
}

function outcomeUnknown(): ApiError {
  const message = `The connection to Velmora Cloud was lost during the upload: ${UNKNOWN}`;
  return new ApiError(502, "cloud_upload_outcome_unknown", message);
}

async function refusal(response: Response): Promise<ApiError> {
  const { message, error } = ensurePlainObject(await readAnswerJson(response, MAX_ANSWER_BYTES));
  const reason = typeof message === "string" ? message : `HTTP ${response.status}`;
  const details: Record<string, string> = typeof error === "string" ? { upstreamCode: error } : {};
  const text = `Velmora Cloud could not upload the file: ${reason}`;
  return refusedBy(response, "cloud_upload_failed", text, details);
}
