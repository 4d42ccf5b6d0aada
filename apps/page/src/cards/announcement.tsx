// Tells screen readers what a card asks, as one text. As a live region, the card would be read piece by piece in any
// order, the buttons before the question.
import type { RefObject } from "preact";
import { useEffect, useRef } from "preact/hooks";

/** Most characters that are said of each part. The rest of a long change or command can be read in the card. */
const MAX_PART = 1000;
/** How long the text stays. Then it is removed, as people who read the window line by line would find it twice. */
const HEARD_MS = 5000;

export function Announcement({ of: card }: { of: RefObject<HTMLElement | null> }) {
  const place = useRef<HTMLParagraphElement>(null);
  const said = useRef("");
  useEffect(() => {
    const parts = card.current?.querySelectorAll("h2, p:not([aria-live]), pre, legend, label") ?? [];
    const sentences = Array.from(parts, ({ textContent }) => shortened(textContent.trim()));
    const text = sentences.map((one) => one.replace(/[^.!?:]$/, "$&.")).join(" ");
    if (text === said.current) return;
    said.current = text;
    const say = (words: string) => place.current?.replaceChildren(words);
    say(text);
    setTimeout(() => said.current === text && say(""), HEARD_MS);
  });
  return <p class="unseen" aria-live="polite" ref={place} />;
}

const shortened = (text: string) =>
  text.length > MAX_PART ? `${text.slice(0, MAX_PART)}… and ${text.length - MAX_PART} more characters` : text;
