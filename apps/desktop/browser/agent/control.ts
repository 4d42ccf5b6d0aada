// Keeps track of who has the browser: the agent of a conversation, or the person who has taken over.
import { TaskFailure } from "./failure.ts";

export class AgentControl {
  readonly #changed: () => void;
  readonly #paused = new Set<string>();
  readonly #running = new Map<string, Set<AbortController>>();
  #isEnabled = true;

  constructor(changed: () => void) {
    this.#changed = changed;
  }

  get isEnabled(): boolean {
    return this.#isEnabled;
  }

  /**
   * Allows or forbids the agents' use of the browser. Switching it off stops every agent. Each stays stopped until the
   * person lets that agent go on.
   */
  setEnabled(isEnabled: boolean, sessionIds: Iterable<string>): void {
    this.#isEnabled = isEnabled;
    if (!isEnabled) {
      for (const id of new Set([...sessionIds, ...this.#running.keys()])) {
        this.pause(id, new TaskFailure("browser_disabled", "Browser control disabled"));
      }
    }
    this.#changed();
  }

  isPaused(sessionId: string): boolean {
    return this.#paused.has(sessionId);
  }

  /** Stops the agent at once, in the middle of whatever it does in the browser. */
  pause(sessionId: string, reason = new TaskFailure("paused")): void {
    this.#paused.add(sessionId);
    for (const stop of this.#running.get(sessionId) ?? []) stop.abort(reason);
    this.#changed();
  }

  resume(sessionId: string): void {
    if (this.#paused.delete(sessionId)) this.#changed();
  }

  /** Begins a task. Its controller is aborted when the person takes over. */
  begin(sessionId: string): { stop: AbortController; end(): void } {
    const stop = new AbortController();
    const tasks = this.#running.get(sessionId) ?? new Set();
    this.#running.set(sessionId, tasks.add(stop));
    return {
      stop,
      end: () => {
        tasks.delete(stop);
        if (tasks.size === 0) this.#running.delete(sessionId);
      },
    };
  }
}
