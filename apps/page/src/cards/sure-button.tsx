// Asks once more before something goes for good, in the place of the button that was pressed first.
import { useLayoutEffect, useRef } from "preact/hooks";
import { useReadingTime } from "./reading-time.ts";

interface Props {
  label: string;
  title?: string;
  class?: string;
  act: () => void;
  /** Called when the person turns to something else. */
  leave?: () => void;
}

export function SureButton({ label, title, class: className = "bad", act, leave }: Props) {
  const place = useRef<HTMLButtonElement>(null);
  useReadingTime(place);
  useLayoutEffect(() => place.current?.focus(), []);
  return (
    <button type="button" class={className} title={title} ref={place} onBlur={leave} onClick={act}>
      {label}
    </button>
  );
}
