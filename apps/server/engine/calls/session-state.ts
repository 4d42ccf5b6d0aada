// Whether a session is busy, by its entry in an engine's list of states.
import { isRecord } from "@tidewell/base/values.ts";

const BUSY = new Set<unknown>(["busy", "retry", "running"]);

/** A session missing from the list is idle. Returns undefined for an unknown status: engines get new ones. */
export function isSessionBusy(entry: unknown): boolean | undefined {
  if (entry === undefined) return false;
  const type = isRecord(entry) ? entry.type : undefined;
  if (type === "idle") return false;
  return BUSY.has(type) || undefined;
}
