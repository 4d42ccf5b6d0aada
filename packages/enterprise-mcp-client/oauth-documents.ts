// OAuth documents as servers write them: what goes without saying is left out, and what they lack may be null. The
// library would refuse the whole document for it.
import { isRecord } from "./answers.ts";
import { fetchFor, type Operation } from "./operation.ts";
import type { EnterpriseMcpRequestPhase, FetchFunction } from "./types.ts";

type Members = Record<string, unknown>;

/** The members that the document really has; `usual` stands for those that it leaves out. */
export function completed(document: Members, usual: Members = {}): Members {
  const given = Object.entries(document).filter(([, value]) => value !== null);
  return { ...usual, ...Object.fromEntries(given) };
}

/** For requests of the library whose answer is such a document. */
export function fetchCompleted(
  operation: Pick<Operation, "options" | "context">,
  requestPhase: EnterpriseMcpRequestPhase,
  usual: Members,
): FetchFunction {
  const fetch = fetchFor(operation, requestPhase);
  return async (input, init) => {
    const answer = await fetch(input, init);
    if (!answer.ok) return answer;
    const document: unknown = await answer.json();
    return Response.json(isRecord(document) ? completed(document, usual) : document);
  };
}
