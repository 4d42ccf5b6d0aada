// How much of a long conversation is in the page. Thousands of parts at once would make every change slow.
import { useRef, useState } from "preact/hooks";
import { withoutFirstParts } from "../model/transcript.ts";
import type { Message } from "../server/shapes.ts";

/** The page holds once to twice as many, so that the beginning moves seldom. */
const STEP = 300;

export interface PartWindow {
  shown: readonly Message[];
  isCut: boolean;
  grow: () => void;
}

/** While the person reads (`isMovable` is false) nothing goes away at the beginning. */
export function usePartWindow(messages: readonly Message[], isMovable: boolean): PartWindow {
  const hidden = useRef(0);
  const [, redraw] = useState(0);
  const total = messages.reduce((sum, { parts }) => sum + parts.length, 0);
  if (isMovable) hidden.current = Math.max(0, Math.floor(total / STEP) - 1) * STEP;
  return {
    shown: hidden.current > 0 ? withoutFirstParts(messages, hidden.current) : messages,
    isCut: hidden.current > 0,
    grow: () => {
      hidden.current = Math.max(0, hidden.current - STEP);
      redraw((count) => count + 1);
    },
  };
}
