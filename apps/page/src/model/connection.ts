// Keeps the page connected to the server, and to the engine of the workspace on screen.
import { type Host, NotRunning, TokenMissing } from "../host/host.ts";
import { type Client, createClient } from "../server/client.ts";
import { Refusal, type ServerAddress, Unreachable } from "../server/request.ts";
import { reason } from "../server/values.ts";
import type { Attempt } from "./attempt.ts";
import type { Notice, Phase, Store } from "./state.ts";
import type { WorkspaceFeed } from "./workspace-feed.ts";

const FIRST_RETRY_MS = 250;
const LAST_RETRY_MS = 3000;
/**
 * Time after which a request counts as unanswered. An engine that prepares a folder lets the first requests wait in
 * vain, while one that has ended refuses at once.
 */
const UNANSWERED_MS = 4000;
/** A retry that waits this long means trouble, not a mere start. */
const TROUBLE_RETRY_MS = 8 * FIRST_RETRY_MS;

interface Needs {
  host: Host;
  store: Store;
  attempt: Attempt;
  /** Puts the server's workspaces on screen. Returns the feed of the one that is shown, if there is any. */
  enter(client: Client | undefined, isWanted: () => boolean): Promise<WorkspaceFeed | undefined>;
  onReady(): void;
}

export class Connection {
  /** Present address of the server. */
  address: ServerAddress | undefined;
  client: Client | undefined;
  feed: WorkspaceFeed | undefined;
  readonly #needs: Needs;
  #wake = () => {};
  /** Whether to make the next connection without a pause, as the person waits for it. */
  #isHurried = false;
  /** Settles when the host has started the server. No answer counts before that. */
  #starting: Promise<void> | undefined;
  #retryMs = FIRST_RETRY_MS;
  /** When the last attempt to connect began. */
  #triedAt = 0;

  constructor(needs: Needs) {
    this.#needs = needs;
  }

  /** Connects, and connects again whenever the connection ends, as long as the page lives. */
  async run(): Promise<never> {
    const { host, store } = this.#needs;
    document.addEventListener("visibilitychange", () => {
      if (document.hidden && host.restsWhenHidden) this.feed?.end();
    });
    for (;;) {
      try {
        await this.#connect();
      } catch (error) {
        if (!this.#isHurried) store.set({ phase: this.#phaseAfter(error) });
      }
      await this.#pause();
    }
  }

  async #connect(): Promise<void> {
    const { host, store, enter } = this.#needs;
    this.#isHurried = false;
    await this.#starting;
    this.#triedAt = performance.now();
    this.address = await host.connect();
    this.client = this.address && createClient(this.address);
    if (this.client) store.set({ isOwner: await this.#orTellSilence(this.client.isOwner()) });
    const feed = await enter(this.client, () => !this.#isHurried);
    if (!feed || this.#isHurried) return;
    this.feed = feed;
    await feed.follow(() => this.#becomeReady());
  }

  /**
   * Waits for an answer that the server gives at once, and reports the connection as lost if none comes. Otherwise the
   * page would seem connected until the request is given up.
   */
  async #orTellSilence<T>(answer: Promise<T>): Promise<T> {
    const { store } = this.#needs;
    const timer = setTimeout(() => {
      const reason = "The local server doesn't answer.";
      if (store.get().phase.name === "ready") store.set({ phase: { name: "lost", reason } });
    }, UNANSWERED_MS);
    return answer.finally(() => clearTimeout(timer));
  }

  #becomeReady(): void {
    const { store, onReady } = this.#needs;
    this.#retryMs = FIRST_RETRY_MS;
    performance.mark("page: ready");
    onReady();
    const { phase, notice } = store.get();
    const wasLost = phase.name === "lost" || notice?.afterwards;
    store.set({ phase: { name: "ready" }, notice: wasLost ? afterLoss(notice) : notice });
  }

  #phaseAfter(error: unknown): Phase {
    const { host, store } = this.#needs;
    const status = error instanceof Refusal ? error.status : undefined;
    const { phase } = store.get();
    const wasRefused = status === 401 || (phase.name === "needs-token" && phase.wasRefused);
    // Forget the stored token, as the page may carry a newer one.
    if (error instanceof Refusal && error.code === "unauthorized") host.signIn?.("");
    if (error instanceof TokenMissing || (status === 401 && host.signIn)) {
      return { name: "needs-token", wasRefused };
    }
    const cannotStart = error instanceof Refusal && error.code === "engine_start_failed";
    const isBusyStarting =
      error instanceof Refusal &&
      error.code === "opencode_unreachable" &&
      performance.now() - this.#triedAt > UNANSWERED_MS &&
      this.#retryMs < TROUBLE_RETRY_MS &&
      phase.name !== "lost";
    if ((status === 503 && !cannotStart) || isBusyStarting) return { name: "starting", isEngine: true };
    if (error instanceof NotRunning) return { name: "failed", reason: reason(error), needsRestart: true };
    const before = phase.name;
    const isLost = error instanceof Unreachable || before === "ready" || before === "lost";
    const { workspaces, workspaceId } = store.get();
    const { isRemote = false, computer = "" } = workspaces.find(({ id }) => id === workspaceId) ?? {};
    const isElsewhere = error instanceof Unreachable ? error.isElsewhere : isRemote;
    const told = reason(error);
    // Name the other computer, or its server's words about its engine would seem to be about this one's.
    const named = isElsewhere && !told.includes(computer) ? `${computer}: ${told}` : told;
    return { name: isLost ? "lost" : "failed", reason: named, isElsewhere };
  }

  async #pause(): Promise<void> {
    if (!this.#isHurried) {
      await new Promise<void>((resolve) => {
        this.#wake = resolve;
        setTimeout(resolve, this.#retryMs);
      });
    }
    this.#retryMs = Math.min(this.#retryMs * 2, LAST_RETRY_MS);
  }

  reconnect(): void {
    this.#isHurried = true;
    this.feed?.end();
    this.#wake();
  }

  /** Connects anew once `start` has restarted the server. */
  async startWith(start: () => Promise<void>): Promise<void> {
    this.#needs.store.set({ phase: { name: "starting" } });
    const started = start();
    this.#starting = started.catch(() => {});
    this.reconnect();
    await started;
  }

  get canRestart(): boolean {
    return this.#needs.host.restart !== undefined;
  }

  async restart(): Promise<void> {
    const { attempt, host } = this.#needs;
    await attempt(() => this.startWith(async () => host.restart?.()));
  }

  signIn(token: string): void {
    const { host, store } = this.#needs;
    host.signIn?.(token);
    store.set({ phase: { name: "starting" } });
    this.reconnect();
  }
}

/** Replaces a notice about the lost connection by the one that follows it: what has failed can be tried again now. */
function afterLoss(notice: Notice | undefined): Notice | undefined {
  return notice?.afterwards ? { tone: notice.tone, text: notice.afterwards } : undefined;
}
