// A connection to the control plane lasts from the moment a credential is taken into use until another takes its place.
// Afterwards nothing is sent with the old credential.
import { deadlineSignal } from "@tidewell/base/deadline.ts";
import type { Transport } from "@tidewell/base/transports.ts";
import type { RunnerConfiguration } from "./endpoint.ts";
import { RefusedRequest, requestJson } from "./requests.ts";

export interface ControlPlaneRequest {
  body?: object;
  timeoutMs: number;
}

export interface ConnectionOptions {
  configuration: RunnerConfiguration;
  fetchImpl: Transport;
  /** Called when the control plane does not know the credential, or no longer accepts it. */
  onRejected(status: number): void;
}

export class Connection {
  readonly configuration: RunnerConfiguration;
  /** The running work cycle, shared by all who wait for its end. */
  cycle: Promise<void> | undefined;
  /** Time at which the unanswered work poll was sent. */
  pollingSince: number | undefined;
  /** True from the claim of an item to the end of its report. */
  isEngaged = false;
  readonly #options: ConnectionOptions;
  readonly #retirement = new AbortController();
  #item: AbortController | undefined;

  constructor(options: ConnectionOptions) {
    this.#options = options;
    this.configuration = options.configuration;
  }

  /** Fires when the connection is retired. */
  get signal(): AbortSignal {
    return this.#retirement.signal;
  }

  retire(reason: Error): void {
    this.#retirement.abort(reason);
    this.#item?.abort(reason);
  }

  /** Runs one item. `cancellation` ends the work on this computer, but not the report of its end. */
  async hold(run: (cancellation: AbortController) => Promise<void>): Promise<void> {
    const cancellation = new AbortController();
    this.#item = cancellation;
    try {
      await run(cancellation);
    } finally {
      this.#item = undefined;
    }
  }

  /** Sends a POST if there is a body, else a GET. */
  async request(path: string, { body, timeoutMs }: ControlPlaneRequest): Promise<unknown> {
    this.signal.throwIfAborted();
    const { fetchImpl, onRejected } = this.#options;
    const { baseUrl, token } = this.configuration;
    const method = body ? "POST" : "GET";
    const signal = deadlineSignal(timeoutMs, this.signal);
    try {
      return await requestJson(fetchImpl, baseUrl, token, path, { method, body, signal });
    } catch (error) {
      const isRejected = error instanceof RefusedRequest && (error.status === 401 || error.status === 403);
      if (isRejected) onRejected(error.status);
      throw error;
    }
  }
}
