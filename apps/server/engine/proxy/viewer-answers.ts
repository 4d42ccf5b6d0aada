// The engine returns its whole configuration to every reader. Viewers get it without the credentials.

import { hasClientScope } from "../../core/auth.ts";
import { DirectResponse } from "../../platform/http/direct-response.ts";
import type { Actor } from "../../platform/model/types.ts";
import { readEnginePath } from "../calls/path.ts";

const CONFIGURATION_PATH = /^\/(?:api\/|global\/)?(?:agent|config|model|provider)(?:\/|$)/;

export function answerForActor(
  actor: Actor,
  proxyPath: string,
  response: Response,
  redact: (text: string) => string,
): Response | Promise<Response> {
  const asIs =
    hasClientScope({ actor }, "collaborator") || !CONFIGURATION_PATH.test(readEnginePath(proxyPath).plain);
  return asIs ? response : withoutCredentials(response, redact);
}

async function withoutCredentials(response: Response, redact: (text: string) => string): Promise<Response> {
  const text = await response.text();
  const headers = new Headers(response.headers);
  headers.delete("content-length");
  return new DirectResponse(text && redact(text), { status: response.status, headers });
}
