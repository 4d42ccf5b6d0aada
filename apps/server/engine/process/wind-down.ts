// Lets an engine finish before it gets a signal. A signal ends the engine at once: the text of its turns would be lost,
// and the agent's commands and the MCP servers would run on.
import { callEngine, type EngineAddress } from "../calls/call.ts";

/**
 * Short enough for the ten seconds of the desktop's quit, which also include the note of running tasks before and the
 * signals after.
 */
const WIND_DOWN_MS = 2500;

/** Has the engine end its turns, commands and MCP servers in order. Never throws. */
export async function windDown(engine: EngineAddress): Promise<void> {
  await callEngine(engine, "/global/dispose", { method: "POST", timeoutMs: WIND_DOWN_MS }).catch(() => {});
}
