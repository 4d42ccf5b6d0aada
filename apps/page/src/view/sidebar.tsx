// Workspaces and conversations.
import { useLayoutEffect, useRef, useState } from "preact/hooks";
import { RunningAutomation } from "../cards/automations.tsx";
import { ignoreRepeatedClick, returnToComposer } from "../cards/card.tsx";
import { Icon } from "../cards/icons.tsx";
import type { State } from "../model/state.ts";
import type { Workbench } from "../model/workbench.ts";
import type { Conversation } from "../server/shapes.ts";
import { Badge } from "./badge.tsx";
import { WorkspacePicker } from "./workspace-picker.tsx";

interface Props {
  state: State;
  workbench: Workbench;
  /** An empty id stands for a new one. */
  openConversation: (id: string) => void;
  openSettings: () => void;
}

export function Sidebar({ state, workbench, openConversation, openSettings }: Props) {
  const { conversations, conversationId, busy, permissions, questions } = state;
  const [named, setNamed] = useState("");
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
            {named === conversation.id ? (
              <TitleField
                title={conversation.title}
                done={(title) => {
                  setNamed("");
                  if (title) void workbench.renameConversation(conversation.id, title);
                }}
              />
            ) : (
              <>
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
                <ConversationMenu
                  conversation={conversation}
                  workbench={workbench}
                  rename={() => setNamed(conversation.id)}
                />
              </>
            )}
          </li>
        ))}
        {state.hasOlderConversations && (
          <li>
            <button type="button" onClick={() => void workbench.showOlderConversations()}>
              Show older conversations
            </button>
          </li>
        )}
      </ul>
      <button type="button" class="open-settings" onClick={openSettings} title="Ctrl+,">
        <Icon name="settings" /> Settings
      </button>
    </nav>
  );
}

interface MenuProps {
  conversation: Conversation;
  workbench: Workbench;
  rename: () => void;
}

function ConversationMenu({ conversation: { id, title }, workbench, rename }: MenuProps) {
  const menu = useRef<HTMLDivElement>(null);
  const [isOpen, setOpen] = useState(false);
  const [isSure, setSure] = useState(false);
  const open = (event: MouseEvent & { currentTarget: HTMLElement }) => {
    setOpen(true);
    setSure(false);
    menu.current?.showPopover({ source: event.currentTarget });
  };
  // What it holds comes after it has opened.
  useLayoutEffect(() => {
    if (isOpen) menu.current?.querySelector("button")?.focus();
  }, [isOpen]);
  const choose = (act: () => void) => () => {
    menu.current?.hidePopover();
    act();
  };
  const remove = () => {
    void workbench.removeConversation(id);
    returnToComposer();
  };
  return (
    <>
      <button type="button" class="more" aria-label={`More for ${title || "Untitled"}`} onClick={open}>
        <Icon name="more" />
      </button>
      <div
        class="menu small-menu"
        popover="auto"
        ref={menu}
        onToggle={(event) => setOpen(event.newState === "open")}
        // A double click on "Delete …" is no yes.
        onClickCapture={ignoreRepeatedClick}
      >
        {isOpen && (
          <>
            <button type="button" onClick={choose(rename)}>
              Rename
            </button>
            {isSure ? (
              <button type="button" class="bad" onClick={choose(remove)}>
                Delete for good
              </button>
            ) : (
              <button type="button" onClick={() => setSure(true)}>
                Delete …
              </button>
            )}
          </>
        )}
      </div>
    </>
  );
}

function TitleField({ title, done }: { title: string; done: (title: string) => void }) {
  const field = useRef<HTMLInputElement>(null);
  const isOver = useRef(false);
  useLayoutEffect(() => field.current?.select(), []);
  const finish = (text: string) => {
    // Removing the field fires "blur", which would finish a second time.
    if (isOver.current) return;
    isOver.current = true;
    done(text.trim() === title ? "" : text.trim());
  };
  return (
    <input
      class="title-field"
      defaultValue={title}
      aria-label="Title"
      dir="auto"
      ref={field}
      onBlur={({ currentTarget }) => finish(currentTarget.value)}
      onKeyDown={(event) => {
        if (event.isComposing) return;
        if (event.key !== "Enter" && event.key !== "Escape") return;
        event.stopPropagation();
        finish(event.key === "Enter" ? event.currentTarget.value : title);
        returnToComposer();
      }}
    />
  );
}
