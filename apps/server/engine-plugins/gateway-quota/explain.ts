// Says in plain words that a member has used up the allowance of the organisation's AI gateway. The engine would take
// the gateway's own answer for a busy moment and try again and again.

import type { JsonRecord } from "@tidewell/base/values.ts";
import { isGatewayQuotaResponse } from "../../engine/v2/quota.ts";

/** The engine doesn't repeat a request with this status, and shows the answer's message. */
const FORBIDDEN = 403;

/** Wraps `fetch` in the settings of a model provider, by which the engine sends its requests. */
export function explainQuota(settings: JsonRecord, base: URL): void {
  const { fetch: given } = settings;
  settings.fetch = async (input: string | URL | Request, init?: RequestInit): Promise<Response> => {
    const response: Response = await (typeof given === "function" ? given : fetch)(input, init);
    const url = new URL(input instanceof Request ? input.url : input);
    if (!(await isGatewayQuotaResponse(base, url, response))) return response;
    return new Response(response.body, {
      status: FORBIDDEN,
      headers: { "content-type": "application/json" },
    });
  };
}
