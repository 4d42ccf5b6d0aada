// All that the page shows, in one record. Whoever changes it gives new values, never changed old ones.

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

/** How far the page has come with the server and its engine. */
export type Phase =
  /** `isEngine`: the server serves already. */
  | { name: "starting"; isEngine?: true }
  | { name: "no-folder" }
  | { name: "needs-token"; wasRefused: boolean }
  | { name: "ready" }
  /** It was there and will be back; the page keeps trying. */
  | { name: "lost"; reason: string; isElsewhere?: boolean }
  | { name: "failed"; reason: string; isElsewhere?: boolean; needsRestart?: boolean };

export interface Notice {
  tone: "info" | "error";
  text: string;
  /** What is left to say once a lost connection is back. */
  afterwards?: string;
}

/** A version of the app after this one. */
export interface NewerVersion {
  version: string;
  isHere: boolean;
  /** Why it can't be installed here. */
  obstacle: string;
}

/** An organisation's link that would set up this app. */
export interface ConnectOffer {
  link: string;
  organisation: string;
  /** One, unless its parts belong to different owners. */
  addresses: readonly string[];
  /** From then on nobody works with the app who has not signed in there. */
  requiresSignIn: boolean;
}

export interface Sending {
  /** That of the message. */
  id: string;
  conversationId: string;
  text: string;
  files: readonly SentFile[];
}

/** A file that goes with the next prompt. */
export interface Attachment {
  id: string;
  /** The prompt, as `draftOf` names it. */
  draft: string;
  name: string;
  /** Nothing while it is on its way. */
  file?: AttachedFile;
  /** It has come back with its prompt, but a message in the conversation may name it all the same. */
  isNamed?: boolean;
}

export interface State {
  phase: Phase;
  workspaces: readonly Workspace[];
  workspaceId: string;
  /** The page may add folders and decide on the writes of others. */
  isOwner: boolean;
  conversations: readonly Conversation[];
  hasOlderConversations: boolean;
  /** Empty for a conversation that has not begun. */
  conversationId: string;
  /** The open conversation has come of the one that had not begun. */
  hasBegunHere: boolean;
  messages: readonly Message[];
  hasEarlier: boolean;
  /** The message at which the engine has stopped without an end; nobody is at it any more. */
  standstill: string;
  /** The prompts that the engine doesn't have yet, first one first. */
  sending: readonly Sending[];
  /** By conversation, what its last turn has failed with. */
  failedTurns: ReadonlyMap<string, Failure>;
  attachments: readonly Attachment[];
  /** Unknown until the engine has told. */
  models?: ModelOffer | undefined;
  /** Counts the drafts that have changed other than by the person's typing. */
  changedDrafts: number;
  busy: Activity;
  permissions: readonly PermissionRequest[];
  questions: readonly Question[];
  approvals: readonly Approval[];
  offers: readonly ConnectOffer[];
  automations: AutomationActivity;
  /** Other workspaces in which the agent works or waits for the person. */
  elsewhere: ReadonlyMap<string, "working" | "waiting">;
  /** Some organisations let nobody work here who has not signed in. Until that is known, nothing is sent either. */
  signIn: "fine" | "unchecked" | "needed";
  /** A sign-in to an organisation, or out of it, is under way: what it brings or takes is neither here nor gone. */
  signing?: "in" | "out" | undefined;
  /** An organisation's link has set up this app. */
  isLinked: boolean;
  /** Where that organisation is. */
  linkedHost: string;
  /** The open page of the settings; empty for their list. */
  settings?: string | undefined;
  /** The person has asked for a newer version; the page that looks for it takes note. */
  wantsUpdate?: boolean;
  newerVersion?: NewerVersion | undefined;
  /** The person doesn't want to hear of this one any more. */
  dismissedVersion?: string;
  notice?: Notice;
  /** Only where there is a built-in browser. */
  browser?: BrowserView;
}

export interface BrowserView extends BrowserState {
  isOpen: boolean;
}

/** Of one workspace: gone when the person turns to another. */
export const NO_CONVERSATIONS = {
  conversations: [],
  hasOlderConversations: false,
  conversationId: "",
  hasBegunHere: false,
  messages: [],
  hasEarlier: false,
  standstill: "",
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
    changedDrafts: 0,
    approvals: [],
    offers: [],
    automations: { running: null, unbegun: null, needsSignIn: false },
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
