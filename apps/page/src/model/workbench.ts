// The page's connection to server and engine, and everything that a person can do with them.
import { type Host, TokenMissing } from "../host/host.ts";
import { type AttachedFile, type Client, createClient, type EngineClient } from "../server/client.ts";
import { Refusal, type ServerAddress, Unreachable } from "../server/request.ts";
import type { Workspace } from "../server/shapes.ts";
import { fileUrl, reason } from "../server/values.ts";
import { Answers } from "./answers.ts";
import { Attachments } from "./attachments.ts";
import { answersOf, draftOf, forgetDraft, type Memory, moveDraft } from "./memory.ts";
import { Prompts } from "./prompts.ts";
import { NO_CONVERSATIONS, type Notice, type Phase, type Store } from "./state.ts";
import { WorkspaceFeed } from "./workspace-feed.ts";

const FIRST_RETRY_MS = 250;
const LAST_RETRY_MS = 3000;
/** Programs that wait for a decision are refused after half a minute. */
const APPROVALS_MS = 5000;
const WORKSPACES_MS = 20_000;
const WORKSPACE = "workspace";

export class Workbench {
  readonly attachments: Attachments;
  readonly prompts: Prompts;
  readonly answers = new Answers({
    attempt: (act) => this.#attempt(act),
    engine: () => this.#feed?.engine,
    client: () => this.#client,
    readRequests: async () => this.#feed?.readRequests(),
    readApprovals: () => this.#readApprovals(),
  });
  readonly #host: Host;
  readonly #store: Store;
  readonly #memory: Memory;
  #client: Client | undefined;
  /** The server as it is now. */
  address: ServerAddress | undefined;
  #feed: WorkspaceFeed | undefined;
  /** In this window; others may have chosen otherwise since. */
  #chosenWorkspace: string;
  #wake = () => {};
  /** The next connection is to be made without a pause, as the person waits for it. */
  #isHurried = false;
  /** Why the open conversation could not be read. */
  #readFailure: Notice | undefined;
  /** A program has turned to the workspace on the screen, not the person. */
  isBorrowed = false;
  /** The host is starting the server; no answer counts before that is done. */
  #starting: Promise<void> | undefined;

  constructor(host: Host, store: Store, memory: Memory) {
    this.#host = host;
    this.#store = store;
    this.#memory = memory;
    store.subscribe(() => this.#withdrawFailure());
    this.#chosenWorkspace = memory.recall(WORKSPACE);
    this.attachments = new Attachments(store, memory, {
      put: (file) => this.#upload(file),
      takeOut: (file) => void this.#client?.removeUpload(this.#store.get().workspaceId, file).catch(() => {}),
    });
    this.prompts = new Prompts({
      store,
      memory,
      attachments: this.attachments,
      attempt: (act) => this.#attempt(act),
      feed: () => this.#feed,
      signs: async () => (await this.#client?.modelSigns()) ?? "",
      enter: (id) => this.#enterCreated(id),
    });
  }

  /** Connects, and connects again whenever the connection ends: for as long as the page lives. */
  async run(): Promise<never> {
    // What was shown last stays, whatever the server puts first.
    this.#chosenWorkspace ||= this.#store.get().workspaceId;
    setInterval(() => void this.#readApprovals(), APPROVALS_MS);
    setInterval(() => void this.#readWorkspaces(), WORKSPACES_MS);
    document.addEventListener("visibilitychange", () => this.#onVisibility());
    let retryMs = FIRST_RETRY_MS;
    for (;;) {
      try {
        await this.#connect(() => {
          retryMs = FIRST_RETRY_MS;
        });
      } catch (error) {
        if (!this.#isHurried) this.#store.set({ phase: this.#phaseAfter(error) });
      }
      await this.#pause(retryMs);
      retryMs = Math.min(retryMs * 2, LAST_RETRY_MS);
    }
  }

  /** What has changed meanwhile is there when the person looks again. */
  #onVisibility(): void {
    if (document.hidden && this.#host.restsWhenHidden) this.#feed?.end();
    void this.#readApprovals();
    void this.#readWorkspaces();
  }

  async #connect(onReady: () => void): Promise<void> {
    this.#isHurried = false;
    await this.#starting;
    const address = await this.#host.connect();
    this.address = address;
    this.#client = address && createClient(address);
    if (this.#client) this.#store.set({ isOwner: await this.#client.isOwner() });
    const { items, activeId } = (await this.#client?.workspaces()) ?? { items: [], activeId: "" };
    if (!this.#client || items.length === 0) {
      this.#store.set({ ...NO_CONVERSATIONS, workspaces: [], workspaceId: "", phase: { name: "no-folder" } });
      return;
    }
    const wanted = [this.#chosenWorkspace, activeId, items[0]?.id ?? ""];
    const workspaceId = wanted.find((id) => items.some((one) => one.id === id)) ?? "";
    if (workspaceId !== this.#store.get().workspaceId) {
      this.prompts.turnAway();
      const conversationId = this.#memory.recall(`conversation:${workspaceId}`);
      const { workspaces, notice = noticeOfMissing(this.#chosenWorkspace, workspaces, items) } =
        this.#store.get();
      this.#store.set({ ...NO_CONVERSATIONS, workspaceId, conversationId, notice });
    }
    this.#store.set({ workspaces: inKnownOrder(items, this.#store.get().workspaces) });
    if (this.#isHurried) return;
    this.#chosenWorkspace = workspaceId;
    if (this.#host.restsWhenHidden) await untilShown();
    if (this.#isHurried) return;
    // What begins by itself on the server, such as an Automation, works in the folder that the person sees.
    if (this.#store.get().isOwner && workspaceId !== activeId)
      this.#client.activate(workspaceId).catch(() => {});
    this.#feed = new WorkspaceFeed(this.#client.engine(workspaceId), this.#store, (id) =>
      this.#leaveGone(id),
    );
    await this.#feed.follow(() => {
      onReady();
      performance.mark("page: ready");
      void this.prompts.settleLeft();
      const { phase, notice } = this.#store.get();
      this.#store.set({
        phase: { name: "ready" },
        notice: phase.name === "lost" ? afterLoss(notice) : notice,
      });
    });
  }

  #phaseAfter(error: unknown): Phase {
    const status = error instanceof Refusal ? error.status : undefined;
    const { phase } = this.#store.get();
    const wasRefused = status === 401 || (phase.name === "needs-token" && phase.wasRefused);
    // The page may carry a newer one than the browser has kept.
    if (error instanceof Refusal && error.code === "unauthorized") this.#host.signIn?.("");
    if (error instanceof TokenMissing || (status === 401 && this.#host.signIn)) {
      return { name: "needs-token", wasRefused };
    }
    // The server serves already, its engine not yet.
    if (status === 503) return { name: "starting" };
    const before = phase.name;
    const isLost = error instanceof Unreachable || before === "ready" || before === "lost";
    return { name: isLost ? "lost" : "failed", reason: reason(error) };
  }

  #pause(ms: number): Promise<void> {
    if (this.#isHurried) return Promise.resolve();
    return new Promise((resolve) => {
      this.#wake = resolve;
      setTimeout(resolve, ms);
    });
  }

  #reconnect(): void {
    this.#isHurried = true;
    this.#feed?.end();
    this.#wake();
  }

  /** Whatever fails is told to the person; the answer says whether it went well. */
  async #attempt(act: () => Promise<void>): Promise<boolean> {
    try {
      this.#store.set({ notice: undefined });
      await act();
      return true;
    } catch (error) {
      this.#store.set({ notice: { tone: "error", text: reason(error) } });
      return false;
    }
  }

  get canPickFolder(): boolean {
    return this.#host.pickFolder !== undefined;
  }

  get canRestart(): boolean {
    return this.#host.restart !== undefined;
  }

  /** False when no dialog could be shown; then only the path is left. */
  async pickFolder(): Promise<boolean> {
    const { workspaces, workspaceId } = this.#store.get();
    const current = workspaces.find(({ id }) => id === workspaceId)?.path;
    let path: string | undefined;
    try {
      path = await this.#host.pickFolder?.(current);
    } catch {
      return false;
    }
    if (path) await this.openFolder(path);
    return true;
  }

  openFolder(path: string): Promise<boolean> {
    return this.#attempt(() => this.#openFolder(path));
  }

  async #openFolder(path: string): Promise<void> {
    await this.#startWith(async () => {
      this.#chooseWorkspace((await this.#host.openFolder(path)) ?? "");
    });
  }

  async #startWith(start: () => Promise<void>): Promise<void> {
    this.#store.set({ phase: { name: "starting" } });
    const started = start();
    this.#starting = started.catch(() => {});
    this.#reconnect();
    await started;
  }

  selectWorkspace(id: string): void {
    const workspace = this.#store.get().workspaces.find((one) => one.id === id);
    if (!workspace) return;
    this.#chooseWorkspace(id);
    this.#store.set({ phase: { name: "starting" } });
    this.#reconnect();
    void this.#attempt(() => this.#host.select(workspace));
  }

  #chooseWorkspace(id: string): void {
    this.isBorrowed = false;
    this.#chosenWorkspace = id;
    this.#memory.keep(WORKSPACE, id);
  }

  /** Its folder stays as it is. */
  async removeWorkspace(id: string): Promise<void> {
    await this.#attempt(async () => {
      await this.#client?.removeWorkspace(id);
      if (id === this.#chosenWorkspace) this.#chooseWorkspace("");
      this.#reconnect();
    });
  }

  async openLink(url: string): Promise<void> {
    await this.#attempt(() => this.#host.openLink(url));
  }

  engineOf(workspaceId: string): EngineClient | undefined {
    return this.#client?.engine(workspaceId);
  }

  signIn(token: string): void {
    this.#host.signIn?.(token);
    this.#store.set({ phase: { name: "starting" } });
    this.#reconnect();
  }

  async restart(): Promise<void> {
    await this.#attempt(() => this.#startWith(async () => this.#host.restart?.()));
  }

  /** An empty id begins a new conversation. */
  async openConversation(id: string, hasBegunHere = false): Promise<void> {
    this.prompts.turnAway();
    const { workspaceId, sending } = this.#store.get();
    this.#memory.keep(`conversation:${workspaceId}`, id);
    this.#store.set({
      conversationId: id,
      hasBegunHere,
      messages: [],
      hasEarlier: false,
      // What begins another conversation is no part of this one.
      sending: sending?.conversationId ? sending : undefined,
    });
    const isRead = await this.#attempt(async () => this.#feed?.readMessages());
    if (!isRead) this.#readFailure = this.#store.get().notice;
  }

  /** The feed tries again by itself; what has been read then needs no excuse. */
  #withdrawFailure(): void {
    const { notice, messages } = this.#store.get();
    if (!notice || notice !== this.#readFailure || messages.length === 0) return;
    this.#readFailure = undefined;
    this.#store.set({ notice: undefined });
  }

  /** Opens the conversation that the first prompt has created. What was typed since moves along. */
  async #enterCreated(id: string): Promise<void> {
    this.#moveDraft("", id);
    await this.openConversation(id, true);
  }

  /** The open conversation was deleted by somebody else. */
  #leaveGone(id: string): void {
    this.#moveDraft(id, "");
    this.prompts.forgetConversation(id);
    void this.openConversation("");
    void this.#host.leaveConversation?.(id).catch(() => {});
    this.#store.set({ notice: { tone: "info", text: "This conversation was deleted." } });
  }

  #moveDraft(fromConversation: string, toConversation: string): void {
    const { workspaceId } = this.#store.get();
    const [from, to] = [draftOf(workspaceId, fromConversation), draftOf(workspaceId, toConversation)];
    moveDraft(this.#memory, from, to);
    this.attachments.move(from, to);
  }

  async showOlderConversations(): Promise<void> {
    await this.#attempt(async () => this.#feed?.showOlderConversations());
  }

  async showEarlier(): Promise<void> {
    await this.#attempt(async () => this.#feed?.showEarlier());
  }

  /** Puts a file where the agent can read it. */
  async #upload(file: File): Promise<AttachedFile | undefined> {
    let attached: AttachedFile | undefined;
    await this.#attempt(async () => {
      const { workspaceId, workspaces } = this.#store.get();
      const folder = workspaces.find(({ id }) => id === workspaceId)?.path;
      if (!this.#client) throw new Error("The engine isn't ready yet.");
      const path = await this.#client.upload(workspaceId, file);
      attached = {
        name: file.name,
        type: file.type || "application/octet-stream",
        url: fileUrl(`${folder}/.opencode/tidewell/inbox/${path}`),
      };
    });
    return attached;
  }

  async renameConversation(id: string, title: string): Promise<void> {
    await this.#attempt(async () => {
      await this.#feed?.engine.rename(id, title);
      await this.#feed?.readConversations();
    });
  }

  async removeConversation(id: string): Promise<void> {
    await this.#attempt(async () => {
      // Left first: otherwise the page reports that the open conversation was deleted by somebody else.
      if (this.#store.get().conversationId === id) await this.openConversation("");
      await this.#feed?.engine.remove(id);
      this.#forget(id);
      await this.#host.leaveConversation?.(id);
      await this.#feed?.readConversations();
    });
  }

  /** Whether the app still has something of it that goes with its deletion. */
  hasTraces(id: string): boolean {
    const { workspaceId, attachments, browser } = this.#store.get();
    const draft = draftOf(workspaceId, id);
    const isWritten = [draft, answersOf(id)].some((name) => this.#memory.recall(name) !== "");
    const hasFiles = attachments.some((one) => one.draft === draft);
    const hasTabs = browser?.tabs.some(({ ownerSessionId }) => ownerSessionId === id) ?? false;
    return isWritten || hasFiles || hasTabs || this.prompts.lastSentIn(id) !== undefined;
  }

  /** Somebody else has deleted it while another one was open. */
  removeTraces(id: string): void {
    this.#forget(id);
    void this.#host.leaveConversation?.(id).catch(() => {});
  }

  /** Nothing that the person has written there is kept. */
  #forget(id: string): void {
    const { workspaceId, attachments } = this.#store.get();
    const draft = draftOf(workspaceId, id);
    this.prompts.forgetConversation(id);
    forgetDraft(this.#memory, draft);
    this.attachments.discard(attachments.filter((one) => one.draft === draft));
    this.#memory.keep(answersOf(id), "");
  }

  async stop(): Promise<void> {
    const { conversationId, busy } = this.#store.get();
    this.prompts.stop(conversationId);
    if (!busy.has(conversationId)) return;
    await this.#attempt(async () => {
      await this.#feed?.engine.stop(conversationId);
      await this.#feed?.catchUp();
    });
  }

  async stopAutomation(): Promise<void> {
    const { running } = this.#store.get().automations;
    if (!running) return;
    await this.#attempt(async () => this.#client?.engine(running.workspaceId).stop(running.sessionId));
  }

  /** Others add and remove workspaces, too. */
  async #readWorkspaces(): Promise<void> {
    const { phase, workspaces } = this.#store.get();
    const client = this.#client;
    if (phase.name !== "ready" || !client || document.hidden) return;
    const found = await client.workspaces().catch(() => ({ items: workspaces }));
    const items = inKnownOrder(found.items, workspaces);
    const now = this.#store.get();
    if (client !== this.#client || now.phase.name !== "ready" || now.workspaces !== workspaces) return;
    if (JSON.stringify(items) === JSON.stringify(workspaces)) return;
    if (items.some(({ id }) => id === now.workspaceId)) return this.#store.set({ workspaces: items });
    const name = workspaces.find(({ id }) => id === now.workspaceId)?.name;
    const notice = { tone: "info", text: `${name} was taken from the list.` } as const;
    this.#store.set({ phase: { name: "starting" }, notice });
    this.#reconnect();
  }

  async #readApprovals(): Promise<void> {
    const { isOwner, phase, approvals } = this.#store.get();
    if (!isOwner || phase.name !== "ready" || !this.#client || document.hidden) return;
    // A failure is no news: the next look comes soon, and a lost server is reported elsewhere.
    const waiting = await this.#client.approvals().catch(() => approvals);
    if (waiting.length > 0 || approvals.length > 0) this.#store.set({ approvals: waiting });
  }
}

/** The server puts first what was chosen last; in a menu each has its place, below those that are new. */
function inKnownOrder(items: readonly Workspace[], known: readonly Workspace[]): Workspace[] {
  const placeOf = ({ id }: Workspace) => known.findIndex((one) => one.id === id);
  return [...items].sort((one, other) => placeOf(one) - placeOf(other));
}

/** What failed for want of a connection can be tried again now. */
function afterLoss(notice: Notice | undefined): Notice | undefined {
  return notice?.afterwards ? { tone: notice.tone, text: notice.afterwards } : undefined;
}

/** Otherwise its conversations would seem to be lost. */
function noticeOfMissing(
  id: string,
  known: readonly Workspace[],
  served: readonly Workspace[],
): Notice | undefined {
  const name = known.find((one) => one.id === id)?.name;
  if (!name || served.some((one) => one.id === id)) return undefined;
  const text = `${name} is not there now. Unless you have refused it, its folder may have been moved, or its drive is not plugged in.`;
  return { tone: "error", text };
}

async function untilShown(): Promise<void> {
  while (document.hidden)
    await new Promise((resolve) => document.addEventListener("visibilitychange", resolve, { once: true }));
}
