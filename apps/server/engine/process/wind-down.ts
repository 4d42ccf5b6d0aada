// A signal ends an engine at once: the text of its turns is lost, and the agent's commands and the MCP servers run on.
import { callEngine, type EngineAddress } from "../calls/call.ts";

/** With the note of running tasks before and the signals after, it fits into the ten seconds of the desktop's quit. */
const WIND_DOWN_MS = 2500;

/** Before the signal: has the engine end all of that in order. Never fails. */
export async function windDown(engine: EngineAddress): Promise<void> {
  await callEngine(engine, "/global/dispose", { method: "POST", timeoutMs: WIND_DOWN_MS }).catch(() => {});
}
