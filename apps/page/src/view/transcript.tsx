// The open conversation from top to bottom. It follows what is new, unless the person has scrolled up to read.
import { useLayoutEffect, useMemo, useRef, useState } from "preact/hooks";
import { AppsPlace } from "../apps/app-view.tsx";
import { Icon } from "../cards/icons.tsx";
import { requestsHere } from "../model/requests.ts";
import { notYetThere } from "../model/sending.ts";
import type { State } from "../model/state.ts";
import { forPeople } from "../model/transcript.ts";
import type { Workbench } from "../model/workbench.ts";
import type { Message } from "../server/shapes.ts";
import { Ending, Working } from "./ending.tsx";
import { MessageView, UserMessage } from "./message.tsx";
import { usePartWindow } from "./part-window.ts";
import { Spoken } from "./spoken.tsx";

const AT_END_PX = 60;

interface Props {
  state: State;
  workbench: Workbench;
  openModels: () => void;
}

/** One for each conversation. */
export function Transcript({ state, workbench, openModels }: Props) {
  const { phase, workspaceId, conversationId, hasEarlier, busy } = state;
  const messages = useMemo(() => forPeople(state.messages), [state.messages]);
  const sending = state.sending.filter((one) => one.conversationId === conversationId);
  const scroller = useRef<HTMLDivElement>(null);
  const content = useRef<HTMLElement>(null);
  const isFollowing = useRef(true);
  const lastTop = useRef(0);
  /** How far from the end the person was before earlier messages came in above. */
  const heldFromEnd = useRef<number | undefined>(undefined);
  const [isAway, setAway] = useState(false);
  const { shown, isCut, grow } = usePartWindow(messages, isFollowing.current);

  const toEnd = () => {
    scroller.current?.scrollTo({ top: scroller.current.scrollHeight });
  };
  useLayoutEffect(() => {
    isFollowing.current = true;
    toEnd();
  }, [sending.at(-1)?.id]);
  useLayoutEffect(() => {
    if (!content.current || !scroller.current) return;
    const watcher = new ResizeObserver(() => isFollowing.current && toEnd());
    watcher.observe(content.current);
    watcher.observe(scroller.current);
    return () => watcher.disconnect();
  }, []);
  useLayoutEffect(() => {
    if (!scroller.current || heldFromEnd.current === undefined) return;
    scroller.current.scrollTop = scroller.current.scrollHeight - heldFromEnd.current;
    heldFromEnd.current = undefined;
  }, [shown[0]?.id, shown[0]?.parts.length]);

  const noteScroll = () => {
    if (!scroller.current) return;
    const { scrollHeight, scrollTop, clientHeight } = scroller.current;
    const isAtEnd = scrollHeight - scrollTop - clientHeight < AT_END_PX;
    // New text also moves the end away; only scrolling up means that the person has stopped following.
    isFollowing.current = isAtEnd || (isFollowing.current && scrollTop >= lastTop.current);
    lastTop.current = scrollTop;
    setAway(!isFollowing.current);
  };
  /** Whoever opens a step wants to read it, not to be taken to the end that it has moved away. */
  const stayAtOpened = ({ target }: MouseEvent) => {
    if (target instanceof Element && target.closest("[aria-expanded]")) isFollowing.current = false;
  };
  const goBack = () => {
    if (!scroller.current) return;
    isFollowing.current = false;
    heldFromEnd.current = scroller.current.scrollHeight - scroller.current.scrollTop;
    if (isCut) grow();
    else void workbench.conversations.showEarlierMessages();
  };

  const { address } = workbench.connection;
  const apps = useMemo(
    () =>
      address && {
        place: { address, workspaceId, conversationId },
        openLink: (url: string) => workbench.openLink(url),
      },
    [address?.baseUrl, address?.token, workspaceId, conversationId],
  );
  const isWaiting = requestsHere([...state.permissions, ...state.questions], state).length > 0;
  const isBusy = phase.name === "ready" && busy.has(conversationId) && !isWaiting;
  const isWorking = sending.length > 0 || isBusy;
  const answer = messages.findLast(({ role }) => role === "assistant");
  const isStandingStill = answer !== undefined && answer.id === state.standstill && !busy.has(conversationId);
  return (
    <div class="transcript" ref={scroller} onScroll={noteScroll} data-session-surface-id={conversationId}>
      <section class="column" ref={content} aria-label="Conversation" onClickCapture={stayAtOpened}>
        {(isCut || hasEarlier) && (
          <button type="button" class="earlier" onClick={goBack}>
            Show earlier messages
          </button>
        )}
        <AppsPlace.Provider value={apps}>
          {shown.map((message) => (
            <Entry key={message.id} message={message} isOver={isStandingStill || message.id !== answer?.id} />
          ))}
        </AppsPlace.Provider>
        {notYetThere(sending, state.messages).map(({ id, text, files }) => (
          <UserMessage key={id} text={text} files={files} />
        ))}
        {isWorking && <Working retry={busy.get(conversationId)} />}
        {!isWorking && !isWaiting && (
          <Ending
            state={state}
            workbench={workbench}
            openModels={openModels}
            isStandingStill={isStandingStill}
          />
        )}
      </section>
      <Spoken messages={messages} isNew={state.hasBegunHere} />
      {isAway && (
        <button type="button" class="to-end" aria-label="Go to the newest message" onClick={toEnd}>
          <Icon name="down" />
        </button>
      )}
    </div>
  );
}

function Entry({ message, isOver }: { message: Message; isOver: boolean }) {
  return useMemo(() => <MessageView message={message} isOver={isOver} />, [message, isOver]);
}
