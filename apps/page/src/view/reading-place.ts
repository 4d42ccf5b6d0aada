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

/** How much of the conversation is above what is shown, how much below it, and how much there is. */
interface Sight {
  above: number;
  below: number;
  all: number;
  /** Of the place that shows it. */
  size: string;
}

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
  /** Earlier messages can be had. */
  isConnected: boolean;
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
  const { conversationId, beginning, sent, isFollowing, showEarlier, isConnected } = options;
  const scroller = useRef<HTMLDivElement>(null);
  const content = useRef<HTMLElement>(null);
  const seen = useRef<Sight>({ above: 0, below: 0, all: 0, size: "" });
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

  /** A part that doesn't fill the view can't be scrolled, which is how more of it comes. */
  const fill = useRef(() => {});
  const filledAt = useRef("");
  fill.current = () => {
    const { scrollHeight = 0, clientHeight = 0 } = scroller.current ?? {};
    if (!isConnected || !beginning || scrollHeight > clientHeight || filledAt.current === beginning) return;
    filledAt.current = beginning;
    showEarlier?.();
  };
  useLayoutEffect(() => fill.current(), [beginning, isConnected]);

  useLayoutEffect(() => {
    const shown = scroller.current;
    if (!content.current || !shown) return;
    const watcher = new ResizeObserver(() => {
      if (isFollowing.current) toEnd();
      look(shown);
      fill.current();
    });
    watcher.observe(content.current);
    watcher.observe(shown);
    return () => {
      watcher.disconnect();
      // The event of the last movement may still be to come.
      look(shown);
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

  const look = (shown: HTMLElement) => {
    const before = seen.current;
    const now = sightOf(shown);
    seen.current = now;
    if (performance.now() < seeksUntil.current) return;
    const isAtEnd = now.below < AT_END_PX;
    // New text moves the end away, too, and another size of the window everything.
    const hasScrolledUp = now.above < before.above && now.all >= before.all && now.size === before.size;
    if (hasScrolledUp && !isAtEnd) isFollowing.current = false;
    // It must have been out of sight: a search begins at the end, and is not to be led back there.
    if (isAtEnd && before.below >= AT_END_PX) isFollowing.current = true;
    place.current = isFollowing.current ? undefined : placeIn(shown);
    setAway(!isFollowing.current && !isAtEnd);
  };
  const onScroll = () => {
    if (!scroller.current) return;
    const { above } = seen.current;
    look(scroller.current);
    const { scrollTop } = scroller.current;
    if (scrollTop < above && !isFollowing.current && scrollTop < NEAR_BEGINNING_PX) showEarlier?.();
  };
  return { scroller, content, isAway, toEnd: follow, stay, onScroll };
}

function sightOf({ scrollTop, scrollHeight, clientWidth, clientHeight }: HTMLElement): Sight {
  return {
    above: scrollTop,
    below: scrollHeight - scrollTop - clientHeight,
    all: scrollHeight,
    size: `${clientWidth} ${clientHeight}`,
  };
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
