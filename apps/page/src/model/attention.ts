// Follows the work in workspaces that are not shown, and notifies a person who looks elsewhere. Only workspaces in
// which the agent was seen at work are asked: a question to any other would make the engine open it.
import type { EngineClient } from "../server/client.ts";
import type { Memory } from "./memory.ts";
import { browserQuestions, openRequests } from "./requests.ts";
import type { State, Store } from "./state.ts";

const LOOK_MS = 4_000;
const AT_WORK = "at-work";

interface Needs {
  store: Store;
  /** Outlives the page, as the agent's tasks do. */
  memory: Memory;
  engineOf(workspaceId: string): EngineClient | undefined;
  notify?(title: string, body: string): Promise<void>;
}

type Activity = "working" | "waiting" | undefined;

export class Attention {
  readonly #needs: Needs;
  readonly #atWork: Set<string>;
  /** Ids of the requests of which the person has been told. */
  readonly #told = new Set<string>();

  constructor(needs: Needs) {
    this.#needs = needs;
    this.#atWork = new Set(needs.memory.recall(AT_WORK).split(" ").filter(Boolean));
  }

  watch(): void {
    const { store } = this.#needs;
    store.subscribe(() => this.#noteShown(store.get()));
    setInterval(() => void this.look(), LOOK_MS);
  }

  async look(): Promise<void> {
    const { store } = this.#needs;
    const { workspaces, workspaceId, phase, automations, elsewhere: before } = store.get();
    if (phase.name !== "ready") return;
    const { running } = automations;
    const others = workspaces.filter(
      ({ id }) => id !== workspaceId && (this.#atWork.has(id) || id === running?.workspaceId),
    );
    const found = await Promise.all(
      others.map(
        // Without an answer, keep the last known activity and ask again.
        async ({ id, name }) =>
          [id, await this.#activity(id, name).catch(() => before.get(id) ?? "unknown")] as const,
      ),
    );
    const elsewhere = new Map(
      found.flatMap(([id, activity]) => (activity && activity !== "unknown" ? [[id, activity]] : [])),
    );
    for (const [id, activity] of found) this.#remember(id, activity !== undefined);
    if (!isSame(elsewhere, store.get().elsewhere)) store.set({ elsewhere });
  }

  async #activity(workspaceId: string, name: string): Promise<Activity> {
    const engine = this.#needs.engineOf(workspaceId);
    if (!engine) return undefined;
    const [busy, permissions, questions] = await Promise.all([
      engine.busy(),
      engine.permissions(),
      engine.questions(),
    ]);
    const inBrowser = browserQuestions(this.#needs.store.get().browser);
    const waiting = [
      ...permissions,
      ...questions,
      ...inBrowser.filter(({ conversationId }) => busy.has(conversationId)),
    ];
    this.#tell(waiting, name);
    return waiting.length > 0 ? "waiting" : busy.size > 0 ? "working" : undefined;
  }

  #noteShown(state: State): void {
    const { workspaceId, workspaces, busy, sending, elsewhere } = state;
    const others = [...elsewhere].filter(([id]) => id !== workspaceId);
    if (others.length < elsewhere.size) this.#needs.store.set({ elsewhere: new Map(others) });
    const waiting = openRequests(state);
    // Count messages that are being sent: the person may turn away before the agent has begun.
    if (workspaceId) this.#remember(workspaceId, busy.size + sending.length + waiting.length > 0);
    if (waiting.length > 0) this.#tell(waiting, workspaces.find(({ id }) => id === workspaceId)?.name ?? "");
  }

  #remember(workspaceId: string, isAtWork: boolean): void {
    if (this.#atWork.has(workspaceId) === isAtWork) return;
    if (isAtWork) this.#atWork.add(workspaceId);
    else this.#atWork.delete(workspaceId);
    this.#needs.memory.keep(AT_WORK, [...this.#atWork].join(" "));
  }

  /** Notifies the person of new requests, unless the window has the focus. */
  #tell(waiting: readonly { id: string }[], workspace: string): void {
    const news = waiting.filter(({ id }) => !this.#told.has(id));
    for (const { id } of news) this.#told.add(id);
    if (news.length === 0 || document.hasFocus()) return;
    void this.#needs
      .notify?.("The agent needs you", `It waits for an answer in ${workspace}.`)
      .catch(() => {});
  }
}

function isSame(one: ReadonlyMap<string, Activity>, other: ReadonlyMap<string, Activity>): boolean {
  return one.size === other.size && [...one].every(([id, activity]) => other.get(id) === activity);
}
