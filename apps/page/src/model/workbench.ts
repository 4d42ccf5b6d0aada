// Makes each part of the page's work with server and engine once, and joins them.
import type { Host } from "../host/host.ts";
import type { EngineClient } from "../server/client.ts";
import { Answers } from "./answers.ts";
import { readApprovals } from "./approvals.ts";
import { Attachments } from "./attachments.ts";
import { createAttempt } from "./attempt.ts";
import { Connection } from "./connection.ts";
import { Conversations } from "./conversations.ts";
import { createInbox } from "./inbox.ts";
import type { Memory } from "./memory.ts";
import { Models } from "./models.ts";
import { Prompts } from "./prompts.ts";
import type { Store } from "./state.ts";
import { WorkspaceFeed } from "./workspace-feed.ts";
import { Workspaces } from "./workspaces.ts";

/** Pause between looks for approvals. Programs that wait for one are refused after half a minute. */
const APPROVALS_MS = 5000;
const WORKSPACES_MS = 20_000;

export type Workbench = ReturnType<typeof createWorkbench>;

export function createWorkbench(host: Host, store: Store, memory: Memory) {
  const attempt = createAttempt(store);
  const common = { host, store, memory, attempt };
  const connection: Connection = new Connection({
    ...common,
    async enter(client, isWanted) {
      const id = await workspaces.enter(client, isWanted);
      if (!client || !id) return undefined;
      return new WorkspaceFeed(client.engine(id), store, (gone) => conversations.leaveGone(gone));
    },
    // Called after each reload of the engine, too.
    onReady() {
      void models.enter();
      void prompts.settleLeft();
    },
  });
  const workspaces = new Workspaces({ ...common, connection, onTurn: () => prompts.turnAway() });
  const inbox = createInbox(store, connection, attempt, host.pathOf);
  const attachments = new Attachments(store, memory, inbox);
  const models: Models = new Models({ store, memory, engine: () => connection.feed?.engine });
  const prompts: Prompts = new Prompts({
    ...common,
    attachments,
    feed: () => connection.feed,
    models,
    enter: (id) => conversations.enterCreated(id),
  });
  const conversations = new Conversations({ ...common, connection, attachments, prompts });
  const answers = new Answers({
    attempt,
    engine: () => connection.feed?.engine,
    client: () => connection.client,
    readRequests: async () => connection.feed?.readRequests(),
    readApprovals: () => readApprovals(store, connection.client),
  });
  return {
    ...{ connection, workspaces, conversations, attachments, models, prompts, answers },
    engineOf: (workspaceId: string): EngineClient | undefined => connection.client?.engine(workspaceId),
    openLink: async (url: string) => void (await attempt(() => host.openLink(url))),
    run(): void {
      repeat(() => readApprovals(store, connection.client), APPROVALS_MS);
      repeat(() => workspaces.read(), WORKSPACES_MS);
      void connection.run();
    },
  };
}

/** Runs `read` regularly, and when the person looks at the page again, so that changes are there at once. */
function repeat(read: () => Promise<void>, ms: number): void {
  setInterval(read, ms);
  document.addEventListener("visibilitychange", read);
}
