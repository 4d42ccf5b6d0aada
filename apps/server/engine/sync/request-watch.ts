// Learns from an engine's events which requests are waiting there. Withdraws requests whose turn is over, however the
// turn has ended.
import type { ServerConfig } from "../../platform/model/types.ts";
import { ACTIVITY_PROBE, engineAddress } from "../calls/call.ts";
import type { EngineEvent } from "../calls/events.ts";
import { type HeardRequest, type HeardRequests, heardRequests } from "../calls/heard-requests.ts";
import { readWaitingRequest, withdrawIfStale } from "../calls/stale-requests.ts";
import type { EngineConnection } from "../process/pool/types.ts";
import type { EventReader } from "./engine-follower.ts";

export function watchRequests(
  config: ServerConfig,
  connection: EngineConnection,
  signal: AbortSignal,
): EventReader[] {
  const heard: HeardRequests = new Map();
  heardRequests(config).set(connection.baseUrl, heard);
  signal.addEventListener("abort", () => heardRequests(config).delete(connection.baseUrl));

  const call = { ...ACTIVITY_PROBE, signal };
  const forget = (requests: HeardRequest[]) => {
    for (const { id } of requests) heard.delete(id);
  };
  const withdraw = (directory: string, requests: HeardRequest[]) =>
    // Ignore a failure. A request that stays is still shown, and the person can refuse it.
    withdrawIfStale(engineAddress(connection, directory), requests, call).then(forget, () => {});

  const heardIn = (directory: string) => [...heard.values()].filter((one) => one.directory === directory);

  const hear =
    (kind: HeardRequest["kind"]) =>
    ({ directory, properties }: EngineEvent) => {
      const asked = readWaitingRequest(kind, properties);
      if (!asked) return;
      const request = { ...asked, directory, whole: properties };
      heard.set(request.id, request);
      // Check each new request at once. A tool that was running when its turn was stopped still asks afterwards.
      void withdraw(directory, [request]);
    };

  return [
    { types: ["permission.asked"], take: hear("permission") },
    { types: ["question.asked"], take: hear("question") },
    {
      types: ["permission.replied", "question.replied", "question.rejected"],
      take: ({ directory, properties }) =>
        forget(heardIn(directory).filter(({ id }) => id === properties.requestID)),
    },
    {
      types: ["session.idle"],
      take({ directory, properties }) {
        const left = heardIn(directory).filter(({ sessionId }) => sessionId === properties.sessionID);
        void withdraw(directory, left);
      },
    },
    { types: ["server.instance.disposed"], take: ({ directory }) => forget(heardIn(directory)) },
  ];
}
