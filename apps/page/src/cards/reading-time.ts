// Gives the person time to read what they are asked. A click or an Enter just after a question has appeared, or has
// moved under the pointer, was meant for what was there before.
import type { RefObject } from "preact";
import { useLayoutEffect } from "preact/hooks";

const READ_MS = 600;
const LOOK_MS = 100;
/** Marks a question that takes no answer yet. */
const UNREAD = "data-unread";

/** Call this for an element that asks something and holds the buttons and fields for the answer. */
export function useReadingTime(place: RefObject<HTMLElement | null>): void {
  useLayoutEffect(() => {
    const question = place.current;
    if (!question) return;
    let seenAt = "";
    let since = 0;
    const look = () => {
      const { x, y, width, height } = question.getBoundingClientRect();
      const at = [x, y, width, height].map(Math.round).join();
      if (at !== seenAt) since = performance.now();
      seenAt = at;
      question.toggleAttribute(UNREAD, performance.now() - since < READ_MS);
    };
    const hold = (event: Event) => {
      // Text may be typed at any time.
      const isAnswer = !(event instanceof KeyboardEvent) || event.key === "Enter";
      if (!isAnswer || !event.isTrusted) return;
      // The question may have moved since the last look.
      look();
      if (!question.hasAttribute(UNREAD)) return;
      event.preventDefault();
      event.stopPropagation();
    };
    look();
    const looking = setInterval(look, LOOK_MS);
    for (const type of ["click", "keydown"]) question.addEventListener(type, hold, true);
    return () => clearInterval(looking);
  }, []);
}
