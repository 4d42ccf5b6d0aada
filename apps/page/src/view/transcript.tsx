// The open conversation from top to bottom. It follows what is new, unless the person has scrolled up to read.
import { useLayoutEffect, useMemo, useRef, useState } from "preact/hooks";
import type { State } from "../model/state.ts";
import type { Message } from "../server/shapes.ts";
import { Icon } from "./icons.tsx";
import { MessageView, UserMessage } from "./message.tsx";
import { usePartWindow } from "./part-window.ts";

const AT_END_PX = 60;

interface Props {
  state: State;
  showEarlier: () => Promise<void>;
}

/** One for each conversation. */
export function Transcript({ state, showEarlier }: Props) {
  const { phase, conversationId, messages, hasEarlier, sending, busy, permissions, questions } = state;
  const scroller = useRef<HTMLDivElement>(null);
  const content = useRef<HTMLDivElement>(null);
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
  }, [sending !== undefined]);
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
    // What grows below moves the end away; only the person goes up.
    isFollowing.current = isAtEnd || (isFollowing.current && scrollTop >= lastTop.current);
    lastTop.current = scrollTop;
    setAway(!isFollowing.current);
  };
  const goBack = () => {
    if (!scroller.current) return;
    isFollowing.current = false;
    heldFromEnd.current = scroller.current.scrollHeight - scroller.current.scrollTop;
    if (isCut) grow();
    else void showEarlier();
  };

  const isWaiting = [...permissions, ...questions].some((one) => one.conversationId === conversationId);
  const isBusy = phase.name === "ready" && busy.has(conversationId) && !isWaiting;
  const isWorking = sending !== undefined || isBusy;
  return (
    <div class="transcript" ref={scroller} onScroll={noteScroll} data-session-surface-id={conversationId}>
      <div class="column" ref={content} role="log" aria-label="Conversation">
        {(isCut || hasEarlier) && (
          <button type="button" class="earlier" onClick={goBack}>
            Show earlier messages
          </button>
        )}
        {shown.map((message) => (
          <Entry key={message.id} message={message} />
        ))}
        {sending?.conversationId === conversationId && <UserMessage text={sending.text} />}
        {isWorking && (
          <p class="working">
            <span class="working-dot" aria-hidden="true" /> Working
          </p>
        )}
      </div>
      {isAway && (
        <button type="button" class="to-end" aria-label="Go to the newest message" onClick={toEnd}>
          <Icon name="down" />
        </button>
      )}
    </div>
  );
}

function Entry({ message }: { message: Message }) {
  return useMemo(() => <MessageView message={message} />, [message]);
}
