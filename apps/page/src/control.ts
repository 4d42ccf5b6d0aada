// Lets programs on this computer use the page as a person would. The agent is one of them, so no command answers a
// permission request or an approval: those are for the person alone.
import type { Automations } from "./model/automations.ts";
import { openRequests, requestsHere } from "./model/requests.ts";
import type { State, Store } from "./model/state.ts";
import type { Workbench } from "./model/workbench.ts";
import { record, text } from "./server/values.ts";

type Result = Record<string, unknown>;

export interface ControlSurface {
  snapshot(): Result;
  listActions(): { id: string; title: string; args: Record<string, string> }[];
  context(): Result;
  query(input: unknown): Result;
  command(input: unknown): Promise<Result>;
  execute(actionId: string, args: unknown): Promise<Result>;
}

declare global {
  interface Window {
    __tidewellControl?: ControlSurface;
  }
}

interface Action {
  title: string;
  /** A description of each argument. */
  args: Record<string, string>;
  /**
   * Carries out the command. `folder` is that of the agent who asks. Returns false if it failed, or a text that says
   * why.
   */
  run(args: Record<string, string>, folder: string): unknown;
}

export function createControlSurface(
  store: Store,
  workbench: Workbench,
  automations?: Automations,
): ControlSurface {
  /** The workspace that the person had open before a program switched to another one. */
  let ownWorkspace = "";
  /**
   * Conversations that programs have begun. Programs may not use the person's own, where "Always allow" may have given
   * the agent more rights.
   */
  const begun = new Set<string>();
  /** Tells whether the window shows another workspace than that of the agent who asks. */
  const isElsewhere = (folder: string) => {
    const { workspaceId, workspaces } = store.get();
    const shown = workspaces.find(({ id }) => id === workspaceId);
    return folder !== "" && (shown?.isRemote === true || shown?.folder !== folder);
  };
  const actions = new Map<string, Action>([
    [
      "workspace.select",
      {
        title: "Turn to another workspace",
        args: { id: "The workspace's id" },
        run({ id = "" }) {
          if (!workbench.workspaces.isChosenByProgram) ownWorkspace = store.get().workspaceId;
          workbench.workspaces.select(id);
          workbench.workspaces.isChosenByProgram = id !== ownWorkspace;
        },
      },
    ],
    [
      "conversation.new",
      { title: "Begin a new conversation", args: {}, run: () => workbench.conversations.open("") },
    ],
    [
      "conversation.open",
      {
        title: "Open a conversation",
        args: { id: "The conversation's id" },
        run: ({ id = "" }) => workbench.conversations.open(id),
      },
    ],
    [
      "prompt.send",
      {
        title: "Send a prompt in a new conversation, or in one that was begun so",
        args: { text: "The prompt" },
        // Send the text as a prompt, never as a slash command: that could start programs without asking.
        async run({ text = "" }, folder) {
          // Otherwise the agent could work where it need not ask for permission.
          if (workbench.workspaces.isChosenByProgram || isElsewhere(folder))
            return "Only the person can begin work in another workspace.";
          const { conversationId } = store.get();
          if (conversationId && !begun.has(conversationId))
            return "Only the person can go on with a conversation that they have begun. Begin a new one.";
          const isSent = await workbench.prompts.send({ text: text.replace(/^\//, " /") });
          const now = store.get();
          if (!conversationId && now.hasBegunHere) begun.add(now.conversationId);
          return isSent;
        },
      },
    ],
    // Programs can open the settings, but not change them: the agent must not change its own rights.
    [
      "settings.open",
      {
        title: "Show a page of the settings to the person",
        args: { page: "models, organisation, mcp, permissions, diagnosis …" },
        run: ({ page = "" }) => store.set({ settings: page }),
      },
    ],
    ["run.stop", { title: "Stop the agent", args: {}, run: () => workbench.conversations.stop() }],
    // The system prompt names this operation to members of an organisation who have no Automations.
    [
      "automation.propose",
      {
        title: "Learn how a member of an organisation gets an Automation",
        args: {},
        run: () =>
          "Nothing is set up yet: Automations are made on the organisation's own page, not in this app. Tell the user what to enter there: a name, the instructions, and when it runs.",
      },
    ],
    ...(automations ? automationActions(automations) : []),
  ]);

  const execute = async (actionId: string, given: unknown, folder = ""): Promise<Result> => {
    const action = actions.get(actionId);
    if (!action) return { ok: false, error: `There is no action "${actionId}".` };
    const values = record(given);
    const args = Object.fromEntries(Object.keys(action.args).map((name) => [name, text(values[name])]));
    const missing = Object.keys(args).find((name) => !args[name]?.trim());
    if (missing) return { ok: false, error: `The argument "${missing}" is missing.` };
    const outcome = await action.run(args, folder);
    if (typeof outcome === "string") return { ok: false, error: outcome };
    if (outcome === false) return { ok: false, error: store.get().notice?.text ?? "It failed." };
    return { ok: true };
  };

  const queries = new Map<string, (state: State) => unknown>([
    ["workspaces", (state) => state.workspaces],
    ["conversations", (state) => state.conversations],
    ["messages", (state) => state.messages],
  ]);

  return {
    snapshot: () => describe(store.get()),
    listActions: () => [...actions].map(([id, { title, args }]) => ({ id, title, args })),
    context: () => {
      const { workspaceId, conversationId } = store.get();
      return { workspaceId, conversationId, queries: [...queries.keys()] };
    },
    query(input) {
      const { id, folder } = record(input);
      const read = queries.get(text(id));
      if (!read) return { ok: false, error: `There is nothing named "${text(id)}" to read.` };
      if (id !== "workspaces" && isElsewhere(text(folder)))
        return { ok: false, error: "The person has turned to another workspace." };
      return { ok: true, result: read(store.get()) };
    },
    command(input) {
      const { id, args, folder } = record(input);
      return execute(text(id), args, text(folder));
    },
    execute,
  };
}

function automationActions(automations: Automations): [string, Action][] {
  return [
    [
      "automations.connect",
      {
        title: "Take Automations from a development cloud on this computer",
        args: { baseUrl: "Its address", token: "The runner's credential", runnerId: "The runner's id" },
        run: async ({ baseUrl = "", token = "", runnerId = "" }) =>
          (await automations.connect({ baseUrl, token, runnerId })) ||
          "Only an app in development mode takes them, and only from this computer.",
      },
    ],
    [
      "automations.disconnect",
      { title: "Take no more Automations", args: {}, run: () => automations.disconnect() },
    ],
  ];
}

function describe(state: State): Result {
  const { phase, workspaceId, workspaces, conversationId, conversations, busy } = state;
  return {
    phase: phase.name,
    workspace: workspaces.find(({ id }) => id === workspaceId) ?? null,
    conversation: conversations.find(({ id }) => id === conversationId) ?? null,
    isWorking: busy.has(conversationId),
    /** Whether the agent waits for the person. */
    isWaiting: requestsHere(openRequests(state), state).length > 0,
  };
}
