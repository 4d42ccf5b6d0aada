// Asks the server to carry out one of its extension actions.
import type { JsonRecord } from "@tidewell/base/values.ts";
import { askServer } from "../local-service.ts";

/** A long limit, as an upload may take two minutes. */
const CALL_MS = 150_000;

export interface ActionCall {
  extensionId: string;
  action: string;
  args: JsonRecord;
  /** The folder where relative paths begin, and whose workspace gets the results. */
  context: { directory: string };
}

export function callAction(call: ActionCall, signal?: AbortSignal): Promise<unknown> {
  return askServer("/experimental/extensions/call", { body: call, ms: CALL_MS, signal });
}
