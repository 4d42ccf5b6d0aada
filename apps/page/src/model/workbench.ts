// The page's connection to server and engine, and everything that a person can do with them.
import { RECOVERY_PROMPT } from "@tidewell/types/recovery-prompt.ts";
import { type Host, TokenMissing } from "../host/host.ts";
import {
  type AttachedFile,
  type Client,
  createClient,
  type EngineClient,
  type PermissionReply,
  type Prompt,
} from "../server/client.ts";
import { Refusal, type ServerAddress, Unreachable } from "../server/request.ts";
import type { ModelChoice, Question } from "../server/shapes.ts";
import { fileUrl, reason } from "../server/values.ts";
import { Attachments } from "./attachments.ts";
import { replaceLost, tellSubstitute } from "./lost-model.ts";
import { addToDraft, draftOf, type Memory, moveDraft } from "./memory.ts";
import { SentPrompts } from "./sent-prompts.ts";
import { type Attachment, NO_CONVERSATIONS, type Phase, type Store } from "./state.ts";
import { WorkspaceFeed } from "./workspace-feed.ts";

const FIRST_RETRY_MS = 250;
const LAST_RETRY_MS = 3000;
const APPROVALS_MS = 2000;
const WORKSPACES_MS = 4000;
const WORKSPACE = "workspace";

export class Workbench {
  readonly attachments: Attachments;
  readonly #host: Host;
  readonly #store: Store;
  readonly #memory: Memory;
  readonly #sent: SentPrompts;
  #client: Client | undefined;
  /** The server as it is now. */
  address: ServerAddress | undefined;
  #feed: WorkspaceFeed | undefined;
  /** In this window; others may have chosen otherwise since. */
  #chosenWorkspace: string;
  #wake = () => {};
  /** The next connection is to be made without a pause, as the person waits for it. */
  #isHurried = false;
  /** The requests that the person has answered. */
  readonly #decided = new Set<string>();
  /** The host is starting the server; no answer counts before that is done. */
  #starting: Promise<void> | undefined;

  constructor(host: Host, store: Store, memory: Memory) {
    this.#host = host;
    this.#store = store;
    this.#memory = memory;
    this.#sent = new SentPrompts(memory);
    this.#chosenWorkspace = memory.recall(WORKSPACE);
    this.attachments = new Attachments(store, memory, (file) => this.#upload(file));
  }

  /** Connects, and connects again whenever the connection ends: for as long as the page lives. */
  async run(): Promise<never> {
    setInterval(() => void this.#readApprovals(), APPROVALS_MS);
    setInterval(() => void this.#readWorkspaces(), WORKSPACES_MS);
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
      this.#sent.turnAway();
      const conversationId = this.#memory.recall(`conversation:${workspaceId}`);
      this.#store.set({ ...NO_CONVERSATIONS, workspaceId, conversationId });
    }
    this.#store.set({ workspaces: items });
    if (this.#isHurried) return;
    this.#chosenWorkspace = workspaceId;
    this.#feed = new WorkspaceFeed(this.#client.engine(workspaceId), this.#store, (id) =>
      this.#leaveGone(id),
    );
    await this.#feed.follow(() => {
      onReady();
      performance.mark("page: ready");
      const { phase, notice } = this.#store.get();
      // What failed for want of a connection can be tried again now.
      this.#store.set({ phase: { name: "ready" }, notice: phase.name === "lost" ? undefined : notice });
    });
  }

  #phaseAfter(error: unknown): Phase {
    const status = error instanceof Refusal ? error.status : undefined;
    const wasRefused = status === 401;
    if (error instanceof TokenMissing || (wasRefused && this.#host.signIn)) {
      return { name: "needs-token", wasRefused };
    }
    // The server serves already, its engine not yet.
    if (status === 503) return { name: "starting" };
    const before = this.#store.get().phase.name;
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
    this.#chosenWorkspace = id;
    this.#memory.keep(WORKSPACE, id);
  }

  /** Its folder stays as it is. */
  async removeWorkspace(id: string): Promise<void> {
    await this.#attempt(async () => {
      const workspace = this.#store.get().workspaces.find((one) => one.id === id);
      if (!workspace || !this.#client) return;
      await this.#client.removeWorkspace(id);
      await this.#host.forget?.(workspace);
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
    this.#sent.turnAway();
    this.#memory.keep(`conversation:${this.#store.get().workspaceId}`, id);
    this.#store.set({ conversationId: id, hasBegunHere, messages: [], hasEarlier: false });
    await this.#attempt(async () => this.#feed?.readMessages());
  }

  /** Opens the conversation that the first prompt has created. What was typed since moves along. */
  async #enterCreated(id: string): Promise<void> {
    this.#moveDraft("", id);
    await this.openConversation(id, true);
  }

  /** The open conversation was deleted by somebody else. */
  #leaveGone(id: string): void {
    this.#moveDraft(id, "");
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

  /** The draft gets back what has not reached the engine. */
  takeBack(draft: string, text: string, files: readonly Attachment[]): void {
    addToDraft(this.#memory, draft, text);
    this.attachments.putBack(files);
    this.#sent.forget(text);
    this.#store.set({ changedDrafts: this.#store.get().changedDrafts + 1 });
  }

  async showOlderConversations(): Promise<void> {
    await this.#attempt(async () => this.#feed?.showOlderConversations());
  }

  async showEarlier(): Promise<void> {
    await this.#attempt(async () => this.#feed?.showEarlier());
  }

  /** False when the prompt didn't reach the engine. */
  async send(prompt: Prompt): Promise<boolean> {
    const feed = this.#feed;
    const isSent = await this.#attempt(async () => {
      if (!feed || this.#store.get().phase.name !== "ready") throw new Error("The engine isn't ready yet.");
      const { conversationId, messages, signIn, workspaceId } = this.#store.get();
      if (signIn === "unchecked") throw new Error("Your sign-in is being checked. Try again in a moment.");
      if (signIn !== "fine") throw new Error("Sign in to your organisation first.");
      const files = (prompt.files ?? []).map(({ name }) => name);
      const sending = { text: prompt.text, files, after: messages.at(-1)?.id ?? "" };
      this.#store.set({ sending: { conversationId, ...sending } });
      // Without a choice the engine takes the conversation's last one.
      const wanted = prompt.model ?? messages.findLast(({ model }) => model)?.model;
      const model = wanted && (await this.#replaceLost(draftOf(workspaceId, conversationId), wanted));
      const created = await this.#sent.send(
        feed.engine,
        conversationId,
        model ? { ...prompt, model } : prompt,
      );
      if (created) {
        this.#store.set({ sending: { conversationId: created, ...sending } });
        await this.#enterCreated(created);
      }
      if (model) tellSubstitute(this.#store, model);
      await feed.catchUp().catch(() => {});
    });
    this.#store.set({ sending: undefined });
    return isSent;
  }

  /** Tells it, too, when the model that is chosen for a draft is gone. */
  async checkModel(draft: string, wanted: ModelChoice): Promise<void> {
    const model = await this.#replaceLost(draft, wanted);
    if (model) tellSubstitute(this.#store, model);
  }

  #replaceLost(draft: string, wanted: ModelChoice) {
    const place = { engine: this.#feed?.engine, memory: this.#memory, store: this.#store };
    return replaceLost(place, draft, wanted);
  }

  /** What was sent last in the open conversation, as far as that is still known. */
  get lastSent(): Prompt | undefined {
    return this.#sent.lastOf(this.#store.get().conversationId);
  }

  /** For a prompt that never arrived: with its model and its files. */
  async sendAgain(prompt: Prompt): Promise<void> {
    const { workspaceId, conversationId } = this.#store.get();
    if (await this.send(prompt)) return;
    // By now nothing else shows it any more.
    const draft = draftOf(workspaceId, conversationId);
    const files = (prompt.files ?? []).map((file) => ({ id: file.url, draft, name: file.name, file }));
    this.takeBack(draft, prompt.text, files);
  }

  /** Has the agent go on with what was cut off. */
  async resume(): Promise<void> {
    await this.send({ text: RECOVERY_PROMPT, model: this.lastSent?.model });
  }

  /** Puts a file where the agent can read it. */
  async #upload(file: File): Promise<AttachedFile | undefined> {
    let attached: AttachedFile | undefined;
    await this.#attempt(async () => {
      const { workspaceId, workspaces } = this.#store.get();
      const folder = workspaces.find(({ id }) => id === workspaceId)?.path;
      if (!this.#client || !folder) throw new Error("The engine isn't ready yet.");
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
      await this.#host.leaveConversation?.(id);
      await this.#feed?.readConversations();
    });
  }

  async stop(): Promise<void> {
    const { conversationId, busy } = this.#store.get();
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

  /** Once: the card stays for a moment, and a further click on it would find nothing to decide. */
  async #decide(id: string, act: () => Promise<void>): Promise<boolean> {
    if (this.#decided.has(id)) return false;
    this.#decided.add(id);
    const isDecided = await this.#attempt(() =>
      act().catch((error) => {
        // Somebody else has answered it already.
        if (!(error instanceof Refusal) || error.status !== 404) throw error;
      }),
    );
    if (!isDecided) this.#decided.delete(id);
    return isDecided;
  }

  async reply(permissionId: string, reply: PermissionReply): Promise<void> {
    await this.#answer(permissionId, async () => this.#feed?.engine.reply(permissionId, reply));
  }

  answerQuestion(question: Question, answers: string[][]): Promise<boolean> {
    return this.#answer(question.id, async () => this.#feed?.engine.answer(question, answers));
  }

  skipQuestion(id: string): Promise<boolean> {
    return this.#answer(id, async () => this.#feed?.engine.skip(id));
  }

  async #answer(requestId: string, act: () => Promise<void>): Promise<boolean> {
    const isDecided = await this.#decide(requestId, act);
    await this.#feed?.readRequests().catch(() => {});
    return isDecided;
  }

  async decide(approvalId: string, reply: "allow" | "deny"): Promise<void> {
    await this.#decide(approvalId, async () => this.#client?.decide(approvalId, reply));
    await this.#readApprovals();
  }

  /** Others add and remove workspaces, too. */
  async #readWorkspaces(): Promise<void> {
    const { phase, workspaces } = this.#store.get();
    const client = this.#client;
    if (phase.name !== "ready" || !client || document.hidden) return;
    const { items } = await client.workspaces().catch(() => ({ items: workspaces }));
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
