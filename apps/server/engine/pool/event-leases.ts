// Every open event stream of a client holds a lease. When the set of engines changes, all leases end, and
// the clients come back for a stream that is fed by the new set.
import type { EngineEventLease } from "./types.ts";

export class EventLeases {
  readonly #open = new Set<AbortController>();

  get count(): number {
    return this.#open.size;
  }

  open(clientSignal?: AbortSignal | null): EngineEventLease {
    const controller = new AbortController();
    this.#open.add(controller);
    return {
      signal: clientSignal ? AbortSignal.any([clientSignal, controller.signal]) : controller.signal,
      release: () => void this.#open.delete(controller),
    };
  }

  endAll(): void {
    const ended = [...this.#open];
    this.#open.clear();
    for (const controller of ended) controller.abort(new Error("OpenCode engine generation changed"));
  }
}
