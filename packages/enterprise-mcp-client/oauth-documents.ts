// Reads OAuth documents as servers really write them. Some leave out what is usual, and give null or an empty text for
// missing values. The library would refuse the whole document, or take the empty text for a secret or a token.
import { isRecord } from "@tidewell/base/values.ts";
import { type McpFetch, parseMessage } from "@tidewell/mcp-exchange";
import { fetchFor, type Operation } from "./operation.ts";
import type { EnterpriseMcpRequestPhase } from "./types.ts";

type Members = Record<string, unknown>;

/** Returns the members that have a value, with those of `usual` for the missing ones. */
export function completed(document: Members, usual: Members = {}): Members {
  const given = Object.entries(document).filter(([, value]) => value !== null && value !== "");
  return { ...usual, ...Object.fromEntries(given) };
}

/**
 * Makes a fetch for the library whose answers are completed documents. `onAnswer` is called for each answer that has
 * arrived whole.
 */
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
