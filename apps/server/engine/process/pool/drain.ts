// Keeps an engine that is no longer the primary until its running sessions have ended, and then closes it.
//
// Only silence has a limit. As long as the engine sends events about a running session, the session goes on, however
// long it takes. The pool reads these events itself, since a session may run without any client watching it.
import { sleep } from "@tidewell/base/deadline.ts";
import { parseSsePayload } from "@tidewell/base/sse-frame-buffer.ts";
import { followEngineEvents } from "../../calls/events.ts";
import { abortSession, addressOf, readPendingRequests, readSessionActivity } from "./engine-calls.ts";
import { eventIdentifiers } from "./events.ts";
import { closeGeneration } from "./processes.ts";
import { promptedSince } from "./requests.ts";
import { type EngineGeneration, log, type PoolState, setActiveSessions } from "./state.ts";
import { abortSettleMs, drainActivityReconnectMs, drainPollMs, drainTimeoutMs } from "./tunables.ts";

/** How soon to ask an engine for its running sessions after it has reported one without an owner. */
const DISCOVERY_MS = 250;
/** A timer that is late by more than this means that the machine has slept. */
const SUSPENSION_MS = 60_000;

export type RetirementCause = "idle" | "forced" | "shutdown";

export class Drains {
  readonly #pool: PoolState;
  readonly #onRetired: () => void;
  readonly #watches = new Map<string, AbortController>();
  /**
   * The engines that have reported a session without an owner. A running turn may have begun that session for part of
   * its work.
   */
  readonly #withUnownedSession = new Set<EngineGeneration>();

  constructor(pool: PoolState, onRetired: () => void) {
    this.#pool = pool;
    this.#onRetired = onRetired;
  }

  /** Starts to drain an engine that has just been demoted. */
  start(generation: EngineGeneration): void {
    generation.drainDeadline = Date.now() + drainTimeoutMs();
    const watch = new AbortController();
    this.#watches.set(generation.id, watch);
    void this.#retireWhenDone(generation, watch.signal);
    void followEngineEvents({
      address: addressOf(generation.handle),
      onFrame: (frame) => this.#noteActivity(generation, parseSsePayload(frame)),
      reconnectMs: drainActivityReconnectMs,
      signal: watch.signal,
      fetch: this.#pool.hooks.fetch,
    });
  }

  /** Closes a generation for good. Returns the failure if its process would not end. */
  async retire(generation: EngineGeneration, cause: RetirementCause): Promise<Error | undefined> {
    this.#watches.get(generation.id)?.abort();
    this.#watches.delete(generation.id);
    this.#withUnownedSession.delete(generation);
    if (generation.closing) return generation.closing;
    const failure = await closeGeneration(this.#pool, generation, { afterAnswers: cause !== "shutdown" });
    const attributes = { "engine.drain.cause": cause };
    if (failure) {
      log(this.#pool, "error", "Drained engine would not exit.", {
        ...attributes,
        "engine.pid": generation.handle.pid,
        "error.message": failure.message,
      });
    } else {
      log(this.#pool, "info", "Drained engine closed.", attributes);
    }
    this.#onRetired();
    return failure;
  }

  async #retireWhenDone(generation: EngineGeneration, signal: AbortSignal): Promise<void> {
    const pollMs = drainPollMs();
    const exit = new AbortController();
    void generation.handle.exited.then(() => exit.abort());
    const pauseEnd = AbortSignal.any([signal, exit.signal]);
    let untilPollMs = pollMs;
    while (!signal.aborted) {
      const cause = await this.#reasonToRetire(generation, signal);
      if (signal.aborted) return;
      if (cause) {
        await this.retire(generation, cause);
        return;
      }
      this.#withUnownedSession.delete(generation);
      do {
        const ms = Math.min(untilPollMs, DISCOVERY_MS);
        await pause(generation, ms, pauseEnd);
        untilPollMs -= ms;
      } while (untilPollMs > 0 && !pauseEnd.aborted && !this.#withUnownedSession.has(generation));
      if (untilPollMs <= 0) untilPollMs = pollMs;
    }
  }

  async #reasonToRetire(
    generation: EngineGeneration,
    signal: AbortSignal,
  ): Promise<RetirementCause | undefined> {
    const since = Date.now();
    const known = [...(this.#pool.activeSessions.get(generation.id) ?? [])];
    let activity = await readSessionActivity(this.#pool, generation);
    if (activity.complete && known.some((id) => !activity.sessionIds.includes(id))) {
      // Ask a second time before the sessions are released. The last events of a session that has just ended may still
      // be on their way to the clients, and pass only as long as the engine owns the session.
      activity = await readSessionActivity(this.#pool, generation);
    }
    if (signal.aborted) return undefined;
    if (!generation.handle.isAlive()) return "idle";
    const prompted = promptedSince(generation, since);
    const remaining = new Set([...(activity.complete ? [] : known), ...activity.sessionIds, ...prompted]);
    // Leave out sessions that were released during the question: their next turns run on the new engine already.
    const kept = this.#pool.activeSessions.get(generation.id);
    for (const id of known) if (!kept?.has(id)) remaining.delete(id);
    setActiveSessions(this.#pool, generation, remaining);
    if (activity.complete && remaining.size === 0) return "idle";
    if (generation.drainDeadline === null || Date.now() < generation.drainDeadline) return undefined;
    if (activity.complete && (await readPendingRequests(this.#pool, generation)).length > 0) {
      // Wait longer: the engine is silent because it waits for a person, who may be away for long.
      extendDrain(generation);
      return undefined;
    }
    await this.#abortRemaining(generation, [...remaining], activity.complete, signal);
    return "forced";
  }

  async #abortRemaining(
    generation: EngineGeneration,
    sessionIds: string[],
    complete: boolean,
    signal: AbortSignal,
  ): Promise<void> {
    log(
      this.#pool,
      "warn",
      "Engine drain saw no session activity for the grace period; aborting the remaining sessions.",
      {
        "engine.drain.sessions": sessionIds.join(","),
        "engine.drain.session_count": sessionIds.length,
        "engine.drain.activity_complete": complete,
      },
    );
    // Release the sessions first, as their next prompts must not reach an engine that is about to close.
    this.#pool.activeSessions.get(generation.id)?.clear();
    await Promise.all(sessionIds.map((id) => abortSession(this.#pool, generation, id).catch(() => {})));
    await sleep(abortSettleMs(), signal);
  }

  /** Gives the engine more time with every event about one of its running sessions. */
  #noteActivity(generation: EngineGeneration, payload: unknown): void {
    const { activeSessions, sessionOwners } = this.#pool;
    const active = activeSessions.get(generation.id);
    const sessionIds = [...eventIdentifiers(payload).sessionIds];
    if (sessionIds.some((id) => !sessionOwners.has(id))) this.#withUnownedSession.add(generation);
    if (sessionIds.some((id) => active?.has(id))) extendDrain(generation);
  }
}

/**
 * Moves the end of the drain out, as the engine has work to do: it got a prompt, or sent an event about a running
 * session.
 */
export function extendDrain(generation: EngineGeneration): void {
  if (generation.drainDeadline === null) return;
  generation.drainDeadline = Math.max(generation.drainDeadline, Date.now() + drainTimeoutMs());
}

async function pause(generation: EngineGeneration, ms: number, signal: AbortSignal): Promise<void> {
  const before = Date.now();
  await sleep(ms, signal);
  const suspendedMs = Date.now() - before - ms;
  // Add the time that the machine has slept, in which the engine could not send events either.
  if (suspendedMs > SUSPENSION_MS && generation.drainDeadline) generation.drainDeadline += suspendedMs;
}
