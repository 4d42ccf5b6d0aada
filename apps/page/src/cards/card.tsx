// A card with something that the person decides on.
import type { ComponentChildren } from "preact";
import { useRef } from "preact/hooks";
import { Announcement } from "./announcement.tsx";
import { keepFocus, returnToComposer } from "./focus.ts";
import { plainText } from "./plain-text.ts";
import { useReadingTime } from "./reading-time.ts";

interface CardProps {
  title: string;
  text?: string;
  details?: readonly string[];
  body?: ComponentChildren;
  children: ComponentChildren;
}

export function Card({ title, text, details = [], body, children }: CardProps) {
  const place = useRef<HTMLElement>(null);
  useReadingTime(place);
  return (
    <section class="card" aria-label={title} aria-live="off" ref={place}>
      <h2>{plainText(title)}</h2>
      {text && <p>{plainText(text)}</p>}
      {details.length > 0 && <pre>{details.map(plainText).join("\n")}</pre>}
      {body}
      {/* biome-ignore lint/a11y/noStaticElementInteractions: for its buttons */}
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: keys click its buttons, too */}
      <div class="buttons" onMouseDown={keepFocus} onClick={(event) => leave(place.current, event)}>
        {children}
      </div>
      <Announcement of={place} />
    </section>
  );
}

/**
 * Moves the focus out of an answered card, which stays for another moment and would take the next letters. Screen
 * readers also miss a focus that moves when the card goes, and then take what is written for their own commands.
 */
function leave(card: Element | null, { target, currentTarget }: MouseEvent): void {
  const isOnButton = target !== currentTarget;
  if (isOnButton && card?.contains(document.activeElement)) returnToComposer();
}
