// Keeps the list of workspaces, and which of them is on screen.
import type { Host } from "../host/host.ts";
import type { Client, RemoteWorkspace } from "../server/client.ts";
import type { Workspace } from "../server/shapes.ts";
import { reason } from "../server/values.ts";
import { NOBODY_THERE } from "../server/words.ts";
import type { Attempt } from "./attempt.ts";
import type { Connection } from "./connection.ts";
import type { Memory } from "./memory.ts";
import { NO_CONVERSATIONS, type Notice, type Store } from "./state.ts";

const CHOSEN = "workspace";

interface Needs {
  host: Host;
  store: Store;
  memory: Memory;
  attempt: Attempt;
  connection: Connection;
  /** Called before another workspace is shown. */
  onTurn(): void;
}

export class Workspaces {
  /** True if a program, not the person, has turned to the workspace on screen. */
  isChosenByProgram = false;
  readonly #needs: Needs;
  /**
   * The workspace chosen in this window, as other windows may show another one. The host knows it, too. Undefined before
   * the first connection or choice.
   */
  #chosen: string | undefined;

  constructor(needs: Needs) {
    this.#needs = needs;
  }

  /**
   * Prepares the list for a new connection. Returns the workspace to follow, or undefined if there is none, or if
   * another one is wanted by now.
   */
  async enter(client: Client | undefined, isWanted: () => boolean): Promise<string | undefined> {
    const { host, store, memory } = this.#needs;
    // Keep the workspace that was shown last, whatever the server puts first.
    const last = this.#chosen ?? (memory.recall(CHOSEN) || store.get().workspaceId);
    const { items, activeId } = (await client?.workspaces()) ?? { items: [], activeId: "" };
    if (!client || items.length === 0) {
      store.set({ ...NO_CONVERSATIONS, workspaces: [], workspaceId: "", phase: { name: "no-folder" } });
      return undefined;
    }
    const wanted = [last, activeId, items[0]?.id];
    const workspaceId = wanted.find((id) => items.some((one) => one.id === id)) ?? "";
    if (workspaceId !== store.get().workspaceId) this.#turnTo(workspaceId, last, items);
    store.set({ workspaces: inKnownOrder(items, store.get().workspaces) });
    if (!isWanted()) return undefined;
    // Tell the host only once: it takes this for a choice, and asks anew about a folder that the person has refused.
    const shown = workspaceId === this.#chosen ? undefined : items.find(({ id }) => id === workspaceId);
    this.#chosen = workspaceId;
    if (shown) await host.select(shown).catch(() => {});
    if (host.restsWhenHidden) await untilShown();
    if (!isWanted()) return undefined;
    // Make it the server's active workspace: work that begins by itself, such as an Automation, then takes place in the
    // folder that the person sees.
    if (store.get().isOwner && workspaceId !== activeId) client.activate(workspaceId).catch(() => {});
    return workspaceId;
  }

  #turnTo(workspaceId: string, last: string, served: readonly Workspace[]): void {
    const { store, memory, onTurn } = this.#needs;
    onTurn();
    const conversationId = memory.recall(`conversation:${workspaceId}`);
    const { workspaces, phase, notice } = store.get();
    const gone = workspaces.find(({ id }) => id === last && !served.some((one) => one.id === id));
    // Explain why another workspace is shown, or the conversations would seem to be lost. If the server has run on, the
    // workspace was removed. Otherwise, the server may only have missed its folder.
    const removed = gone && phase.name === "ready" ? noticeOfRemoved(gone) : undefined;
    const told = removed ?? notice ?? (gone && noticeOfMissing(gone));
    store.set({ ...NO_CONVERSATIONS, workspaceId, conversationId, notice: told });
  }

  get canPickFolder(): boolean {
    return this.#needs.host.pickFolder !== undefined;
  }

  /** Lets the person pick a folder. Returns false if no dialog could be shown: then they have to type the path. */
  async pickFolder(): Promise<boolean> {
    const { workspaces, workspaceId } = this.#needs.store.get();
    const current = workspaces.find(({ id }) => id === workspaceId)?.path;
    let path: string | undefined;
    try {
      path = await this.#needs.host.pickFolder?.(current);
    } catch {
      return false;
    }
    if (path) await this.openFolder(path);
    return true;
  }

  openFolder(path: string): Promise<boolean> {
    const { attempt, connection, host } = this.#needs;
    return attempt(() =>
      connection.startWith(async () => {
        const id = await host.openFolder(path);
        // Note the choice, or `enter` would tell the host of it, which would ask about a refused folder once more.
        if (id !== undefined) this.#choose(id);
      }),
    );
  }

  addRemote(workspace: RemoteWorkspace): Promise<boolean> {
    const { attempt, connection } = this.#needs;
    const address = workspace.address.trim();
    // Most people name a computer without "https://".
    const schemes = /^\w+:\/\//.test(address) ? [""] : ["https://", "http://"];
    const add = async ([scheme, ...others]: string[]): Promise<string | undefined> => {
      try {
        return await connection.client?.addRemoteWorkspace({ ...workspace, address: `${scheme}${address}` });
      } catch (error) {
        if (others.length === 0 || reason(error) !== NOBODY_THERE) throw error;
        return add(others);
      }
    };
    return attempt(async () => {
      const id = await add(schemes);
      if (!id) throw new Error("The local server isn't ready yet.");
      this.#choose(id);
      connection.reconnect();
    });
  }

  select(id: string): void {
    const { attempt, connection, host, store } = this.#needs;
    const { workspaces, workspaceId, phase } = store.get();
    const workspace = workspaces.find((one) => one.id === id);
    if (!workspace) return;
    this.#choose(id);
    const select = async () => host.select(workspace);
    // Select the workspace first: the host asks only about the selected folder whether it may be opened. What is open
    // already stays as it is, down to a text that is just coming.
    const isOpen = id === workspaceId && phase.name === "ready";
    void attempt(() => (isOpen ? select() : connection.startWith(select)));
  }

  /** Removes a workspace from the list. Its folder stays as it is. */
  async remove(id: string): Promise<void> {
    const { attempt, connection } = this.#needs;
    await attempt(async () => {
      await connection.client?.removeWorkspace(id);
      if (id === this.#chosen) this.#choose("");
      connection.reconnect();
    });
  }

  #choose(id: string): void {
    this.isChosenByProgram = false;
    this.#chosen = id;
    this.#needs.memory.keep(CHOSEN, id);
  }

  /** Reads the list again, as others add and remove workspaces, too. */
  async read(): Promise<void> {
    const { connection, store } = this.#needs;
    const { phase, workspaces } = store.get();
    const { client } = connection;
    if (phase.name !== "ready" || !client || document.hidden) return;
    const found = await client.workspaces().catch(() => ({ items: workspaces }));
    const items = inKnownOrder(found.items, workspaces);
    const now = store.get();
    if (client !== connection.client || now.phase.name !== "ready" || now.workspaces !== workspaces) return;
    if (JSON.stringify(items) === JSON.stringify(workspaces)) return;
    if (items.some(({ id }) => id === now.workspaceId)) return store.set({ workspaces: items });
    const gone = workspaces.find(({ id }) => id === now.workspaceId);
    store.set({ phase: { name: "starting" }, notice: gone && noticeOfRemoved(gone) });
    connection.reconnect();
  }
}

/** Keeps the order of the menu, with new workspaces on top. The server would put the latest choice first. */
function inKnownOrder(items: readonly Workspace[], known: readonly Workspace[]): Workspace[] {
  const placeOf = ({ id }: Workspace) => known.findIndex((one) => one.id === id);
  return [...items].sort((one, other) => placeOf(one) - placeOf(other));
}

function noticeOfRemoved({ name }: Workspace): Notice {
  return { tone: "info", text: `${name} was taken from the list.` };
}

function noticeOfMissing({ name }: Workspace): Notice {
  const text = `${name} is not there now. Unless you have refused it, its folder may have been moved, or its drive is not plugged in. Its conversations are kept: once it is back under its old name, or a link of that name leads to it, "Open a folder" shows them.`;
  return { tone: "error", text };
}

export async function untilShown(): Promise<void> {
  while (document.hidden)
    await new Promise((resolve) => document.addEventListener("visibilitychange", resolve, { once: true }));
}
