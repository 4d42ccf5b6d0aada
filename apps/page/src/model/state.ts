// All that the page shows, in one record. Changes must replace its values, and never alter them.

import type { AutomationActivity, BrowserState } from "@tidewell/types";
import type { AttachedFile } from "../server/client.ts";
import type { ModelOffer } from "../server/providers.ts";
import type {
  Activity,
  Approval,
  Conversation,
  Failure,
  Message,
  PermissionRequest,
  Question,
  SentFile,
  Workspace,
} from "../server/shapes.ts";

/** The state of the connection to the server and its engine. */
export type Phase =
  /** `isEngine` means that the server runs already, and its engine is still starting. */
  | { name: "starting"; isEngine?: true }
  | { name: "no-folder" }
  | { name: "needs-token"; wasRefused: boolean }
  | { name: "ready" }
  /**
   * The connection was there and is lost. The page keeps trying. `isElsewhere` means that the fault is on another
   * computer, whose workspace is shown.
   */
  | { name: "lost"; reason: string; isElsewhere?: boolean }
  | { name: "failed"; reason: string; isElsewhere?: boolean; needsRestart?: boolean };

export interface Notice {
  tone: "info" | "error";
  text: string;
  /** Text that replaces the notice once a lost connection is back. */
  afterwards?: string;
}

/** A newer version of the app. */
export interface NewerVersion {
  version: string;
  isHere: boolean;
  /** Why the version can't be installed here, or empty. */
  obstacle: string;
}

/** An organisation's link that would set up this app. */
export interface ConnectOffer {
  link: string;
  organisation: string;
  /** One address, or several if its parts belong to different owners. */
  addresses: readonly string[];
  /** Whether the app can then be used only after a sign-in to the organisation. */
  requiresSignIn: boolean;
}

export interface Sending {
  /** Id of the message. */
  id: string;
  conversationId: string;
  text: string;
  files: readonly SentFile[];
}

/** A file that goes with the next prompt. */
export interface Attachment {
  id: string;
  /** The draft to which the file belongs, as `draftOf` names it. */
  draft: string;
  name: string;
  /** Undefined while the file is on its way. */
  file?: AttachedFile;
  /**
   * Set if a message in the conversation may name the file already: its prompt seemed to fail, so both were put back
   * into the draft. The file must then stay where it is.
   */
  isNamed?: boolean;
}

export interface State {
  phase: Phase;
  workspaces: readonly Workspace[];
  workspaceId: string;
  /** Whether the page may add folders and decide on the writes of others. */
  isOwner: boolean;
  conversations: readonly Conversation[];
  hasOlderConversations: boolean;
  /** Empty for a conversation that has not begun. */
  conversationId: string;
  /**
   * Whether the person has just begun the open conversation. Until its first message, it was on screen without an id.
   */
  hasBegunHere: boolean;
  messages: readonly Message[];
  hasEarlier: boolean;
  /** Id of the unfinished message on which nothing works any more, or empty. */
  standstill: string;
  /** Whether the agent works in the open conversation, and nothing has come of it for over a minute. */
  isSilent: boolean;
  /** Prompts that the engine doesn't have yet, the oldest first. */
  sending: readonly Sending[];
  /** Failures of the conversations' last turns, by conversation. */
  failedTurns: ReadonlyMap<string, Failure>;
  attachments: readonly Attachment[];
  /** Undefined until the engine has told its models. */
  models?: ModelOffer | undefined;
  /** Whether drafts can't be stored, such as on a full disk. They would then be lost with the page. */
  isForgetful: boolean;
  /** Counts changes of drafts other than by the person's typing. */
  changedDrafts: number;
  busy: Activity;
  permissions: readonly PermissionRequest[];
  questions: readonly Question[];
  approvals: readonly Approval[];
  offers: readonly ConnectOffer[];
  automations: AutomationActivity;
  /** Other workspaces in which the agent works or waits for the person. */
  elsewhere: ReadonlyMap<string, "working" | "waiting">;
  /**
   * Whether the person has to sign in. Some organisations require it, and until that is known, nothing is sent either.
   */
  signIn: "fine" | "unchecked" | "needed";
  /** Set while a sign-in to an organisation, or a sign-out, is still adding or removing its models and tools. */
  signing?: "in" | "out" | undefined;
  /** Whether an organisation's link has set up this app. */
  isLinked: boolean;
  /** Host of that organisation. */
  linkedHost: string;
  /** The open page of the settings; empty for their list. */
  settings?: string | undefined;
  /** Set when the person has asked for a newer version. The page that looks for one clears it. */
  wantsUpdate?: boolean;
  newerVersion?: NewerVersion | undefined;
  /** The version of which the person doesn't want to hear any more. */
  dismissedVersion?: string;
  notice?: Notice;
  /** Present only if there is a built-in browser. */
  browser?: BrowserView;
}

export interface BrowserView extends BrowserState {
  isOpen: boolean;
}

/** The part of the state that belongs to one workspace, and ends when the person turns to another. */
export const NO_CONVERSATIONS = {
  conversations: [],
  hasOlderConversations: false,
  conversationId: "",
  hasBegunHere: false,
  messages: [],
  hasEarlier: false,
  standstill: "",
  isSilent: false,
  models: undefined,
  sending: [],
  failedTurns: new Map(),
  busy: new Map(),
  permissions: [],
  questions: [],
} satisfies Partial<State>;

export interface Store {
  get(): State;
  set(change: Partial<State>): void;
  subscribe(listener: () => void): void;
}

export function createStore(): Store {
  const listeners = new Set<() => void>();
  let state: State = {
    ...NO_CONVERSATIONS,
    phase: { name: "starting" },
    workspaces: [],
    workspaceId: "",
    isOwner: false,
    attachments: [],
    isForgetful: false,
    changedDrafts: 0,
    approvals: [],
    offers: [],
    automations: { running: null, failed: [], needsSignIn: false },
    elsewhere: new Map(),
    signIn: "fine",
    isLinked: false,
    linkedHost: "",
  };
  return {
    get: () => state,
    set(change) {
      state = { ...state, ...change };
      for (const listener of listeners) listener();
    },
    subscribe: (listener) => void listeners.add(listener),
  };
}
