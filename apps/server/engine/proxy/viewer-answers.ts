// Takes the credentials out of answers for clients that can't change anything. The engine shows its whole
// configuration, with every provider's key, to every reader.

import { parseJsonOrNothing } from "@tidewell/base/values.ts";
import { withoutQuotedSettings } from "@tidewell/types/refused-settings.ts";
import { hasClientScope } from "../../core/auth.ts";
import { DirectResponse } from "../../platform/http/direct-response.ts";
import type { Actor, ServerConfig } from "../../platform/model/types.ts";
import { redactManagedRuntimeValue } from "../../platform/redaction/redaction.ts";
import { settingsForViewers } from "../../platform/redaction/viewer-settings.ts";
import type { EngineRequestFacts } from "../calls/path.ts";

const CONFIGURATION_PATH = /^\/(?:api\/|global\/)?(?:agent|config|mcp|model|provider)(?:\/|$)/;

export function answerForActor(
  { readOnly }: Pick<ServerConfig, "readOnly">,
  actor: Actor,
  { plain }: EngineRequestFacts,
  response: Response,
): Response | Promise<Response> {
  const isViewer = !hasClientScope({ actor }, "collaborator");
  if (!readOnly && !isViewer) return response;
  if (!response.ok) return rewritten(response, plainRefusal);
  if (!CONFIGURATION_PATH.test(plain)) return response;
  // The engine lists its servers by name, as the configuration does.
  const path = plain === "/mcp" ? ["mcp"] : [];
  const shown = isViewer ? settingsForViewers : redactManagedRuntimeValue;
  // An answer that isn't JSON can't be searched for credentials, so nothing of it is shown.
  return rewritten(response, (text) => JSON.stringify(shown(parseJsonOrNothing(text) ?? null, path)));
}

/** Takes out the text of a faulty settings file. The engine quotes the file on every route, credentials included. */
function plainRefusal(text: string): string {
  const refusal = withoutQuotedSettings(parseJsonOrNothing(text));
  return refusal ? JSON.stringify(refusal) : text;
}

async function rewritten(response: Response, rewrite: (text: string) => string): Promise<Response> {
  const text = await response.text();
  return new DirectResponse(text && rewrite(text), response);
}
