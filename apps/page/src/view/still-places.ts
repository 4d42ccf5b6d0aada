// Keeps the rows of the conversation list in their places while the person uses it: a click would open another one, and
// a half-written title would be lost.
import { useRef, useState } from "preact/hooks";

/** How long the list counts as in use after the pointer has moved there. The pointer alone may rest on it for hours. */
const REST_MS = 1_000;

/** Ids of the conversations in each part of the list. */
interface Places {
  needing: readonly string[];
  others: readonly string[];
}

/**
 * Returns the places to show, which become the wanted ones as soon as nobody uses the list. Until then `isHeld` is true.
 * The list must use the returned event handlers.
 */
export function useStillPlaces(wanted: Places) {
  const places = useRef(wanted);
  const isHeld = useRef(false);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const [, redraw] = useState(0);
  places.current = isHeld.current ? keepPlaces(places.current, wanted) : wanted;
  const hold = ({ currentTarget: list }: { currentTarget: Element }) => {
    isHeld.current = true;
    clearTimeout(timer.current);
    timer.current = setTimeout(() => {
      if (list.matches(":is(:focus-within, :has(:popover-open))")) return;
      isHeld.current = false;
      redraw((count) => count + 1);
    }, REST_MS);
  };
  return {
    places: places.current,
    isHeld: isHeld.current,
    events: { onMouseMove: hold, onFocusIn: hold, onFocusOut: hold },
  };
}

/** Returns the present places, with new conversations at the end. */
function keepPlaces({ needing, others }: Places, wanted: Places): Places {
  const all = new Set([...wanted.needing, ...wanted.others]);
  const isThere = (id: string) => all.has(id);
  const known = new Set([...needing, ...others]);
  return {
    needing: needing.filter(isThere),
    others: [...others.filter(isThere), ...[...all].filter((id) => !known.has(id))],
  };
}
