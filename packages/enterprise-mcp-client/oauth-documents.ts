// OAuth documents as servers write them: what goes without saying is left out, and what they lack may be null or an
// empty text. The library would refuse the whole document for it, or take the empty text for a secret or a token.
import { isRecord } from "@tidewell/base/values.ts";
import { type McpFetch, parseMessage } from "@tidewell/mcp-exchange";
import { fetchFor, type Operation } from "./operation.ts";
import type { EnterpriseMcpRequestPhase } from "./types.ts";

type Members = Record<string, unknown>;

/** The members that the document really has; `usual` stands for those that it leaves out. */
export function completed(document: Members, usual: Members = {}): Members {
  const given = Object.entries(document).filter(([, value]) => value !== null && value !== "");
  return { ...usual, ...Object.fromEntries(given) };
}

/** For requests of the library whose answer is such a document. `onAnswer` is called with those that arrived whole. */
export function fetchCompleted(
  operation: Pick<Operation, "options" | "context">,
  requestPhase: EnterpriseMcpRequestPhase,
  usual: Members,
  onAnswer?: (status: number) => void,
): McpFetch {
  const fetch = fetchFor(operation, requestPhase);
  return async (input, init) => {
    const answer = await fetch(input, init);
    const { ok, status, headers } = answer;
    const text = await answer.text();
    onAnswer?.(status);
    const document = ok ? parseMessage(text) : undefined;
    return isRecord(document)
      ? Response.json(completed(document, usual))
      : new Response(text || null, { status, headers });
  };
}
