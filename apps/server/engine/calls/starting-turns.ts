// Remembers prompts whose turn hasn't begun. The engine accepts a prompt before its turn begins, and a stop that comes
// in between finds nothing to end. So the stop is kept here until the turn has begun, and the next prompt waits until
// then, as the stop isn't meant for it. In between, the engine also calls the session idle, though the turn would be
// lost if the instance were disposed of.
import { withDeadline } from "@tidewell/base/deadline.ts";
import { perConfigState } from "../../platform/model/per-config.ts";
import type { ServerConfig } from "../../platform/model/types.ts";

/** The longest wait for a turn to begin, or for a stopped turn to end. */
const LONGEST_START_MS = 30_000;
/**
 * How long a stop is kept for a turn that hasn't begun. With photographs, the engine may need more than a minute to
 * store the message.
 */
const LONGEST_MAKING_MS = 600_000;
/** The first turn in a folder takes some seconds to begin. */
const USUAL_START_MS = 10_000;

interface StartingTurn {
  sentAt: number;
  /** Set once the engine has accepted the prompt. */
  accepted?: { directory: string | null; begun: Promise<void>; end: () => void };
  /** Set once the turn has been stopped, until it has ended. */
  stop?: Ending;
  /** The stopped turn has begun all the same, and is being ended. */
  isEnding?: boolean;
}

interface Ending {
  ended: Promise<void>;
  end: () => void;
}

interface Turns {
  /** The keys are the ids of the sessions. */
  starting: Map<string, StartingTurn>;
  /** Sessions whose turns have begun, as far as the engines' events tell. */
  running: Set<string>;
  /** The time at which the latest stop of a session came. */
  stops: Map<string, number>;
}

const turnsOf = perConfigState((): Turns => ({ starting: new Map(), running: new Set(), stops: new Map() }));

/** A prompt may have waited since it came, as for a new engine. A stop that came meanwhile is meant for it, too. */
export function notePrompt(config: ServerConfig, sessionId: string, cameAt = performance.now()): void {
  const { starting, stops } = current(config);
  const { accepted } = starting.get(sessionId) ?? {};
  const isStopped = (stops.get(sessionId) ?? 0) > cameAt;
  starting.set(sessionId, {
    sentAt: performance.now(),
    ...(accepted && { accepted }),
    ...(isStopped && { stop: createEnding() }),
  });
}

/**
 * Returns a function to call when no turn will begin any more: the engine has refused the prompt, or has answered only
 * after the turn.
 */
export function notePromptSent(config: ServerConfig, sessionId: string): () => void {
  const { starting } = current(config);
  const turn = starting.get(sessionId) ?? { sentAt: 0 };
  turn.sentAt = performance.now();
  starting.set(sessionId, turn);
  return () => {
    if (starting.get(sessionId) === turn) noteTurnBegun(config, sessionId)?.();
  };
}

/**
 * Resolves when the turn of an accepted prompt has begun, or never will. Only for engines that this server has started,
 * as their events tell.
 */
export async function turnBegun(
  config: ServerConfig,
  sessionId: string,
  directory: string | null,
): Promise<void> {
  const turn = current(config).starting.get(sessionId);
  if (!turn || turn.stop) return;
  const earlier = turn.accepted;
  const { ended: begun, end } = createEnding();
  turn.accepted = {
    directory,
    begun,
    end() {
      earlier?.end();
      end();
    },
  };
  return begun;
}

/** Returns a promise for each turn that is about to begin in the folder. Each resolves like that of `turnBegun`. */
export function turnsStartingIn(config: ServerConfig, directory: string | null): Promise<void>[] {
  return [...current(config).starting.values()].flatMap(({ accepted }) =>
    accepted?.directory === directory ? [accepted.begun] : [],
  );
}

export function noteStop(config: ServerConfig, sessionId: string, cameAt = performance.now()): void {
  const { starting, running, stops } = current(config);
  stops.set(sessionId, cameAt);
  const turn = starting.get(sessionId);
  if (!turn) return;
  turn.stop ??= createEnding();
  // A message that waits behind a stopped turn never begins a turn of its own.
  if (running.has(sessionId)) turn.stop.end();
  // Whoever waits for the turn to begin can go on.
  turn.accepted?.end();
  turn.accepted = undefined;
}

/**
 * Resolves when the last prompt has begun its turn, or was stopped and won't. The next prompt waits for this: the
 * engine could store the two in either order, and a stop could not tell them apart.
 */
export async function lastPromptSettled(config: ServerConfig, sessionId: string): Promise<void> {
  const { starting, running } = current(config);
  const turn = starting.get(sessionId);
  const begun = running.has(sessionId) ? undefined : turn?.accepted?.begun;
  if (begun) await withDeadline(USUAL_START_MS, () => begun).catch(() => {});
  await turn?.stop?.ended;
}

/**
 * Must also be called if a turn failed to begin. For a stopped turn, returns a function to call once that turn has
 * ended.
 */
export function noteTurnBegun(config: ServerConfig, sessionId: string): (() => void) | undefined {
  const { starting } = current(config);
  const turn = starting.get(sessionId);
  if (!turn || turn.isEnding) return undefined;
  const { accepted, stop } = turn;
  accepted?.end();
  const forget = () => {
    if (starting.get(sessionId) === turn) starting.delete(sessionId);
  };
  if (!stop) return void forget();
  // The entry stays until the turn has ended, so that the next prompt waits and isn't ended in its place.
  turn.isEnding = true;
  return () => {
    forget();
    stop.end();
  };
}

/**
 * To be called when the engine has stored a message. Behind a running turn it begins none of its own: that turn answers
 * it, or ends without an answer to it, as when the person refuses a request.
 */
export function noteStored(config: ServerConfig, sessionId: string): void {
  const { starting, running } = current(config);
  const turn = starting.get(sessionId);
  // Before the engine has accepted a prompt, this is about an earlier message. Keep a stop, as the engine may just have
  // ended the running turn and begin another one for the message.
  if (running.has(sessionId) && turn?.accepted && !turn.stop) noteTurnBegun(config, sessionId);
}

export function noteRunning(config: ServerConfig, sessionId: string, isRunning: boolean): void {
  const { running } = turnsOf(config);
  if (isRunning) running.add(sessionId);
  else running.delete(sessionId);
}

function createEnding(): Ending {
  let end = () => {};
  const ended = new Promise<void>((resolve) => {
    const timer = setTimeout(resolve, LONGEST_START_MS).unref();
    end = () => {
      clearTimeout(timer);
      resolve();
    };
  });
  return { ended, end };
}

function current(config: ServerConfig): Turns {
  const turns = turnsOf(config);
  for (const [id, { sentAt }] of turns.starting)
    if (performance.now() - sentAt > LONGEST_MAKING_MS) turns.starting.delete(id);
  for (const [id, cameAt] of turns.stops)
    if (performance.now() - cameAt > LONGEST_MAKING_MS) turns.stops.delete(id);
  return turns;
}
