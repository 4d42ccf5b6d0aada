// Workspaces and conversations.
import { useRef } from "preact/hooks";
import type { State } from "../model/state.ts";
import type { Workbench } from "../model/workbench.ts";
import type { Conversation } from "../server/shapes.ts";
import { RunningAutomation } from "./automations.tsx";
import { FolderForm } from "./folder-form.tsx";
import { Icon } from "./icons.tsx";

interface Props {
  state: State;
  workbench: Workbench;
  /** An empty id stands for a new one. */
  openConversation: (id: string) => void;
}

export function Sidebar({ state, workbench, openConversation }: Props) {
  const { conversations, conversationId, busy, permissions, questions } = state;
  const waiting = new Set([...permissions, ...questions].map((request) => request.conversationId));
  const badgeOf = ({ id }: Conversation) =>
    waiting.has(id) ? "waiting" : busy.has(id) ? "working" : undefined;
  const newest = [...conversations].sort((one, other) => other.updated - one.updated);
  return (
    <nav class="sidebar" id="sidebar" aria-label="Workspaces and conversations">
      <WorkspacePicker state={state} workbench={workbench} />
      <button type="button" class="new" onClick={() => openConversation("")} title="Ctrl+N">
        <Icon name="plus" /> New conversation
      </button>
      <RunningAutomation state={state} workbench={workbench} />
      <ul class="conversations">
        {newest.map((conversation) => (
          <li key={conversation.id}>
            <button
              type="button"
              aria-current={conversation.id === conversationId ? "true" : undefined}
              title={conversation.title}
              onClick={() => openConversation(conversation.id)}
            >
              <span class="title" dir="auto">
                {conversation.title || "Untitled"}
              </span>
              <Badge kind={badgeOf(conversation)} />
            </button>
          </li>
        ))}
      </ul>
    </nav>
  );
}

function Badge({ kind }: { kind: "waiting" | "working" | undefined }) {
  if (kind === "waiting") return <span class="waiting-badge">Needs you</span>;
  if (kind === "working") return <span class="working-dot" role="img" aria-label="Working" />;
  return null;
}

function WorkspacePicker({ state, workbench }: { state: State; workbench: Workbench }) {
  const menu = useRef<HTMLDivElement>(null);
  const { workspaces, workspaceId, isOwner } = state;
  const current = workspaces.find(({ id }) => id === workspaceId);
  const close = () => menu.current?.hidePopover();
  return (
    <>
      <button type="button" class="workspace" popovertarget="workspaces" title={current?.path}>
        <Icon name="folder" />
        <span class="title">{current?.name}</span>
        <Icon name="down" />
      </button>
      <div id="workspaces" class="menu" popover="auto" ref={menu}>
        {workspaces.map(({ id, name, path }) => (
          <button
            type="button"
            key={id}
            aria-current={id === workspaceId ? "true" : undefined}
            onClick={() => {
              close();
              if (id !== workspaceId) workbench.selectWorkspace(id);
            }}
          >
            <span class="title">{name}</span>
            <span class="path">{path}</span>
          </button>
        ))}
        {isOwner && <FolderForm workbench={workbench} onDone={close} />}
      </div>
    </>
  );
}
