// Knows by an engine's events which requests wait there, and withdraws those whose turn is over, however it has ended.
// Ends a turn that begins although it was stopped.
import { ensurePlainObject } from "@tidewell/base/values.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { ACTIVITY_PROBE, engineAddress } from "../calls/call.ts";
import { type EngineEvent, parseEngineEvent } from "../calls/events.ts";
import { type HeardRequest, type HeardRequests, heardRequests } from "../calls/heard-requests.ts";
import { abortTurn, readWaitingRequest, withdrawIfStale } from "../calls/stale-requests.ts";
import { isAnyTurnUnderWay, noteRunning, noteTurnBegun } from "../calls/starting-turns.ts";
import type { EngineConnection } from "../process/pool/types.ts";

/** Most frames are fragments of text; only those that can matter are decoded. */
const ANNOUNCEMENT = /(?:permission|question)\.asked/;
const ENDING = /(?:permission|question)\.re(?:plied|jected)|session\.idle|instance\.disposed/;

/** Answers the reader of the engine's frames. The signal says that the engine is followed no longer. */
export function watchRequests(
  config: ServerConfig,
  connection: EngineConnection,
  signal: AbortSignal,
): (frame: string) => void {
  const heard: HeardRequests = new Map();
  heardRequests(config).set(connection.baseUrl, heard);
  /** Sessions that were last seen at work there. */
  const running = new Set<string>();
  signal.addEventListener("abort", () => {
    heardRequests(config).delete(connection.baseUrl);
    for (const id of running) noteRunning(config, id, false);
  });

  const call = { ...ACTIVITY_PROBE, signal };
  const forget = (requests: HeardRequest[]) => {
    for (const { id } of requests) heard.delete(id);
  };
  const withdraw = (directory: string, requests: HeardRequest[]) =>
    // What stays is still shown, and can be refused by hand.
    withdrawIfStale(engineAddress(connection, directory), requests, call).then(forget, () => {});

  const take = ({ directory, type, properties }: EngineEvent) => {
    const here = [...heard.values()].filter((request) => request.directory === directory);
    switch (type) {
      case "permission.asked":
      case "question.asked": {
        const asked = readWaitingRequest(type === "question.asked" ? "question" : "permission", properties);
        if (!asked) return;
        const request = { ...asked, directory, whole: properties };
        heard.set(request.id, request);
        // A tool that was under way at a stop still asks afterwards.
        return void withdraw(directory, [request]);
      }
      case "permission.replied":
      case "question.replied":
      case "question.rejected":
        return forget(here.filter(({ id }) => id === properties.requestID));
      case "session.idle": {
        const left = here.filter(({ sessionId }) => sessionId === properties.sessionID);
        return void withdraw(directory, left);
      }
      case "session.status": {
        const { sessionID, status } = properties;
        if (typeof sessionID !== "string") return;
        const { type: state } = ensurePlainObject(status);
        noteRunning(config, sessionID, state !== "idle");
        if (state === "idle") return void running.delete(sessionID);
        running.add(sessionID);
        const onStopped = state === "busy" && noteTurnBegun(config, sessionID);
        if (!onStopped) return;
        const stopped = abortTurn(engineAddress(connection, directory), sessionID, call);
        return void stopped.catch(() => {}).then(onStopped);
      }
      case "session.error": {
        const { sessionID, error } = properties;
        // An abort is the end of the turn before.
        const hasFailed = ensurePlainObject(error).name !== "MessageAbortedError";
        if (typeof sessionID === "string" && hasFailed) noteTurnBegun(config, sessionID)?.();
        return;
      }
      case "server.instance.disposed":
        return forget(here);
    }
  };

  return (frame) => {
    const matters =
      ANNOUNCEMENT.test(frame) ||
      (heard.size > 0 && ENDING.test(frame)) ||
      (isAnyTurnUnderWay(config) && /session\.(?:status|error)/.test(frame));
    const event = matters && parseEngineEvent(frame);
    if (event) take(event);
  };
}
