// Has the server carry out one of its extension actions.
import type { JsonRecord } from "@tidewell/base/values.ts";
import { askServer } from "../local-service.ts";

/** An upload may take two minutes. */
const CALL_MS = 150_000;

export interface ActionCall {
  extensionId: string;
  action: string;
  args: JsonRecord;
  /** Where relative paths begin, and in which workspace results are put. */
  context: { directory: string };
}

export function callAction(call: ActionCall, signal?: AbortSignal): Promise<unknown> {
  return askServer("/experimental/extensions/call", { body: call, ms: CALL_MS, signal });
}
