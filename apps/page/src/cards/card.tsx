// A card with something that the person decides on.
import type { ComponentChildren } from "preact";
import { keepFocus } from "./focus.ts";
import { plainText } from "./plain-text.ts";

interface CardProps {
  title: string;
  text?: string;
  details?: readonly string[];
  body?: ComponentChildren;
  children: ComponentChildren;
}

/** Ignores the second click of a double click: it may land on the next card, which nobody has read yet. */
export const ignoreRepeatedClick = (event: MouseEvent) => {
  if (event.detail > 1) event.stopPropagation();
};

/** Time in which a person notices a card that has appeared under the pointer. */
const SIGHT_MS = 500;
let arrivedAt = Number.NEGATIVE_INFINITY;

/**
 * Blocks clicks on a card that has just appeared under a resting pointer: the click may be meant for what was there
 * before.
 */
const clickGuard = {
  onMouseEnter() {
    arrivedAt = performance.now();
  },
  onMouseMove() {
    arrivedAt = Number.NEGATIVE_INFINITY;
  },
  onClickCapture(event: MouseEvent) {
    ignoreRepeatedClick(event);
    if (event.detail > 0 && performance.now() - arrivedAt < SIGHT_MS) event.stopPropagation();
  },
};

export function Card({ title, text, details = [], body, children }: CardProps) {
  return (
    <section class="card" aria-label={title}>
      <h2>{plainText(title)}</h2>
      {text && <p>{plainText(text)}</p>}
      {details.length > 0 && <pre>{details.map(plainText).join("\n")}</pre>}
      {body}
      {/* biome-ignore lint/a11y/noStaticElementInteractions: for its buttons */}
      <div class="buttons" {...clickGuard} onMouseDown={keepFocus}>
        {children}
      </div>
    </section>
  );
}
