// Whether a session is at work, by its entry in an engine's list of states.
import { isRecord } from "../../platform/base/util.ts";

const BUSY = new Set<unknown>(["busy", "retry", "running"]);

/** A session that the list leaves out is idle. Nothing when the entry cannot be understood: engines learn new states. */
export function isSessionBusy(entry: unknown): boolean | undefined {
  if (entry === undefined) return false;
  const type = isRecord(entry) ? entry.type : undefined;
  if (type === "idle") return false;
  return BUSY.has(type) || undefined;
}
