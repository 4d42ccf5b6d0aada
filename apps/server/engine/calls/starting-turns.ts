// The engine accepts a prompt before its turn begins, and a stop that comes in between finds nothing to end. Such a stop
// is kept until the turn has begun. The engine also calls the session idle until then, though a dispose would end it.
import { perConfigState } from "../../platform/model/per-config.ts";
import type { ServerConfig } from "../../platform/model/types.ts";

/** A prompt that has begun no turn by then has failed. */
const LONGEST_START_MS = 30_000;

interface StartingTurn {
  sentAt: number;
  isStopped: boolean;
  /** Once the engine has accepted its prompt. */
  accepted?: { directory: string | null; begun: Promise<void>; end: () => void };
}

/** By session. */
const startingTurns = perConfigState(() => new Map<string, StartingTurn>());

/** As soon as it has come: a stop counts also while it waits here for a new engine. */
export function notePrompt(config: ServerConfig, sessionId: string): void {
  const turns = current(config);
  turns.set(sessionId, { ...turns.get(sessionId), sentAt: performance.now(), isStopped: false });
}

export function notePromptSent(config: ServerConfig, sessionId: string): void {
  const turns = current(config);
  turns.set(sessionId, { isStopped: false, ...turns.get(sessionId), sentAt: performance.now() });
}

/** For a prompt that an engine of our own has accepted: resolves when its turn has begun, or is not going to. */
export async function turnBegun(
  config: ServerConfig,
  sessionId: string,
  directory: string | null,
): Promise<void> {
  const turn = current(config).get(sessionId);
  if (!turn || turn.isStopped) return;
  const earlier = turn.accepted;
  let end = () => {};
  const begun = new Promise<void>((resolve) => {
    const timer = setTimeout(resolve, LONGEST_START_MS).unref();
    end = () => {
      earlier?.end();
      clearTimeout(timer);
      resolve();
    };
  });
  turn.accepted = { directory, begun, end };
  return begun;
}

/** The same for all that are about to begin in a folder. */
export function turnsStartingIn(config: ServerConfig, directory: string | null): Promise<void>[] {
  return [...current(config).values()].flatMap(({ accepted }) =>
    accepted?.directory === directory ? [accepted.begun] : [],
  );
}

export function noteStop(config: ServerConfig, sessionId: string): void {
  const turn = current(config).get(sessionId);
  if (!turn) return;
  turn.isStopped = true;
  // Nothing is left to be lost, and a message behind a stopped turn never begins one.
  turn.accepted?.end();
  turn.accepted = undefined;
}

export function isAnyTurnStarting(config: ServerConfig): boolean {
  return startingTurns(config).size > 0;
}

/** Also for one that has failed to. Answers whether the turn has been stopped already. */
export function noteTurnBegun(config: ServerConfig, sessionId: string): boolean {
  const turns = current(config);
  const isStopped = turns.get(sessionId)?.isStopped ?? false;
  turns.get(sessionId)?.accepted?.end();
  turns.delete(sessionId);
  return isStopped;
}

function current(config: ServerConfig) {
  const turns = startingTurns(config);
  for (const [id, { sentAt }] of turns) if (performance.now() - sentAt > LONGEST_START_MS) turns.delete(id);
  return turns;
}
