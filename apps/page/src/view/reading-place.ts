// Where the person is in a conversation: at its end, which they then follow, or at a message that stays where it is while
// others come in above. It is found again after a look at another conversation.
import type { RefObject } from "preact";
import { useLayoutEffect, useRef, useState } from "preact/hooks";

const AT_END_PX = 60;
/** So far from the beginning the earlier messages are read already. */
const NEAR_BEGINNING_PX = 800;

/** As long as earlier messages may take to come. */
const SEARCH_MS = 10_000;

interface Place {
  messageId: string;
  /** From the top of what is shown to the message's end: parts that come back to it stand above. */
  below: number;
}

/** Of conversations that were left somewhere above their end. */
const left = new Map<string, Place>();

interface Options {
  conversationId: string;
  /** Changes when something comes in above. */
  beginning: string;
  /** The person's last message that is on its way: they want to see its answer. */
  sent: string | undefined;
  /** Whether the person sees what is new; kept up to date here. */
  isFollowing: { current: boolean };
  /** Nothing when the conversation stands there from its beginning. */
  showEarlier: (() => void) | undefined;
}

export interface ReadingPlace {
  scroller: RefObject<HTMLDivElement | null>;
  content: RefObject<HTMLElement | null>;
  /** The end is out of sight. */
  isAway: boolean;
  toEnd(): void;
  /** From now on new words at the end don't take the person there. */
  stay(): void;
  onScroll(): void;
}

/** For a component that is made anew for each conversation. */
export function useReadingPlace(options: Options): ReadingPlace {
  const { conversationId, beginning, sent, isFollowing, showEarlier } = options;
  const scroller = useRef<HTMLDivElement>(null);
  const content = useRef<HTMLElement>(null);
  const lastTop = useRef(0);
  const place = useRef<Place | undefined>(left.get(conversationId));
  /** Until then the place is being looked for, and what moves is not the person's doing. */
  const seeksUntil = useRef(place.current ? performance.now() + SEARCH_MS : 0);
  const [isAway, setAway] = useState(() => {
    isFollowing.current = place.current === undefined;
    return !isFollowing.current;
  });

  const toEnd = () => {
    scroller.current?.scrollTo({ top: scroller.current.scrollHeight });
  };
  const follow = () => {
    isFollowing.current = true;
    place.current = undefined;
    seeksUntil.current = 0;
    toEnd();
  };
  const stay = () => {
    isFollowing.current = false;
    place.current = scroller.current ? placeIn(scroller.current) : undefined;
  };
  const isNew = useRef(true);
  useLayoutEffect(() => {
    if (isFollowing.current || (sent !== undefined && !isNew.current)) follow();
    isNew.current = false;
  }, [sent]);
  useLayoutEffect(() => {
    const shown = scroller.current;
    if (!content.current || !shown) return;
    const watcher = new ResizeObserver(() => isFollowing.current && toEnd());
    watcher.observe(content.current);
    watcher.observe(shown);
    return () => {
      watcher.disconnect();
      // The event of the last movement may still be to come.
      notePlace(shown);
      if (place.current) left.set(conversationId, place.current);
      else left.delete(conversationId);
    };
  }, []);
  useLayoutEffect(() => {
    if (!scroller.current || !place.current || isFollowing.current || !beginning) return;
    if (goTo(scroller.current, place.current)) seeksUntil.current = 0;
    else if (showEarlier) showEarlier();
    else follow();
  }, [beginning]);

  const notePlace = (shown: HTMLElement) => {
    if (performance.now() < seeksUntil.current) return;
    const { scrollHeight, scrollTop, clientHeight } = shown;
    const isAtEnd = scrollHeight - scrollTop - clientHeight < AT_END_PX;
    // New text also moves the end away; only scrolling up means that the person has stopped following.
    isFollowing.current = isAtEnd || (isFollowing.current && scrollTop >= lastTop.current);
    place.current = isFollowing.current ? undefined : placeIn(shown);
  };
  const onScroll = () => {
    if (!scroller.current) return;
    const { scrollTop } = scroller.current;
    const goesUp = scrollTop < lastTop.current;
    notePlace(scroller.current);
    lastTop.current = scrollTop;
    setAway(!isFollowing.current);
    if (goesUp && !isFollowing.current && scrollTop < NEAR_BEGINNING_PX) showEarlier?.();
  };
  return { scroller, content, isAway, toEnd, stay, onScroll };
}

function placeIn(scroller: HTMLElement): Place | undefined {
  const { top } = scroller.getBoundingClientRect();
  // Halving the way finds the first message in sight without measuring all of them.
  const messages = scroller.querySelectorAll<HTMLElement>("[data-message]");
  let [from, to] = [0, messages.length - 1];
  while (from < to) {
    const middle = (from + to) >> 1;
    if ((messages[middle]?.getBoundingClientRect().bottom ?? 0) > top) to = middle;
    else from = middle + 1;
  }
  const first = messages[from];
  const messageId = first?.dataset.message;
  return first && messageId ? { messageId, below: first.getBoundingClientRect().bottom - top } : undefined;
}

function goTo(scroller: HTMLElement, { messageId, below }: Place): boolean {
  const message = scroller.querySelector(`[data-message="${CSS.escape(messageId)}"]`);
  if (!message) return false;
  scroller.scrollTop += message.getBoundingClientRect().bottom - scroller.getBoundingClientRect().top - below;
  return true;
}
