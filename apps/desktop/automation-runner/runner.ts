// Asks the organisation's control plane for work and does it, one item after another, for as long as the page's
// credential is good.

import { errorMessage } from "@tidewell/base/errors.ts";
import type { Transport } from "@tidewell/base/transports.ts";
import { sanitizeDiagnosticString } from "@tidewell/server/platform/redaction/diagnostic-text.ts";
import type { AutomationActivity } from "@tidewell/types";
import {
  type RunOptions,
  type RunResult,
  type RunTimes,
  runAssignment,
  runRemoteSessionCommand,
} from "./assignment-run.ts";
import {
  readAutomationAssignment,
  readRemoteSessionAssignment,
  readWorkItems,
  type WorkItem,
} from "./assignments.ts";
import { Connection } from "./connection.ts";
import { checkConfiguration, normalizeRunnerBaseUrl, type RunnerConfiguration } from "./endpoint.ts";
import type { Thread } from "./local-execution.ts";
import type { LocalRuntime } from "./local-thread.ts";
import { pause } from "./pause.ts";
import { isRefusal, RefusedRequest, runnerFetch } from "./requests.ts";

export interface RunnerOptions extends Partial<RunTimes> {
  getLocalRuntime: () => Promise<LocalRuntime>;
  renewKeys?: RunOptions["renewKeys"];
  fetchImpl?: Transport;
  log?: (line: string) => void;
  /** Called when the credential in use was refused. */
  onCredentialRejected?: () => void;
  /** Called when `activity` has changed, except by a refused credential. */
  onActivity?: () => void;
  /** Addresses to which older credentials may be sent, which name none themselves. */
  legacyBaseUrls?: readonly unknown[];
  /** Returns a number from 0 to 1. */
  random?: () => number;
  waitBeforeReconnect?: (ms: number, signal: AbortSignal) => Promise<void>;
  workPollTimeoutMs?: number;
}

export interface DesktopAutomationRunner {
  /** Takes the page's address and credential of the control plane, or null to disconnect. */
  configure(next: unknown): { connected: boolean };
  /** Asks for work at once. */
  wake(): { polled: boolean };
  /** Ends the runner for good. */
  stop(): void;
  activity(): AutomationActivity;
}

export const RUNNER_WORK_POLL_MS = 60_000;
const ROUTES = { run: "automation-runs", command: "remote-session-commands" };
/** Matches credentials in the log, since an error message of the server may quote one. */
const RUNNER_CREDENTIAL = /\beyJ[\w-]+\.[\w-]+/g;
const FIRST_DELAY_MS = 500;
const LONGEST_DELAY_MS = 30_000;

export function createDesktopAutomationRunner(options: RunnerOptions): DesktopAutomationRunner {
  return new Runner(options);
}

class Runner implements DesktopAutomationRunner {
  readonly #options: RunnerOptions;
  readonly #runOptions: RunOptions;
  readonly #legacyBaseUrls: ReadonlySet<string>;
  readonly #workPollTimeoutMs: number;
  /** Refused credentials, which are never sent again. */
  readonly #rejectedCredentials = new Set<string>();
  #current: Connection | undefined;
  /** The next configuration. It waits until the current item is done under the credential that claimed it. */
  #pending: RunnerConfiguration | undefined;
  /**
   * Results whose report did not arrive, by address and run. The control plane takes such a run for lost and hands it
   * out again, perhaps under another credential.
   */
  readonly #unreported = new Map<string, RunResult>();
  #isStopped = false;
  #running: AutomationActivity["running"] = null;
  #failed: AutomationActivity["failed"] = [];
  #needsSignIn = false;

  constructor(options: RunnerOptions) {
    this.#options = options;
    const usable = (options.legacyBaseUrls ?? []).map(normalizeRunnerBaseUrl).filter((url) => url !== null);
    this.#legacyBaseUrls = new Set(usable);
    this.#workPollTimeoutMs = options.workPollTimeoutMs ?? 30_000;
    this.#runOptions = {
      getLocalRuntime: options.getLocalRuntime,
      renewKeys: options.renewKeys,
      fetchImpl: options.fetchImpl ?? runnerFetch,
      log: (line) => this.#log(line),
      times: {
        heartbeatIntervalMs: options.heartbeatIntervalMs ?? 10_000,
        heartbeatTimeoutMs: options.heartbeatTimeoutMs ?? 8_000,
        heartbeatMissLimit: options.heartbeatMissLimit ?? 3,
        lifecycleRequestTimeoutMs: options.lifecycleRequestTimeoutMs ?? 30_000,
      },
    };
  }

  configure(next: unknown): { connected: boolean } {
    const checked = next == null ? undefined : checkConfiguration(next, this.#legacyBaseUrls);
    const accepted = checked && "token" in checked ? checked : undefined;
    if (checked && "refusal" in checked) this.#log(checked.refusal);
    const current = this.#current;
    if (accepted) {
      if (this.#rejectedCredentials.has(credentialKey(accepted))) {
        this.#setNeedsSignIn(current === undefined);
        return { connected: false };
      }
      if (current && credentialKey(current.configuration) === credentialKey(accepted)) {
        this.#pending = undefined;
        return { connected: true };
      }
      if (current?.isEngaged) {
        this.#pending = accepted;
        return { connected: true };
      }
    }
    this.#setNeedsSignIn(checked !== undefined && !accepted);
    this.#activate(accepted);
    return { connected: false };
  }

  wake(): { polled: boolean } {
    const current = this.#current;
    if (!current) return { polled: false };
    const { pollingSince } = current;
    if (pollingSince !== undefined && Date.now() - pollingSince > this.#workPollTimeoutMs) {
      // The poll is overdue: the computer has slept, and its connection is dead without notice.
      this.#activate(current.configuration);
    } else {
      this.#reconcile(current).catch((error) => this.#log(`runner wake poll failed: ${errorMessage(error)}`));
    }
    return { polled: true };
  }

  stop(): void {
    this.#isStopped = true;
    this.#pending = undefined;
    this.#retire(this.#current, new Error("Desktop is shutting down"));
  }

  activity(): AutomationActivity {
    return { running: this.#running, failed: this.#failed, needsSignIn: this.#needsSignIn };
  }

  #setNeedsSignIn(needsSignIn: boolean): void {
    if (needsSignIn === this.#needsSignIn) return;
    this.#needsSignIn = needsSignIn;
    this.#options.onActivity?.();
  }

  #activate(configuration: RunnerConfiguration | undefined): void {
    this.#pending = undefined;
    this.#retire(this.#current, new Error("Automation runner configuration changed"));
    if (!configuration || this.#isStopped) return;
    const connection = new Connection({
      configuration,
      fetchImpl: this.#options.fetchImpl ?? runnerFetch,
      onRejected: (status) => this.#reject(connection, status),
    });
    this.#current = connection;
    void this.#connectLoop(connection);
  }

  #retire(connection: Connection | undefined, reason: Error): void {
    if (this.#current === connection) this.#current = undefined;
    connection?.retire(reason);
  }

  /** Asks for work until the connection is retired: every minute, and more and more seldom while that fails. */
  async #connectLoop(connection: Connection): Promise<void> {
    const { waitBeforeReconnect: wait = pause, random = Math.random } = this.#options;
    for (let failures = 0; this.#current === connection; ) {
      try {
        await this.#reconcile(connection);
        failures = 0;
        await wait(RUNNER_WORK_POLL_MS, connection.signal);
      } catch (error) {
        if (this.#current !== connection) return;
        this.#log(`runner polling failed: ${errorMessage(error)}`);
        const delay = Math.min(LONGEST_DELAY_MS, FIRST_DELAY_MS * 2 ** failures);
        failures += 1;
        await wait(Math.round(delay * (0.5 + random())), connection.signal).catch((failure) => {
          if (this.#current === connection) {
            this.#log(`runner polling wait failed: ${errorMessage(failure)}`);
          }
        });
      }
    }
  }

  /** Starts a work cycle, or returns the one that runs: there is only one at a time. */
  #reconcile(connection: Connection): Promise<void> {
    connection.cycle ??= this.#work(connection).finally(() => {
      connection.cycle = undefined;
      this.#handOver(connection);
    });
    return connection.cycle;
  }

  /** Takes item after item until there is none. An item that can't be claimed doesn't hold up the others. */
  async #work(connection: Connection): Promise<void> {
    const passedOver = new Set<string>();
    const conflicts = new Set<string>();
    let refusal: unknown;
    while (this.#current === connection) {
      const items = await this.#poll(connection);
      if (this.#current !== connection) return;
      const item = items.find(({ id }) => !passedOver.has(id));
      if (!item && refusal) throw refusal;
      if (!item) return;
      connection.isEngaged = true;
      try {
        const claimed = await this.#claim(connection, item);
        const isTaken = item.kind === "command" && claimed.refusal?.status === 409;
        // Another computer has claimed the item. Ask once more at most: an item that stays listed though nobody can
        // have it would be asked for without end.
        if (isTaken && !conflicts.has(item.id)) conflicts.add(item.id);
        else if (!claimed.run) passedOver.add(item.id);
        if (!isTaken) refusal ??= claimed.refusal;
        if (claimed.run) await connection.hold(claimed.run);
      } finally {
        connection.isEngaged = false;
      }
      this.#handOver(connection);
    }
  }

  async #poll(connection: Connection): Promise<WorkItem[]> {
    connection.pollingSince = Date.now();
    const timeoutMs = this.#workPollTimeoutMs;
    const answer = await connection.request("/v1/automation-runner/work", { timeoutMs }).finally(() => {
      connection.pollingSince = undefined;
    });
    return readWorkItems(answer);
  }

  async #claim(connection: Connection, item: WorkItem) {
    const timeoutMs = this.#runOptions.times.lifecycleRequestTimeoutMs;
    const path = `/v1/${ROUTES[item.kind]}/${encodeURIComponent(item.id)}/claim`;
    try {
      return { run: this.#runOf(connection, item, await connection.request(path, { body: {}, timeoutMs })) };
    } catch (error) {
      if (error instanceof RefusedRequest && isRefusal(error) && !connection.signal.aborted)
        return { refusal: error };
      throw error;
    }
  }

  #runOf(connection: Connection, { kind, id }: WorkItem, answer: unknown) {
    const options = this.#runOptions;
    if (kind === "command") {
      const command = readRemoteSessionAssignment(answer, id);
      return (
        command &&
        ((cancellation: AbortController) =>
          runRemoteSessionCommand(connection, command, cancellation, options))
      );
    }
    const assignment = readAutomationAssignment(answer, id);
    if (!assignment) return undefined;
    const { runId, automationName: name } = assignment;
    let own: AutomationActivity["running"] = null;
    const onThread = (thread: Thread | undefined) => {
      // A run that was given up may end after the next one has begun.
      if (!thread && this.#running !== own) return;
      own = thread ? { ...thread, name } : null;
      this.#running = own;
      if (thread) this.#failed = this.#failed.filter((one) => one.name !== name);
      this.#options.onActivity?.();
    };
    const onFailure = (reason: string) => {
      this.#failed = [...this.#failed.filter((one) => one.name !== name), { runId, name, reason }];
      this.#options.onActivity?.();
    };
    const key = `${connection.configuration.baseUrl}\n${runId}`;
    return async (cancellation: AbortController) => {
      const done = this.#unreported.get(key);
      const told = { ...options, onThread, onFailure, done };
      const result = await runAssignment(connection, assignment, cancellation, told);
      if (result) this.#unreported.set(key, result);
      else this.#unreported.delete(key);
    };
  }

  /** Switches to the next credential once no item is running. */
  #handOver(connection: Connection): void {
    if (this.#current !== connection || !this.#pending) return;
    this.#activate(this.#pending);
  }

  #reject(connection: Connection, status: number): void {
    const key = credentialKey(connection.configuration);
    if (this.#rejectedCredentials.has(key)) return;
    this.#rejectedCredentials.add(key);
    const reason = new Error(`Automation runner credential rejected with HTTP ${status}`);
    // The refusal may answer an earlier use of a credential that is in use again.
    const isInUse = this.#current !== undefined && credentialKey(this.#current.configuration) === key;
    if (isInUse) this.#retire(this.#current, reason);
    connection.retire(reason);
    if (this.#pending && credentialKey(this.#pending) === key) this.#pending = undefined;
    this.#log(`runner credential rejected with HTTP ${status}`);
    if (!isInUse) return;
    this.#needsSignIn = this.#pending === undefined;
    this.#options.onCredentialRejected?.();
    if (this.#pending) this.#activate(this.#pending);
  }

  #log(line: string): void {
    this.#options.log?.(sanitizeDiagnosticString(line.replace(RUNNER_CREDENTIAL, "[REDACTED]")));
  }
}

/** Identifies a credential by its address and token. The runner's id doesn't matter. */
function credentialKey({ baseUrl, token }: RunnerConfiguration): string {
  return `${baseUrl}\n${token}`;
}
