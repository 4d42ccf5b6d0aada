// Where the keys go. They stay where the person has put them.
import type { BrowserTabState } from "@tidewell/types";
import type { RefObject } from "preact";
import type { Memory } from "../model/memory.ts";

/** Puts the cursor where the person writes: after the settings, a menu, or whatever else they are done with. */
export const returnToComposer = () => document.querySelector<HTMLElement>(".composer textarea")?.focus();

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

/**
 * The element that has the keys while the website for which the person writes isn't on screen: it is on its way, has
 * closed, or lies behind another one. What they type then goes nowhere, as the rest of a password is no message, nor is
 * it for another site. When the tab comes that `data-browser-tab-id` names, or one that the person has opened, the
 * desktop's script gives it the keys.
 */
const ABSENT_SITE = "tidewell-absent-site";
const SITE = `tidewell-tab, ${ABSENT_SITE}`;
/** Stands there in place of a tab's id if no tab that comes may have the keys. The desktop's script knows it, too. */
export const NO_TAB = "none";

/** Whether the keys are for the built-in browser. */
export const isForBrowser = () => document.activeElement?.closest(`.browser, ${SITE}`) != null;

/** Returns the tab for whose website the person writes. An empty text stands for one that is only coming. */
export const tabWithKeys = () => document.activeElement?.closest<HTMLElement>(SITE)?.dataset.browserTabId;

/**
 * Gives the keys to the website on screen, or to that of another tab as soon as it comes. An empty text stands for the
 * next one that the person has opened.
 */
export function turnToSite(tabId = shownTab()?.dataset.browserTabId ?? ""): void {
  const shown = shownTab();
  const absent = document.querySelector<HTMLElement>(ABSENT_SITE);
  if (absent) absent.dataset.browserTabId = tabId;
  (shown?.dataset.browserTabId === tabId ? shown : absent)?.focus();
}

/**
 * For a button that leads to a tab's website. People who press it by key find it where it was. While the agent works
 * there, what is typed next goes nowhere: it may be a password, which is neither for the agent's page nor for a message.
 */
export function turnByMouse({ detail }: MouseEvent, { tabId, working, isPaused }: BrowserTabState): void {
  if (detail === 0) return;
  turnToSite(working === null || isPaused ? tabId : NO_TAB);
}

function addAbsentSite(page: Element): void {
  const absent = document.createElement(ABSENT_SITE);
  absent.tabIndex = -1;
  absent.role = "group";
  absent.ariaLabel = "Waiting for the website. Press Escape to write a message.";
  // At any other time, screen readers would come upon it at the end of the page, though nobody waits.
  absent.ariaHidden = "true";
  absent.addEventListener("focus", () => absent.removeAttribute("aria-hidden"));
  absent.addEventListener("blur", () => absent.setAttribute("aria-hidden", "true"));
  absent.addEventListener("keydown", (event) => {
    if (event.key === "Escape") {
      // Anywhere else, Escape stops the agent.
      event.stopPropagation();
      returnToComposer();
    }
    // Ctrl+Tab is the browser's.
    if (event.key !== "Tab" || event.ctrlKey) return;
    // The password behind a name must not go elsewhere, either. The buttons of the browser take no text.
    event.preventDefault();
    if (!["", NO_TAB].includes(absent.dataset.browserTabId ?? "")) {
      document.querySelector<HTMLElement>(`${BROWSER} button`)?.focus();
      return;
    }
    // For the desktop, a Tab takes the keys out of the browser, and Ctrl+W would close the window. So tell it anew.
    absent.blur();
    absent.focus();
  });
  page.append(absent);
}

/**
 * Watches the focus. When the focused element goes away, such as an answered question, the cursor returns to where the
 * person writes, or to the menu that is still open. An element that is only switched off for a while gets the focus
 * back. Within the built-in browser, its tab gets the focus in both cases, as Ctrl+W would close the window otherwise.
 * `memory` must last as long as the window.
 */
export function watchFocus(page: Element, memory: Memory): void {
  addAbsentSite(page);
  // The page may have crashed in the middle of a password. One for the terminal must not become a message either, until
  // that is there again and takes the keys.
  if (memory.recall(KEYS_AT)) turnToSite("");
  let last: Element | null = null;
  let wasInBrowser = false;
  let wasDisabled = false;
  const note = () => {
    last = document.activeElement === document.body ? null : document.activeElement;
    wasInBrowser = isForBrowser();
    const isInTerminal = last?.closest(".terminal-place") != null;
    memory.keep(KEYS_AT, wasInBrowser ? "browser" : isInTerminal ? "terminal" : "");
    wasDisabled = false;
  };
  document.addEventListener("focusin", note);
  // A click beside everything takes the focus away without an event of its own.
  document.addEventListener("mousedown", () => setTimeout(note));
  // A click beside the browser's buttons, or on a grey one, loses the focus without an event, too.
  document.addEventListener("pointerup", ({ target }) =>
    setTimeout(() => {
      const isLost = document.activeElement === document.body && getSelection()?.isCollapsed !== false;
      if (isLost && target instanceof Element && target.closest(BROWSER)) shownTab()?.focus();
    }),
  );
  const look = () => {
    if (!(last instanceof HTMLElement)) return;
    const isLost = document.activeElement === document.body;
    const isDisabled = last.matches(":disabled");
    const isLeft = isLost && wasInBrowser;
    if (isLeft && !last.isConnected && last.matches("input")) {
      // What is being written there is for no other tab, nor for the agent.
      turnToSite("");
    } else if (isLeft && (isDisabled || !last.isConnected) && document.querySelector(BROWSER)) {
      turnToSite();
    } else if (isLost && !last.isConnected) {
      last = null;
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
