// Where the keys go. They stay where the person has put them.
import type { RefObject } from "preact";
import type { Memory } from "../model/memory.ts";

/** Puts the cursor where the person writes: after the settings, a menu, or whatever else they are done with. */
export const returnToComposer = () => document.querySelector<HTMLElement>(".composer textarea")?.focus();

/** Whether something stands in the message field. */
export const isMessageBegun = () =>
  document.querySelector<HTMLTextAreaElement>(".composer textarea")?.value.trim() !== "";

/** How long a screen reader needs to hear of a new focus. */
export const HEARD_MS = 100;

/**
 * Gives the keys back to the message, and then does what makes the focused element go away. Screen readers miss a focus
 * that moves in that very moment, and take what is written next for their own commands. Enter doesn't overtake the act,
 * as it sends the message.
 */
export function returnFirst(act: () => unknown): void {
  returnToComposer();
  // In the settings, the keys can't go there, and a second press of the button would do it twice.
  if (!document.activeElement?.matches(".composer textarea")) return void act();
  const finish = () => {
    clearTimeout(timer);
    removeEventListener("keydown", onKey, true);
    act();
  };
  const onKey = ({ key }: KeyboardEvent) => key === "Enter" && finish();
  const timer = setTimeout(finish, HEARD_MS);
  addEventListener("keydown", onKey, true);
}

/** For a button that goes away with what it does. */
export const afterReturn =
  (act: () => unknown) =>
  ({ detail }: MouseEvent) =>
    void (detail === 0 ? returnFirst(act) : act());

/** For a choice in a menu. The menu closes, and the keys go to the message and not to what has opened the menu. */
export const afterMenu =
  (menu: RefObject<HTMLElement | null>, act: () => unknown) =>
  (event: MouseEvent): void => {
    returnToComposer();
    afterReturn(() => {
      menu.current?.hidePopover();
      act();
    })(event);
  };

/** The built-in browser's tab on screen. */
export const shownTab = () => document.querySelector<HTMLElement>("tidewell-tab");

/** For buttons beside something that is being written: a click there doesn't take the keys. */
export const keepFocus = (event: MouseEvent) => event.preventDefault();

/** A message, an answer to the agent, or words to find. */
const WRITTEN = ".composer textarea, .main :is([type=text], [type=search])";
/**
 * All but those that open something with a field of its own, and "Send": an input method would write the last syllable
 * once more, below what was sent, unless the field is left first.
 */
const BUTTON = ".main button:not([popovertarget], .open-browser, [type=submit])";

/** Lets no clicked button take the keys from what is being written: the next Enter would press it again. */
export function keepWriting(event: MouseEvent): void {
  const { target } = event;
  const isPressed = target instanceof Element && target.closest(BUTTON) !== null;
  if (isPressed && document.activeElement?.matches(WRITTEN)) event.preventDefault();
}

/** The built-in browser, as long as it has a tab. */
const BROWSER = "section[data-browser-tab-id]";

/** Names the entry in the window's memory that says where the keys are, if not in the conversation. */
export const KEYS_AT = "keys-at";

let isInBrowser = false;

/**
 * Whether the keys are for the built-in browser. That stays so when what had them there is gone, until the person turns
 * to something else: the rest of a password is no message.
 */
export const isForBrowser = () => isInBrowser;

/** Returns the tab to which an element of the browser belongs. */
export const tabAround = (element: Element | null) =>
  element?.closest<HTMLElement>("[data-browser-tab-id]")?.dataset.browserTabId;

/** The tab that had the keys last, in its site or in what belongs to it. */
let keysTab: string | undefined;

export const tabWithKeys = () => keysTab;

/** What had the focus last, as long as it may come back there. */
let last: Element | null = null;

/** Whether the website that the person has turned to is still on its way. The desktop's script reads this, too. */
const AWAITED = "data-site-awaited";
export const isSiteAwaited = () => document.documentElement.hasAttribute(AWAITED);
const awaitSite = (isAwaited: boolean) => document.documentElement.toggleAttribute(AWAITED, isAwaited);

/**
 * Gives the keys to the website that the person has turned to. If it isn't on screen yet, it takes them itself when it
 * comes, and nobody has them until then: a name or a password is no message, nor is it for the site before.
 */
export function turnToSite(site: HTMLElement | null): void {
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
  last = null;
  keysTab = undefined;
  isInBrowser = true;
  awaitSite(true);
  site?.focus();
}

/**
 * For a button that leads to a website. People who press it by key find it where it was. `isForLooking` is true if they
 * only want to see the site, as when the agent works there: they go on with their message.
 */
export function turnByMouse({ detail }: MouseEvent, site: HTMLElement | null, isForLooking = false): void {
  if (detail === 0) return;
  if (isForLooking) returnToComposer();
  else turnToSite(site);
}

/**
 * Watches the focus. When the focused element goes away, such as an answered question, the cursor returns to where the
 * person writes, or to the menu that is still open. An element that is only switched off for a while gets the focus
 * back. Within the built-in browser, its tab gets the focus in both cases, as Ctrl+W would close the window otherwise.
 * `memory` must last as long as the window.
 */
export function watchFocus(page: Element, memory: Memory): void {
  // The page may have crashed in the middle of a password. One for the terminal must not become a message either, until
  // that is there again and takes the keys.
  isInBrowser = memory.recall(KEYS_AT) !== "";
  let wasDisabled = false;
  const note = () => {
    last = document.activeElement === document.body ? null : document.activeElement;
    // Without a tab, too: the first one comes when its address has been typed.
    isInBrowser = last?.closest(".browser, tidewell-tab") != null;
    keysTab = tabAround(last);
    const isInTerminal = last?.closest(".terminal-place") != null;
    memory.keep(KEYS_AT, isInBrowser ? "browser" : isInTerminal ? "terminal" : "");
    awaitSite(false);
    wasDisabled = false;
  };
  document.addEventListener("focusin", note);
  // A click beside everything takes the focus away without an event of its own.
  document.addEventListener("mousedown", () => {
    awaitSite(false);
    setTimeout(() => isSiteAwaited() || note());
  });
  // A click beside the browser's buttons, or on a grey one, loses the focus without an event, too.
  document.addEventListener("pointerup", ({ target }) =>
    setTimeout(() => {
      const isLost = document.activeElement === document.body && getSelection()?.isCollapsed !== false;
      if (isLost && !isSiteAwaited() && target instanceof Element && target.closest(BROWSER))
        shownTab()?.focus();
    }),
  );
  const look = () => {
    if (!(last instanceof HTMLElement)) return;
    const isLost = document.activeElement === document.body;
    const isDisabled = last.matches(":disabled");
    // What is being written there is for no other tab, nor for the agent.
    if (isInBrowser && !last.isConnected && last.matches("input, tidewell-tab")) return;
    if (isLost && isInBrowser && (isDisabled || !last.isConnected) && document.querySelector(BROWSER)) {
      last = null;
      shownTab()?.focus();
    } else if (isLost && !last.isConnected) {
      last = null;
      isInBrowser = false;
      const inMenu = document.querySelector<HTMLElement>(":popover-open :is(button, input)");
      if (inMenu) inMenu.focus();
      else returnToComposer();
    } else if (isLost && wasDisabled && !isDisabled) {
      // Don't scroll: what the click has opened, such as an App below a long list, stays in sight.
      last.focus({ preventScroll: true });
    }
    wasDisabled = isDisabled;
  };
  new MutationObserver(look).observe(page, { childList: true, subtree: true, attributeFilter: ["disabled"] });
}

/**
 * Lets a held Enter press one button only once, and not the button that comes in its place, such as "Delete for good".
 */
export function ignoreHeldEnter(event: KeyboardEvent): void {
  const { repeat, key, target } = event;
  if (repeat && key === "Enter" && target instanceof Element && target.closest("button"))
    event.preventDefault();
}
