// Sends each event to a client once while several engines run: from the engine that owns the event's session or request.
import { isRecord, type JsonRecord, nonBlank } from "@tidewell/base/values.ts";
import { pendingPayloadItems, REQUEST_ID_KEYS } from "../../calls/pending-requests.ts";
import {
  drainingOf,
  type EngineGeneration,
  type PoolState,
  rememberOwner,
  servingGeneration,
} from "./state.ts";
import type { EngineEventForwardMode, EngineEventLease } from "./types.ts";

const SESSION_KEYS = ["sessionID", "sessionId", "session_id"];
const MAX_DEPTH = 6;

export function openEventLease(
  { eventLeases }: PoolState,
  clientSignal?: AbortSignal | null,
): EngineEventLease {
  const controller = new AbortController();
  const lease: EngineEventLease = {
    signal: clientSignal ? AbortSignal.any([clientSignal, controller.signal]) : controller.signal,
    release: () => void eventLeases.delete(controller),
  };
  eventLeases.set(controller, lease);
  return lease;
}

/** Tells event streams that another engine is now the primary. */
export function tellEventLeases({ eventLeases }: PoolState): void {
  for (const [controller, { onPromotion }] of [...eventLeases]) {
    if (onPromotion) onPromotion();
    else endEventLease(eventLeases, controller);
  }
}

export function endEventLeases({ eventLeases }: PoolState): void {
  for (const controller of [...eventLeases.keys()]) endEventLease(eventLeases, controller);
}

function endEventLease(eventLeases: PoolState["eventLeases"], controller: AbortController): void {
  eventLeases.delete(controller);
  controller.abort(new Error("OpenCode engine generation changed"));
}

/**
 * Decides how to treat an engine's events. They are parsed only while several engines share the sessions; otherwise
 * they pass unread.
 */
export function eventForwardMode(pool: PoolState, generationId: string): EngineEventForwardMode {
  const generation = sendingGeneration(pool, generationId);
  if (!generation) return "drop";
  if (generation.status !== "primary" || drainingOf(pool).length > 0) return "filter";
  for (const owners of [pool.sessionOwners, pool.requestOwners]) {
    for (const owner of owners.values()) if (owner !== generationId) return "filter";
  }
  return "forward";
}

export function shouldForwardEvent(pool: PoolState, generationId: string, payload: unknown): boolean {
  const generation = sendingGeneration(pool, generationId);
  if (!generation) return false;
  const { sessionIds, requestIds } = eventIdentifiers(payload);
  const owners = [
    ...[...sessionIds].map((id) => pool.sessionOwners.get(id)),
    ...[...requestIds].map((id) => pool.requestOwners.get(id)),
  ];
  const { drainedSessions: drained } = generation;
  if (generation.status === "primary") {
    return owners.every((owner) => owner === undefined || owner === generationId);
  }
  const isOwned = [...sessionIds].some((id) => pool.sessionOwners.get(id) === generationId);
  if (isOwned) for (const id of requestIds) pool.requestOwners.set(id, generationId);
  // Pass a draining engine's events of sessions that have moved on, too: they end turns that ran on it.
  return isOwned || owners.includes(generationId) || [...sessionIds].some((id) => drained.has(id));
}

/** Finds an engine that may send events. One that is being closed still has last events to send. */
function sendingGeneration(pool: PoolState, id: string): EngineGeneration | undefined {
  return pool.generations.find((generation) => generation.id === id && generation.status !== "starting");
}

/** Notes which engine owns the listed permission and question requests, and returns their ids. */
export function observePendingRequests(pool: PoolState, generationId: string, payload: unknown): string[] {
  if (!servingGeneration(pool, generationId)) return [];
  const records = pendingPayloadItems(payload).items.filter(isRecord);
  return records.flatMap((record) => {
    const sessionId = firstText(record, SESSION_KEYS);
    const requestId = firstText(record, ["id", ...REQUEST_ID_KEYS]);
    const sessionOwner = sessionId === undefined ? undefined : pool.sessionOwners.get(sessionId);
    if (sessionId !== undefined && sessionOwner === undefined) {
      rememberOwner(pool.sessionOwners, sessionId, generationId);
    }
    if (requestId === undefined) return [];
    const owner = servingGeneration(pool, sessionOwner)?.id ?? generationId;
    rememberOwner(pool.requestOwners, requestId, owner);
    return [requestId];
  });
}

/** Finds the sessions and requests that an event names, down to a limited depth. */
export function eventIdentifiers(payload: unknown): { sessionIds: Set<string>; requestIds: Set<string> } {
  const found = { sessionIds: new Set<string>(), requestIds: new Set<string>() };
  const visit = (value: unknown, depth: number): void => {
    if (!isRecord(value) || depth > MAX_DEPTH) return;
    for (const [key, member] of Object.entries(value)) {
      if (typeof member === "string") {
        if (SESSION_KEYS.includes(key)) found.sessionIds.add(member);
        if (REQUEST_ID_KEYS.includes(key)) found.requestIds.add(member);
      } else if (Array.isArray(member)) {
        for (const element of member) visit(element, depth + 1);
      } else {
        visit(member, depth + 1);
      }
    }
  };
  visit(payload, 0);
  return found;
}

function firstText(record: JsonRecord, keys: string[]): string | undefined {
  return keys.map((key) => nonBlank(record[key])).find((text) => text !== undefined);
}
