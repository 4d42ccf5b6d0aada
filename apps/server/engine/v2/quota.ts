// Recognises the model providers behind the organisation's AI gateway, and the gateway's usage-limit answers.

import { readBoundedBody } from "@tidewell/base/bounded-body.ts";
import { withDeadline } from "@tidewell/base/deadline.ts";
import { isRecord, withoutTrailingSlashes } from "@tidewell/base/values.ts";
import { hasGatewayUsageLimitHttpMarker, isGatewayUsageLimitError } from "@tidewell/types";

const MAX_BODY_BYTES = 16_384;
const BODY_TIMEOUT_MS = 5000;

export { isRecord as record };

/** Returns the base URL of a gateway provider, without trailing slashes. Returns undefined for any other provider. */
export function gatewayBase(id: string, baseURL: unknown): URL | undefined {
  if (!/^ipr_[a-z0-9]+$/.test(id) || typeof baseURL !== "string") return undefined;
  if (!URL.canParse(baseURL)) return undefined;
  const url = new URL(baseURL);
  if (!/^https?:$/.test(url.protocol)) return undefined;
  // Test the whole text: with a bare "?" or "#", the parsed parts are empty.
  if (url.username || url.password || /[?#]/.test(url.href)) return undefined;
  url.pathname = withoutTrailingSlashes(url.pathname);
  return url.pathname.endsWith(`/api/v1/providers/${id}`) ? url : undefined;
}

/** Whether an answer reports a used-up limit. Reads a copy, so that the caller can still read the answer. */
export async function isGatewayQuotaResponse(base: URL, url: URL, response: Response): Promise<boolean> {
  try {
    if (url.origin !== base.origin || !url.pathname.startsWith(`${base.pathname}/`)) return false;
    if (response.url && new URL(response.url).origin !== base.origin) return false;
    if (!hasGatewayUsageLimitHttpMarker(response)) return false;
    const text = await readCopy(response);
    return text !== undefined && isUsageLimitBody(JSON.parse(text));
  } catch {
    return false;
  }
}

function isUsageLimitBody(body: unknown): boolean {
  return isRecord(body) && isRecord(body.error) && isGatewayUsageLimitError(body.error);
}

async function readCopy(response: Response): Promise<string | undefined> {
  const reader = response.clone().body?.getReader();
  if (!reader) return undefined;
  try {
    const body = await withDeadline(BODY_TIMEOUT_MS, () => readBoundedBody(chunks(reader), MAX_BODY_BYTES));
    return body?.toString("utf8");
  } finally {
    // Don't wait: the cancellation of a copy settles only when the caller has finished with its own body.
    reader.cancel().catch(() => {});
  }
}

async function* chunks(reader: ReadableStreamDefaultReader<Uint8Array>): AsyncGenerator<Uint8Array, void> {
  for (let next = await reader.read(); !next.done; next = await reader.read()) yield next.value;
}
