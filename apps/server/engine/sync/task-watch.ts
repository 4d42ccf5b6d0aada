// Passes an engine's events about sessions on to task recovery, which then doesn't have to ask the engine.
import { isRecord } from "@tidewell/base/values.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { hearTaskEvent, hearTaskEvents } from "../recovery/index.ts";
import type { EventReader } from "./engine-follower.ts";

/** Events that can change whether a session's task goes on after the engine has ended. */
const CHANGES = [
  "session.idle",
  "session.error",
  "message.updated",
  "permission.asked",
  "permission.replied",
  "question.asked",
  "question.replied",
  "question.rejected",
];

export function watchTasks(config: ServerConfig, signal: AbortSignal): EventReader[] {
  signal.addEventListener("abort", () => hearTaskEvents(config, signal, false));
  const take: EventReader["take"] = ({ properties: { sessionID, info } }) => {
    if (typeof sessionID === "string") hearTaskEvent(config, sessionID, isRecord(info) ? info : undefined);
  };
  return [
    // Comes first in each stream. Task recovery has not heard what happened before.
    { types: ["server.connected"], take: () => hearTaskEvents(config, signal, true) },
    { types: CHANGES, take },
    // Reports that delegated work begins or ends.
    { types: ["message.part.updated"], matters: (frame) => frame.includes('"tool":"task"'), take },
  ];
}
