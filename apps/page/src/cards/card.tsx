// A card for something that the person decides on.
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

/** The second click of a double click may land on the next card, which nobody has read yet. */
export const ignoreRepeatedClick = (event: MouseEvent) => {
  if (event.detail > 1) event.stopPropagation();
};

/** Time to see what has come under the pointer. */
const SIGHT_MS = 500;
let arrivedAt = Number.NEGATIVE_INFINITY;

/** Without a movement of the hand it is the card that has come: the click may be meant for what was there before. */
const pointer = {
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
      <div class="buttons" {...pointer} onMouseDown={keepFocus}>
        {children}
      </div>
    </section>
  );
}
