// Ends all running turns in one folder. The engine has no request for that, so each conversation is ended separately.
import { canonicalPath } from "@tidewell/base/contain.ts";
import { isRecord } from "@tidewell/base/values.ts";
import type { EngineV2Connection } from "./address.ts";
import { answerData, callEngineV2, locationDirectory } from "./mount/engine.ts";

const CALL_MS = 10_000;
/** The most repetitions. When a turn ends, a prompt that waits behind it begins another one. */
const MAX_ROUNDS = 20;

export async function endTurnsIn(connection: EngineV2Connection, directory: string): Promise<void> {
  const own = await canonicalPath(directory);
  const read = async (path: string) => {
    const response = await callEngineV2(connection, path, { directory, timeoutMs: CALL_MS });
    return response.ok ? answerData(await response.json()) : undefined;
  };
  const end = async (id: string) => {
    const session = `/api/session/${encodeURIComponent(id)}`;
    // Check the folder, as the engine finds every session under any folder.
    const found = locationDirectory(await read(session));
    if (found === undefined || (await canonicalPath(found)) !== own) return false;
    await callEngineV2(connection, `${session}/interrupt`, {
      method: "POST",
      body: {},
      directory,
      timeoutMs: CALL_MS,
    });
    return true;
  };
  for (let round = 0; round < MAX_ROUNDS; round++) {
    const active = await read("/api/session/active");
    const ended = await Promise.all(Object.keys(isRecord(active) ? active : {}).map(end));
    if (!ended.includes(true)) return;
  }
}
