// The engine gives its whole configuration, and every provider's key, to every reader. Whoever can change nothing gets
// them without the credentials.

import { parseJsonOrNothing } from "@tidewell/base/values.ts";
import { withoutQuotedSettings } from "@tidewell/types/refused-settings.ts";
import { hasClientScope } from "../../core/auth.ts";
import { DirectResponse } from "../../platform/http/direct-response.ts";
import type { Actor, ServerConfig } from "../../platform/model/types.ts";
import { redactManagedRuntimeValue } from "../../platform/redaction/redaction.ts";
import { readEnginePath } from "../calls/path.ts";

const CONFIGURATION_PATH = /^\/(?:api\/|global\/)?(?:agent|config|mcp|model|provider)(?:\/|$)/;

export function answerForActor(
  { readOnly }: Pick<ServerConfig, "readOnly">,
  actor: Actor,
  proxyPath: string,
  response: Response,
): Response | Promise<Response> {
  if (!readOnly && hasClientScope({ actor }, "collaborator")) return response;
  if (!response.ok) return rewritten(response, plainRefusal);
  const isConfiguration = CONFIGURATION_PATH.test(readEnginePath(proxyPath).plain);
  return isConfiguration ? rewritten(response, withoutCredentials) : response;
}

/** With a mistake in a file, every route answers with the file's whole text, the values of its variables filled in. */
function plainRefusal(text: string): string {
  const refusal = withoutQuotedSettings(parseJsonOrNothing(text));
  return refusal ? JSON.stringify(refusal) : text;
}

/** What is no JSON can't be looked through, so nothing of it is shown. */
function withoutCredentials(text: string): string {
  return JSON.stringify(redactManagedRuntimeValue(parseJsonOrNothing(text) ?? null));
}

async function rewritten(response: Response, rewrite: (text: string) => string): Promise<Response> {
  const text = await response.text();
  return new DirectResponse(text && rewrite(text), response);
}
