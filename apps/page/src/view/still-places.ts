// Nothing in the list of conversations changes its place under the hand or the keys: a click would open another one,
// and a half-written title would be lost.
import { useRef, useState } from "preact/hooks";

/** From the last movement of the hand. It may rest there for hours. */
const REST_MS = 1_000;

/** Ids of conversations. */
interface Places {
  needing: readonly string[];
  others: readonly string[];
}

/** The wanted places, as soon as nobody is at the list; and what the list has to tell for that. */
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
  return { places: places.current, events: { onMouseMove: hold, onFocusIn: hold, onFocusOut: hold } };
}

/** Those that have come meanwhile stand at the end. */
function keepPlaces({ needing, others }: Places, wanted: Places): Places {
  const all = new Set([...wanted.needing, ...wanted.others]);
  const isThere = (id: string) => all.has(id);
  const known = new Set([...needing, ...others]);
  return {
    needing: needing.filter(isThere),
    others: [...others.filter(isThere), ...[...all].filter((id) => !known.has(id))],
  };
}
