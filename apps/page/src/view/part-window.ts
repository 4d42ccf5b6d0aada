// Limits how much of a long conversation is in the page. Thousands of parts at once would make every change slow.
import { useRef, useState } from "preact/hooks";
import { withoutFirstParts } from "../model/transcript.ts";
import type { Message } from "../server/shapes.ts";

/** The page holds between one and two times this number of parts, so that the beginning seldom moves. */
const STEP = 300;

export interface PartWindow {
  shown: readonly Message[];
  isCut: boolean;
  grow: () => void;
  /** Draws the message and all that came after it. */
  include: (messageId: string) => void;
}

/** Chooses the parts to draw. While the person reads, `isMovable` is false and nothing disappears at the beginning. */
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
    include: (messageId) => {
      const before = messages.slice(
        0,
        messages.findIndex(({ id }) => id === messageId),
      );
      const parts = before.reduce((sum, message) => sum + message.parts.length, 0);
      if (parts >= hidden.current) return;
      hidden.current = Math.floor(parts / STEP) * STEP;
      redraw((count) => count + 1);
    },
  };
}
