// The engine accepts a prompt before its turn begins, and a stop that comes in between finds nothing to end. Such a stop
// is kept until the turn has begun, and the next prompt waits for it: a stop belongs to its own. The engine also calls
// the session idle until then, though a dispose would end it.
import { withDeadline } from "@tidewell/base/deadline.ts";
import { perConfigState } from "../../platform/model/per-config.ts";
import type { ServerConfig } from "../../platform/model/types.ts";

/** Nobody waits longer for a prompt that has begun no turn. */
const LONGEST_START_MS = 30_000;
/** With photographs the engine may need a minute and more to make its message; a stop holds until then. */
const LONGEST_MAKING_MS = 600_000;
/** The first one in a folder takes some seconds. */
const USUAL_START_MS = 10_000;

interface StartingTurn {
  sentAt: number;
  /** Once the engine has accepted its prompt. */
  accepted?: { directory: string | null; begun: Promise<void>; end: () => void };
  /** Once it has been stopped, until nothing of it is left. */
  stop?: Ending;
  /** Its turn has begun all the same, and is being ended. */
  isEnding?: boolean;
}

interface Ending {
  ended: Promise<void>;
  end: () => void;
}

interface Turns {
  /** By session. */
  starting: Map<string, StartingTurn>;
  /** Sessions whose turns have begun, as far as the engines' events tell. */
  running: Set<string>;
}

const turnsOf = perConfigState((): Turns => ({ starting: new Map(), running: new Set() }));

/** As soon as it has come: a stop counts also while it waits here for a new engine. */
export function notePrompt(config: ServerConfig, sessionId: string): void {
  const { starting } = current(config);
  const { accepted } = starting.get(sessionId) ?? {};
  starting.set(sessionId, { sentAt: performance.now(), ...(accepted && { accepted }) });
}

/** Answers what to call when the engine has answered otherwise than by accepting it: nothing will begin any more. */
export function notePromptSent(config: ServerConfig, sessionId: string): () => void {
  const { starting } = current(config);
  const turn = starting.get(sessionId) ?? { sentAt: 0 };
  turn.sentAt = performance.now();
  starting.set(sessionId, turn);
  return () => {
    if (starting.get(sessionId) === turn) noteTurnBegun(config, sessionId)?.();
  };
}

/** For a prompt that an engine of our own has accepted: resolves when its turn has begun, or is not going to. */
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

/** The same for all that are about to begin in a folder. */
export function turnsStartingIn(config: ServerConfig, directory: string | null): Promise<void>[] {
  return [...current(config).starting.values()].flatMap(({ accepted }) =>
    accepted?.directory === directory ? [accepted.begun] : [],
  );
}

export function noteStop(config: ServerConfig, sessionId: string): void {
  const { starting, running } = current(config);
  const turn = starting.get(sessionId);
  if (!turn) return;
  turn.stop ??= createEnding();
  // A message behind a stopped turn never begins one.
  if (running.has(sessionId)) turn.stop.end();
  // Nothing is left to be lost.
  turn.accepted?.end();
  turn.accepted = undefined;
}

/**
 * Resolves when the prompt before has begun its turn, or can't any more because it was stopped. The engine would store
 * two that are about to begin in any order, and a stop could not tell them apart.
 */
export async function lastPromptSettled(config: ServerConfig, sessionId: string): Promise<void> {
  const { starting, running } = current(config);
  const turn = starting.get(sessionId);
  const begun = running.has(sessionId) ? undefined : turn?.accepted?.begun;
  if (begun) await withDeadline(USUAL_START_MS, () => begun).catch(() => {});
  await turn?.stop?.ended;
}

/** Also for one that has failed to. Where it has been stopped already, answers what to call once it has ended. */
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
  // Until then the next prompt finds it here, and waits: the end would be its own.
  turn.isEnding = true;
  return () => {
    forget();
    stop.end();
  };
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
  return turns;
}
