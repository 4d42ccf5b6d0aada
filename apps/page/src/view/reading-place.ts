// Keeps the person's place in a conversation. At the end, they follow what is new. Elsewhere, the message in sight
// stays where it is while others come in above. The place is found again after a look at another conversation.
import type { RefObject } from "preact";
import { useLayoutEffect, useRef, useState } from "preact/hooks";

const AT_END_PX = 60;
/** Least height of a piece of text that counts as in sight. */
const IN_SIGHT_PX = 20;
/** Distance from the beginning at which earlier messages are read. */
const NEAR_BEGINNING_PX = 800;

/** Longest time for earlier messages to arrive. */
const SEARCH_MS = 10_000;
/** Longest time in which the person sees nothing rather than wrong places. */
const HIDDEN_MS = 1_000;
/** Number of frames that the browser needs to lay out the messages anew in a view of another size. */
const SETTLING_FRAMES = 4;

interface Place {
  messageId: string;
  /** The piece of text in sight, as those out of sight have no certain size. Undefined at a step, or at a prompt. */
  piece: { part: string; index: number } | undefined;
  /** Distance from the top of the view to the piece, else to the end of the message: further parts may come in above. */
  at: number;
}

/** Places in conversations that were left above their end. */
const left = new Map<string, Place>();

/** Pixels of the conversation above the view, below it, and in all. */
interface Sight {
  above: number;
  below: number;
  all: number;
  /** Size of the view. */
  size: string;
}

interface Options {
  conversationId: string;
  /** Changes when something comes in above. */
  beginning: string;
  /** The person's latest message on its way. They want to see its answer. */
  sent: string | undefined;
  /** Whether the person follows what is new. Kept up to date here. */
  isFollowing: { current: boolean };
  /** Reads earlier messages. Undefined if the conversation is there from its beginning. */
  showEarlier: (() => void) | undefined;
  /** Whether earlier messages can be read now. */
  isConnected: boolean;
}

export interface ReadingPlace {
  scroller: RefObject<HTMLDivElement | null>;
  content: RefObject<HTMLElement | null>;
  /** Whether the end is out of sight. */
  isAway: boolean;
  /** Whether the old place is still looked for. Until then, wrong ones would be seen. */
  isSeeking: boolean;
  toEnd(): void;
  /** Keeps the view where it is when new text arrives at the end. */
  stay(): void;
  onScroll(): void;
  onWheel(): void;
}

/** Finds and keeps the place. The component must be made anew for each conversation. */
export function useReadingPlace(options: Options): ReadingPlace {
  const { conversationId, beginning, sent, isFollowing, showEarlier, isConnected } = options;
  const scroller = useRef<HTMLDivElement>(null);
  const content = useRef<HTMLElement>(null);
  const seen = useRef<Sight>({ above: 0, below: 0, all: 0, size: "" });
  const place = useRef<Place | undefined>(left.get(conversationId));
  /** End of the search for the old place. Until then, movements are not the person's. */
  const seeksUntil = useRef(place.current ? performance.now() + SEARCH_MS : 0);
  const [isAway, setAway] = useState(() => {
    isFollowing.current = place.current === undefined;
    return !isFollowing.current;
  });

  /** True if the view was last moved by a search or an opened step, and not by the person. */
  const isMovedByPage = useRef(false);
  const [isSeeking, setSeeking] = useState(place.current !== undefined);
  useLayoutEffect(() => {
    if (!isSeeking) return;
    const timer = setTimeout(() => setSeeking(false), HIDDEN_MS);
    return () => clearTimeout(timer);
  }, [isSeeking]);
  /** Goes to the old place until it stays there for some frames: what is near it moves when it is measured. */
  const arrive = (frames: number, end = performance.now() + HIDDEN_MS) => {
    if (scroller.current && place.current && frames > 0 && performance.now() < end) {
      const { scrollTop } = scroller.current;
      const isDrawn = goTo(scroller.current, place.current) === "there";
      const isStill = isDrawn && Math.abs(scroller.current.scrollTop - scrollTop) < 1;
      requestAnimationFrame(() => arrive(isStill ? frames - 1 : SETTLING_FRAMES, end));
      return;
    }
    seeksUntil.current = 0;
    setSeeking(false);
  };
  const toEnd = () => {
    scroller.current?.scrollTo({ top: scroller.current.scrollHeight });
  };
  const follow = () => {
    isFollowing.current = true;
    place.current = undefined;
    seeksUntil.current = 0;
    setSeeking(false);
    toEnd();
  };
  const stay = () => {
    isMovedByPage.current = true;
    isFollowing.current = false;
    place.current = scroller.current ? placeIn(scroller.current) : undefined;
  };
  const isNew = useRef(true);
  useLayoutEffect(() => {
    if (isFollowing.current || (sent !== undefined && !isNew.current)) follow();
    isNew.current = false;
  }, [sent]);

  /**
   * Reads earlier messages if the present ones don't fill the view: without a scroll bar, the person could not ask for
   * more.
   */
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
      const now = sightOf(shown);
      // Whoever is at work in an App stays there once the end is out of sight, until they come down to it.
      const isHeld = isAtApp(shown);
      const isLeftBehind = isHeld && now.below >= AT_END_PX;
      // Compare the places now: the person may have scrolled already, with the event still to come.
      if (isLeftBehind || hasScrolledUp(seen.current, now)) isFollowing.current = false;
      if (isFollowing.current && !isHeld) toEnd();
      else keepPlace(shown);
      look(shown);
      fill.current();
    });
    watcher.observe(content.current);
    watcher.observe(shown);
    return () => {
      watcher.disconnect();
      // Look once more, as the event of the last scrolling may still be to come.
      look(shown);
      if (place.current) left.set(conversationId, place.current);
      else left.delete(conversationId);
    };
  }, []);
  useLayoutEffect(() => {
    if (!scroller.current || !place.current || isFollowing.current || !beginning) return;
    if (goTo(scroller.current, place.current)) arrive(isSeeking ? SETTLING_FRAMES : 0);
    else if (showEarlier) showEarlier();
    else follow();
  }, [beginning]);

  /** Number of frames until the messages are laid out anew in a view of another size. */
  const settling = useRef(0);
  const settle = (frames: number) => {
    settling.current = frames;
    if (frames > 0) requestAnimationFrame(() => settle(frames - 1));
  };
  /**
   * Goes back to the message that was in sight if another size of the view takes it away. The browser measures the
   * messages near the view anew only afterwards, which moves it again.
   */
  const keepPlace = (shown: HTMLElement) => {
    const { size, below, all } = sightOf(shown);
    const isMoving = size !== seen.current.size || (settling.current > 0 && all !== seen.current.all);
    // With more room, the end may be in sight, and the person follows again.
    if (isMoving && below >= AT_END_PX) settle(SETTLING_FRAMES);
    const { current } = place;
    if (settling.current > 0 && current && placeIn(shown)?.messageId !== current.messageId)
      goTo(shown, current);
  };
  const look = (shown: HTMLElement) => {
    const before = seen.current;
    const now = sightOf(shown);
    seen.current = now;
    if (settling.current > 0 || performance.now() < seeksUntil.current) return;
    const isAtEnd = now.below < AT_END_PX;
    if (hasScrolledUp(before, now)) isFollowing.current = false;
    // Follow only if the person has come down to the end. A search begins there, and must not be taken back to it.
    const hasComeDown = before.below >= AT_END_PX || (!isMovedByPage.current && now.above > before.above);
    if (isAtEnd && hasComeDown) isFollowing.current = true;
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
  const onWheel = () => {
    isMovedByPage.current = false;
  };
  return { scroller, content, isAway, isSeeking, toEnd: follow, stay, onScroll, onWheel };
}

/** Whether the person writes in an App, or has done so last. */
export const isInApp = () => document.activeElement?.matches(".transcript iframe") === true;

/** Whether following new text would move away an App that the person is using. */
const isAtApp = (scroller: HTMLElement) =>
  isInApp() &&
  Number(document.activeElement?.getBoundingClientRect().bottom) > scroller.getBoundingClientRect().top;

/**
 * Whether the person has scrolled up. The view is also moved by text that goes away at the end, and by another size of
 * the window.
 */
function hasScrolledUp(before: Sight, now: Sight): boolean {
  return now.above < before.above && now.all >= before.all && now.size === before.size;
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
  // Halve the range to find the first visible message without measuring all of them.
  const messages = scroller.querySelectorAll<HTMLElement>("[data-message]");
  let [from, to] = [0, messages.length - 1];
  while (from < to) {
    const middle = (from + to) >> 1;
    if ((messages[middle]?.getBoundingClientRect().bottom ?? 0) > top) to = middle;
    else from = middle + 1;
  }
  const first = messages[from];
  const messageId = first?.dataset.message;
  if (!first || !messageId) return undefined;
  for (const text of first.querySelectorAll<HTMLElement>("[data-part]")) {
    const boxes = piecesOf(text).map((piece) => piece.getBoundingClientRect());
    const index = boxes.findIndex(({ bottom }) => bottom - top > IN_SIGHT_PX);
    const box = boxes[index];
    if (box) return { messageId, piece: { part: text.dataset.part ?? "", index }, at: box.top - top };
  }
  return { messageId, piece: undefined, at: first.getBoundingClientRect().bottom - top };
}

/** Returns "near" as long as the piece isn't drawn, and undefined if the message isn't on the page. */
function goTo(scroller: HTMLElement, { messageId, piece, at }: Place): "there" | "near" | undefined {
  const message = scroller.querySelector(`[data-message="${CSS.escape(messageId)}"]`);
  if (!message) return undefined;
  const { top } = scroller.getBoundingClientRect();
  const text = piece && message.querySelector(`[data-part="${CSS.escape(piece.part)}"]`);
  const inSight = text && piecesOf(text)[piece.index]?.getBoundingClientRect();
  // Keep the end of the piece in sight. It may be longer than estimated, which shows only there.
  if (inSight) scroller.scrollTop += Math.min(inSight.top - at, inSight.bottom - IN_SIGHT_PX) - top;
  else if (!piece) scroller.scrollTop += message.getBoundingClientRect().bottom - at - top;
  return piece && !inSight ? "near" : "there";
}

/** The pieces of a text that are laid out one by one, once they come near the view. */
const piecesOf = (text: Element) => [...text.querySelectorAll(".piece, .runs > span")];
