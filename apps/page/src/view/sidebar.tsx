// The sidebar with workspaces and conversations.
import { SHORTCUTS, shortcutLabel } from "@tidewell/types/shortcuts.ts";
import { useLayoutEffect, useMemo, useRef, useState } from "preact/hooks";
import { RunningAutomation } from "../cards/automations.tsx";
import { returnToComposer } from "../cards/focus.ts";
import { Icon } from "../cards/icons.tsx";
import { SureButton } from "../cards/sure-button.tsx";
import { isOfAutomation } from "../model/automations.ts";
import { clockTime } from "../model/failure-words.ts";
import { withoutSubtasks } from "../model/list-order.ts";
import { openRequests, waitingFor } from "../model/requests.ts";
import type { State } from "../model/state.ts";
import type { Workbench } from "../model/workbench.ts";
import type { Conversation } from "../server/shapes.ts";
import { Badge } from "./badge.tsx";
import { useStillPlaces } from "./still-places.ts";
import { WorkspacePicker } from "./workspace-picker.tsx";

interface Props {
  state: State;
  workbench: Workbench;
  /** Opens a conversation. An empty id begins a new one. */
  openConversation: (id: string) => void;
  openSettings: () => void;
}

/** Draws the sidebar again only if something in it has changed, as each piece of an answer changes the page's state. */
export function Sidebar(props: Props) {
  const { state } = props;
  const shown = [state.conversations, state.conversationId, state.hasOlderConversations, state.automations];
  const requests = openRequests(state).map(({ id }) => id);
  const atWork = new Set([...state.busy.keys(), ...state.sending.map((one) => one.conversationId)]);
  // A message moves its conversation up.
  const marks = [[...atWork].join(), state.sending, requests.join(), state.elsewhere];
  const places = [state.workspaces, state.workspaceId, state.isOwner];
  return useMemo(() => <Content {...props} atWork={atWork} />, [...shown, ...marks, ...places]);
}

interface ContentProps extends Props {
  /** Ids of the conversations in which the agent works, or is about to. */
  atWork: ReadonlySet<string>;
}

function Content({ state, atWork, workbench, openConversation, openSettings }: ContentProps) {
  const { conversations, conversationId } = state;
  /** The conversation whose title the person is changing. */
  const [renaming, setRenaming] = useState("");
  /** The conversation whose row has the focus. */
  const [focused, setFocused] = useState("");
  const waiting = new Set(openRequests(state).flatMap((request) => [...waitingFor(request, conversations)]));
  const listed = workbench.prompts.order.latestFirst(withoutSubtasks(conversations, conversationId));
  const ids = listed.map(({ id }) => id);
  const { places, isHeld, events } = useStillPlaces({
    needing: ids.filter((id) => waiting.has(id)),
    others: ids.filter((id) => !waiting.has(id)),
  });
  const { needing, others } = places;
  const shown = [...needing, ...others];
  const tabStop = [focused, conversationId].find((id) => shown.includes(id)) ?? shown[0];
  const byId = new Map(listed.map((conversation) => [conversation.id, conversation]));
  const row = (id: string) => {
    const conversation = byId.get(id);
    const { title, created } = conversation ?? {};
    return (
      conversation && (
        <Row
          key={id}
          conversation={conversation}
          time={created && isOfAutomation(title) ? clockTime(created) : ""}
          isOpen={id === conversationId}
          badge={waiting.has(id) ? "waiting" : atWork.has(id) ? "working" : undefined}
          isTabStop={id === tabStop}
          setFocused={setFocused}
          isRenaming={renaming === id}
          setRenaming={setRenaming}
          workbench={workbench}
          open={openConversation}
        />
      )
    );
  };
  const list = useRef<HTMLUListElement>(null);
  const isListed = others.includes(conversationId);
  const shouldScroll = useRef(false);
  useLayoutEffect(() => {
    // Don't scroll while the pointer, the focus or an open menu is in the list. An open menu counts as outside for the
    // pointer.
    shouldScroll.current = !list.current?.matches(":is(:hover, :focus-within, :has(:popover-open))");
  }, [conversationId, isListed]);
  useLayoutEffect(() => {
    // While the places are held, a new conversation stands at the end, where it doesn't stay.
    if (!shouldScroll.current || isHeld) return;
    shouldScroll.current = false;
    list.current?.querySelector("[aria-current]")?.scrollIntoView({ block: "nearest" });
  });
  return (
    <nav class="sidebar" id="sidebar" aria-label="Workspaces and conversations" {...events}>
      <WorkspacePicker state={state} workbench={workbench} />
      <button
        type="button"
        class="new"
        onClick={() => openConversation("")}
        title={shortcutLabel(SHORTCUTS.newConversation)}
      >
        <Icon name="plus" /> New conversation
      </button>
      <RunningAutomation state={state} workbench={workbench} />
      {/* Keep these in sight, however far the others are scrolled. */}
      {needing.length > 0 && (
        <ul class="conversations needing" aria-label="They need you" onKeyDown={leadThroughRows}>
          {needing.map(row)}
        </ul>
      )}
      <ul class="conversations" ref={list} onKeyDown={leadThroughRows}>
        {others.map(row)}
        {state.hasOlderConversations && (
          <li>
            <button
              type="button"
              tabIndex={tabStop ? -1 : 0}
              onClick={() => void workbench.conversations.showOlder()}
            >
              Show older conversations
            </button>
          </li>
        )}
      </ul>
      <button
        type="button"
        class="open-settings"
        onClick={openSettings}
        title={shortcutLabel(SHORTCUTS.settings)}
      >
        <Icon name="settings" /> Settings
      </button>
    </nav>
  );
}

/** All conversations are one stop for Tab: the arrow keys lead up and down, and to the three dots and back. */
function leadThroughRows(event: KeyboardEvent & { currentTarget: Element }): void {
  const { currentTarget, key, target } = event;
  // Menus and the title that is being written have their own use for these keys.
  if (!(target instanceof HTMLElement) || !target.matches("li > button")) return;
  const rows = [...(currentTarget.closest("nav")?.querySelectorAll(".conversations > li") ?? [])];
  const at = rows.findIndex((row) => row.contains(target));
  const first = (row: Element | undefined) => row?.querySelector<HTMLElement>(":scope > button");
  const next = {
    ArrowUp: () => first(rows[at - 1]),
    ArrowDown: () => first(rows[at + 1]),
    Home: () => first(rows[0]),
    End: () => first(rows.at(-1)),
    ArrowLeft: () => first(rows[at]),
    ArrowRight: () => rows[at]?.querySelector<HTMLElement>(":scope > .more"),
  }[key];
  if (!next) return;
  event.preventDefault();
  next()?.focus();
}

interface RowProps {
  conversation: Conversation;
  /** Tells the runs of an Automation apart, as they all have its title. */
  time: string;
  isOpen: boolean;
  /** Whether the Tab key leads to this row. */
  isTabStop: boolean;
  setFocused: (id: string) => void;
  badge: "waiting" | "working" | undefined;
  /** Whether the person is changing the title. */
  isRenaming: boolean;
  /** Sets the conversation whose title is being changed. */
  setRenaming: (id: string) => void;
  workbench: Workbench;
  open: (id: string) => void;
}

function Row(props: RowProps) {
  const { conversation, time, isOpen, isTabStop, badge, isRenaming, workbench, open } = props;
  const { setFocused, setRenaming } = props;
  const { id, title } = conversation;
  const rename = (title: string) => {
    setRenaming("");
    if (title) void workbench.conversations.rename(id, title);
  };
  return useMemo(
    () => (
      <li onFocusIn={() => setFocused(id)} onFocusOut={() => setFocused("")}>
        {isRenaming ? (
          <TitleField title={title} done={rename} />
        ) : (
          <>
            <button
              type="button"
              tabIndex={isTabStop ? 0 : -1}
              aria-current={isOpen ? "true" : undefined}
              title={title}
              onClick={() => open(id)}
            >
              <span class="title" dir="auto">
                {title || "Untitled"}
              </span>
              <Badge kind={badge} />
              {time && <span class="time">{time}</span>}
            </button>
            <ConversationMenu
              conversation={conversation}
              workbench={workbench}
              rename={() => setRenaming(id)}
            />
          </>
        )}
      </li>
    ),
    [conversation, time, isOpen, isTabStop, badge, isRenaming],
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
  const [changed, setChanged] = useState<string[]>([]);
  const open = (event: MouseEvent & { currentTarget: HTMLElement }) => {
    setOpen(true);
    setSure(false);
    menu.current?.showPopover({ source: event.currentTarget });
  };
  // Wait until the menu is open, as its buttons are drawn only then.
  useLayoutEffect(() => {
    if (isOpen) menu.current?.querySelector("button")?.focus();
  }, [isOpen]);
  const choose = (act: () => void) => () => {
    menu.current?.hidePopover();
    act();
  };
  const askToRemove = async () => {
    setChanged(await workbench.conversations.changedCopies(id));
    setSure(true);
  };
  const remove = () => {
    void workbench.conversations.remove(id);
    returnToComposer();
  };
  return (
    <>
      <button
        type="button"
        class="more"
        tabIndex={-1}
        aria-label={`More for ${title || "Untitled"}`}
        onClick={open}
      >
        <Icon name="more" />
      </button>
      <div
        class="menu small-menu"
        popover="auto"
        ref={menu}
        onToggle={(event) => setOpen(event.newState === "open")}
      >
        {isOpen && (
          <>
            <button type="button" onClick={choose(rename)}>
              Rename
            </button>
            {isSure ? (
              <>
                {changed.length > 0 && (
                  <p class="path stays">
                    What the agent has changed in copies of attached files stays in {changed.join(", ")}
                  </p>
                )}
                <SureButton label="Delete for good" act={choose(remove)} />
              </>
            ) : (
              <button type="button" onClick={askToRemove}>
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
      autocomplete="off"
      aria-label="Title"
      dir="auto"
      ref={field}
      // The field stays the active one while another program's window is in front: the person types on afterwards.
      onBlur={({ currentTarget }) => document.activeElement !== currentTarget && finish(currentTarget.value)}
      onKeyDown={(event) => {
        if (event.isComposing) return;
        if (event.key !== "Enter" && event.key !== "Escape") return;
        event.stopPropagation();
        // Otherwise the message field, which gets the focus next, would take the key as well.
        event.preventDefault();
        finish(event.key === "Enter" ? event.currentTarget.value : title);
        returnToComposer();
      }}
    />
  );
}
