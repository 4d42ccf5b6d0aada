// Tells task recovery what an engine's events say of its sessions, so that it need not ask.
import { isRecord } from "@tidewell/base/values.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { hearTaskEvent, hearTaskEvents } from "../recovery/index.ts";
import type { EventReader } from "./engine-follower.ts";

/** Of all that happens in a session, what can change whether its task goes on after an end of the engine. */
const CHANGES = [
  "session.idle",
  "session.error",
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
    // The first word of each stream: what happened before it was not heard.
    { types: ["server.connected"], take: () => hearTaskEvents(config, signal, true) },
    { types: CHANGES, take },
    { types: ["message.updated"], matters: (frame) => frame.includes('"role":"user"'), take },
    // Delegated work begins or ends.
    { types: ["message.part.updated"], matters: (frame) => frame.includes('"tool":"task"'), take },
  ];
}
