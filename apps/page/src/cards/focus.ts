// Where the keys go. They stay where the person has put them.

/** Puts the cursor where the person writes: after the settings, a menu, or whatever else they are done with. */
export const returnToComposer = () => document.querySelector<HTMLElement>(".composer textarea")?.focus();

/** For buttons beside something that is being written: a click there doesn't take the keys. */
export const keepFocus = (event: MouseEvent) => event.preventDefault();

/**
 * What goes away with the focus in it, such as an answered question, leaves the cursor where the person writes, or in the
 * menu that is still open. What is only switched off for a while gets the focus back.
 */
export function watchFocus(page: Element): void {
  let last: Element | null = null;
  let wasDisabled = false;
  const note = () => {
    last = document.activeElement === document.body ? null : document.activeElement;
    wasDisabled = false;
  };
  document.addEventListener("focusin", note);
  // A click beside everything takes the focus away without an event of its own.
  document.addEventListener("mousedown", () => setTimeout(note));
  const look = () => {
    if (!(last instanceof HTMLElement)) return;
    const isLost = document.activeElement === document.body;
    const isDisabled = last.matches(":disabled");
    if (isLost && !last.isConnected) {
      last = null;
      const inMenu = document.querySelector<HTMLElement>(":popover-open :is(button, input)");
      if (inMenu) inMenu.focus();
      else returnToComposer();
    } else if (isLost && wasDisabled && !isDisabled) last.focus();
    wasDisabled = isDisabled;
  };
  new MutationObserver(look).observe(page, { childList: true, subtree: true, attributeFilter: ["disabled"] });
}

/** A held Enter presses one button once, and not what comes in its place, such as "Delete for good". */
export function ignoreHeldEnter(event: KeyboardEvent): void {
  const { repeat, key, target } = event;
  if (repeat && key === "Enter" && target instanceof Element && target.closest("button"))
    event.preventDefault();
}
