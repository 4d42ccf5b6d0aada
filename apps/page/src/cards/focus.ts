// Where the keys go. They stay where the person has put them.

/** Puts the cursor where the person writes: after the settings, a menu, or whatever else they are done with. */
export const returnToComposer = () => document.querySelector<HTMLElement>(".composer textarea")?.focus();

/** For buttons beside something that is being written: a click there doesn't take the keys. */
export const keepFocus = (event: MouseEvent) => event.preventDefault();

/** What goes away with the focus in it, such as an answered question, leaves the cursor where the person writes. */
export function watchFocus(page: Element): void {
  let last: Element | null = null;
  const note = () => {
    last = document.activeElement === document.body ? null : document.activeElement;
  };
  document.addEventListener("focusin", note);
  // A click beside everything takes the focus away without an event of its own.
  document.addEventListener("mousedown", () => setTimeout(note));
  const look = () => {
    if (!last || last.isConnected || document.activeElement !== document.body) return;
    last = null;
    returnToComposer();
  };
  new MutationObserver(look).observe(page, { childList: true, subtree: true });
}
