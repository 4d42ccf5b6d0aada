// Reads from an engine's list of states which sessions are at work.
import { isRecord, isText } from "@tidewell/base/values.ts";
import { type EngineAddress, type EngineCall, readEngineJson } from "./call.ts";

/** Throws if the engine doesn't tell. */
export async function workingSessions(address: EngineAddress, call: EngineCall): Promise<string[]> {
  const busy = busySessions(await readEngineJson(address, "/session/status", call));
  if (!busy) throw new Error("The engine's list of states cannot be read");
  return busy;
}

/**
 * Returns the ids of the sessions at work. Any state but "idle" counts as work, as engines get new ones. Returns
 * undefined if the answer has another form.
 */
export function busySessions(answer: unknown): string[] | undefined {
  if (!isRecord(answer)) return undefined;
  const states = Object.entries(answer).map(([id, state]) => ({
    id,
    type: isRecord(state) ? state.type : undefined,
  }));
  if (!states.every(({ type }) => isText(type))) return undefined;
  return states.filter(({ type }) => type !== "idle").map(({ id }) => id);
}
