// Learns from an engine's events which turns have begun. Ends a turn that begins although it was stopped.
import { ensurePlainObject } from "@tidewell/base/values.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { ACTIVITY_PROBE, engineAddress } from "../calls/call.ts";
import { abortTurn } from "../calls/stale-requests.ts";
import { noteRunning, noteStored, noteTurnBegun } from "../calls/starting-turns.ts";
import type { EngineConnection } from "../process/pool/types.ts";
import type { EventReader } from "./engine-follower.ts";

export function watchTurns(
  config: ServerConfig,
  connection: EngineConnection,
  signal: AbortSignal,
): EventReader[] {
  /** Sessions that were at work by this engine's latest events. */
  const running = new Set<string>();
  signal.addEventListener("abort", () => {
    for (const id of running) noteRunning(config, id, false);
  });
  return [
    {
      types: ["session.status"],
      take({ directory, properties: { sessionID, status } }) {
        if (typeof sessionID !== "string") return;
        const { type: state } = ensurePlainObject(status);
        noteRunning(config, sessionID, state !== "idle");
        if (state === "idle") return void running.delete(sessionID);
        running.add(sessionID);
        const onStopped = state === "busy" && noteTurnBegun(config, sessionID);
        if (!onStopped) return;
        const stopped = abortTurn(engineAddress(connection, directory), sessionID, {
          ...ACTIVITY_PROBE,
          signal,
        });
        void stopped.catch(() => {}).then(onStopped);
      },
    },
    {
      types: ["message.updated"],
      matters: (frame) => frame.includes('"role":"user"'),
      take({ properties }) {
        const { role, sessionID, summary } = ensurePlainObject(properties.info);
        // While the engine answers a message, it reports that message again, with a summary of the changed files.
        const isNew = role === "user" && summary === undefined;
        if (isNew && typeof sessionID === "string") noteStored(config, sessionID);
      },
    },
    {
      types: ["session.error"],
      take({ properties: { sessionID, error } }) {
        // Ignore an abort, which ends the previous turn. Other errors mean that the new turn failed to begin.
        const hasFailed = ensurePlainObject(error).name !== "MessageAbortedError";
        if (typeof sessionID === "string" && hasFailed) noteTurnBegun(config, sessionID)?.();
      },
    },
  ];
}
