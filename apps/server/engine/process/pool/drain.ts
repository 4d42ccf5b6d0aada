// A generation that is no longer the primary keeps what runs on it until that ends, and is then closed.
//
// Only silence has a limit: as long as the engine tells something about a running session, the session goes
// on, however long it takes. The pool listens itself, since a run goes on without any client watching it.
import { sleep } from "@tidewell/base/deadline.ts";
import { parseSsePayload } from "@tidewell/base/sse-frame-buffer.ts";
import { followEngineEvents } from "../../calls/events.ts";
import { abortSession, addressOf, readPendingRequests, readSessionActivity } from "./engine-calls.ts";
import { eventIdentifiers } from "./events.ts";
import { closeGeneration } from "./processes.ts";
import { promptedSince } from "./requests.ts";
import { type EngineGeneration, log, type PoolState, setActiveSessions } from "./state.ts";
import { abortSettleMs, drainActivityReconnectMs, drainPollMs, drainTimeoutMs } from "./tunables.ts";

/** How soon a session is looked for that only this engine tells about. */
const DISCOVERY_MS = 250;
/** A timer that is late by more than this was not just held up by other work. */
const SUSPENSION_MS = 60_000;

export type RetirementCause = "idle" | "forced" | "shutdown";

export class Drains {
  readonly #pool: PoolState;
  readonly #onRetired: () => void;
  readonly #watches = new Map<string, AbortController>();
  /** The engine spoke of a session nobody owns: a running turn may have begun it for part of its work. */
  #newcomer = false;

  constructor(pool: PoolState, onRetired: () => void) {
    this.#pool = pool;
    this.#onRetired = onRetired;
  }

  /** For the engine that has just been demoted. */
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

  /** Closes a generation for good. Answers the failure of a process that would not end. */
  async retire(generation: EngineGeneration, cause: RetirementCause): Promise<Error | undefined> {
    this.#watches.get(generation.id)?.abort();
    this.#watches.delete(generation.id);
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
      this.#newcomer = false;
      do {
        const ms = Math.min(untilPollMs, DISCOVERY_MS);
        await pause(generation, ms, pauseEnd);
        untilPollMs -= ms;
      } while (untilPollMs > 0 && !pauseEnd.aborted && !this.#newcomer);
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
      // The last events of a session that has just ended may still be on their way to the clients. They
      // pass only as long as the engine owns the session; a second question gives them the time.
      activity = await readSessionActivity(this.#pool, generation);
    }
    if (signal.aborted) return undefined;
    if (!generation.handle.isAlive()) return "idle";
    const prompted = promptedSince(generation, since);
    const remaining = new Set([...(activity.complete ? [] : known), ...activity.sessionIds, ...prompted]);
    // Sessions that were released during the question: their next turns run on the new engine already.
    const kept = this.#pool.activeSessions.get(generation.id);
    for (const id of known) if (!kept?.has(id)) remaining.delete(id);
    setActiveSessions(this.#pool, generation, remaining);
    if (activity.complete && remaining.size === 0) return "idle";
    if (generation.drainDeadline === null || Date.now() < generation.drainDeadline) return undefined;
    if (activity.complete && (await readPendingRequests(this.#pool, generation)).length > 0) {
      // It is silent because it waits for a person, who may be away for long.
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
    // Their next prompts must not reach an engine that is about to close.
    this.#pool.activeSessions.get(generation.id)?.clear();
    await Promise.all(sessionIds.map((id) => abortSession(this.#pool, generation, id).catch(() => {})));
    await sleep(abortSettleMs(), signal);
  }

  /** Moves the end of the drain out with every event about one of its running sessions. */
  #noteActivity(generation: EngineGeneration, payload: unknown): void {
    const { activeSessions, sessionOwners } = this.#pool;
    const active = activeSessions.get(generation.id);
    const sessionIds = [...eventIdentifiers(payload).sessionIds];
    if (sessionIds.some((id) => !sessionOwners.has(id))) this.#newcomer = true;
    if (sessionIds.some((id) => active?.has(id))) extendDrain(generation);
  }
}

/** A prompt, or an event about a running session: the engine has something to do. */
export function extendDrain(generation: EngineGeneration): void {
  if (generation.drainDeadline === null) return;
  generation.drainDeadline = Math.max(generation.drainDeadline, Date.now() + drainTimeoutMs());
}

async function pause(generation: EngineGeneration, ms: number, signal: AbortSignal): Promise<void> {
  const before = Date.now();
  await sleep(ms, signal);
  const suspendedMs = Date.now() - before - ms;
  // While the whole machine slept, the engine could not tell anything either.
  if (suspendedMs > SUSPENSION_MS && generation.drainDeadline) generation.drainDeadline += suspendedMs;
}
