// The border between conversation and browser. It can be dragged, or moved with the arrow keys.
import { useState } from "preact/hooks";

const STEP = 32;
/** Half of the element's width, as the border lies in its middle. */
const HALF = 4;

/** `setWidth` takes the width of the browser. */
export function BrowserBorder({ setWidth }: { setWidth: (width: number) => void }) {
  const [isDragged, setDragged] = useState(false);
  /** Share of the browser in the window's width, in percent. */
  const [share, setShare] = useState(50);
  const move = (width: number) => {
    setShare(Math.round((100 * width) / innerWidth));
    setWidth(width);
  };
  return (
    // biome-ignore lint/a11y/useSemanticElements: a rule can't be moved
    <div
      class="browser-border"
      role="separator"
      aria-orientation="vertical"
      aria-label="Width of the browser"
      aria-valuenow={share}
      tabIndex={0}
      data-dragged={isDragged || undefined}
      onPointerDown={(event) => {
        event.currentTarget.setPointerCapture(event.pointerId);
        setDragged(true);
      }}
      onPointerMove={(event) => isDragged && move(innerWidth - event.clientX)}
      onPointerUp={() => setDragged(false)}
      onPointerCancel={() => setDragged(false)}
      onKeyDown={(event) => {
        const width = innerWidth - event.currentTarget.getBoundingClientRect().right + HALF;
        if (event.key === "ArrowLeft") move(width + STEP);
        if (event.key === "ArrowRight") move(width - STEP);
      }}
    />
  );
}
