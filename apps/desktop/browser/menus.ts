// Menus of tabs, of links and of the pages themselves: their items, and what these do.
import type { ContextMenuFacts, EditCommand, MenuItem, Page } from "../shell/index.ts";
import type { BrowserTab } from "./tabs.ts";

/** Shows one menu at a time. */
export interface NativeMenus {
  /** The id of the chosen item, or null. The point is in pixels of the app's page. */
  show(menu: { items: MenuItem[]; point: { x: number; y: number } }): Promise<string | null>;
  close(): void;
}

/** The panel's operations that menu items call. */
export interface MenuActions {
  openTab(url: string, sessionId: string): unknown;
  openOutside(url: string): unknown;
  copyText(text: string): unknown;
  /** Pastes the clipboard's content, wherever it was copied. */
  paste(tab: BrowserTab): unknown;
  closeTab(tab: BrowserTab): unknown;
  closeOthers(tab: BrowserTab): unknown;
  reload(tab: BrowserTab): unknown;
  /**
   * The page menu passes -1 for Back and 1 for Forward, so the sign of the offset is the
   * direction.
   */
  step(tab: BrowserTab, offset: number): unknown;
}

/**
 * A separator is a bare string and has no `run`, so code that takes an entry from a list must rule
 * it out first. An entry without `enabled` counts as enabled.
 */
type Entry = "separator" | { label: string; enabled?: boolean; run(): unknown };

export class BrowserMenus {
  readonly #menus: NativeMenus;
  readonly #actions: MenuActions;
  /** Number of the latest menu. A choice from an earlier one comes too late. */
  #serial = 0;
  /**
   * True from the moment a menu is asked for until its answer is taken or `close` is called. It
   * keeps `close` from bothering the native side when no menu is up.
   */
  #isOpen = false;

  constructor(menus: NativeMenus, actions: MenuActions) {
    this.#menus = menus;
    this.#actions = actions;
  }

  close(): void {
    if (!this.#isOpen) return;
    // Raising the number makes the `#show` that still waits return without running anything,
    // whatever the native menu answers on being closed.
    this.#serial++;
    this.#isOpen = false;
    this.#menus.close();
  }

  forLink(url: string, sessionId: string, point: { x: number; y: number }): Promise<void> {
    return this.#show(this.#linkEntries(url, sessionId), point);
  }

  forTab(tab: BrowserTab, point: { x: number; y: number }): Promise<void> {
    const actions = this.#actions;
    // For a tab at "about:blank" this is false, and the two entries that need a web address are
    // then shown disabled instead of being left out.
    const isWeb = /^https?:/i.test(tab.url);
    return this.#show(
      [
        { label: "Reload", run: () => actions.reload(tab) },
        { label: "Copy Address", enabled: isWeb, run: () => actions.copyText(tab.url) },
        { label: "Open in Your Browser", enabled: isWeb, run: () => actions.openOutside(tab.url) },
        "separator",
        { label: "Close Tab", run: () => actions.closeTab(tab) },
        { label: "Close Other Tabs", run: () => actions.closeOthers(tab) },
      ],
      point,
    );
  }

  /** Shows what a field of the page suggests: values, each with its label if there is one. */
  forField(
    options: string[][],
    point: { x: number; y: number },
    choose: (value: string) => void,
  ): Promise<void> {
    // An option of one element is its own label. ["de"] is shown as "de", and ["de", "Germany"] as
    // "de  Germany"; in both cases `choose` gets "de".
    const entries = options.map(([value = "", label = value]) => ({
      label: label === value ? value : `${value}  ${label}`,
      run: () => choose(value),
    }));
    return this.#show(entries, point);
  }

  forPage(tab: BrowserTab, facts: ContextMenuFacts, point: { x: number; y: number }): Promise<void> {
    const { page } = tab;
    if (!page) return Promise.resolve();
    // The id is copied now because the frame may hold another document by the time the person
    // chooses. The check below compares against this copy.
    const { documentId } = page.mainFrame;
    const entries = [
      ...(/^https?:/i.test(facts.linkUrl) ? this.#linkEntries(facts.linkUrl, tab.ownerSessionId) : []),
      ...(facts.mediaType === "image" && facts.sourceUrl
        ? [{ label: "Copy Image Address", run: () => this.#actions.copyText(facts.sourceUrl) }]
        : []),
      ...editEntries(page, facts, () => this.#actions.paste(tab)),
    ];
    // Back, Forward and Reload appear only where there is no web link, image address, selected
    // text or editable field to offer something for.
    const all = entries.length > 0 ? entries : this.#pageEntries(tab);
    // The element under the pointer is gone once its document has changed.
    return this.#show(all, point, () => tab.page === page && page.mainFrame.documentId === documentId);
  }

  #linkEntries(url: string, sessionId: string): Entry[] {
    const actions = this.#actions;
    return [
      { label: "Open Link in New Tab", run: () => actions.openTab(url, sessionId) },
      { label: "Open Link in Your Browser", run: () => actions.openOutside(url) },
      { label: "Copy Link Address", run: () => actions.copyText(url) },
    ];
  }

  #pageEntries(tab: BrowserTab): Entry[] {
    const actions = this.#actions;
    return [
      { label: "Back", enabled: tab.canGoBack, run: () => actions.step(tab, -1) },
      { label: "Forward", enabled: tab.canGoForward, run: () => actions.step(tab, 1) },
      { label: "Reload", run: () => actions.reload(tab) },
    ];
  }

  /**
   * Turns the entries into native items, waits for the choice and runs the entry that belongs to
   * it. `isCurrent` is asked after the wait, just before running, so that it judges the state at
   * the time of the choice. The returned promise also waits for the entry's own work and fails if
   * that fails.
   */
  async #show(entries: Entry[], point: { x: number; y: number }, isCurrent = () => true): Promise<void> {
    const serial = ++this.#serial;
    this.#isOpen = true;
    const items = entries.map((entry, index): MenuItem => {
      if (entry === "separator") return { type: "separator" };
      // The id is the position among all entries, separators included. In the tab menu "Close Tab"
      // therefore has the id "4", and `entries[4]` finds it again. Leaving separators out of the
      // count would run the wrong entry.
      return { type: "item", id: String(index), label: entry.label, enabled: entry.enabled ?? true };
    });
    const id = await this.#menus.show({ items, point });
    // This must come before the flag is cleared. If a newer menu has opened meanwhile, the flag
    // belongs to that one, and clearing it would make `close` do nothing.
    if (serial !== this.#serial) return;
    this.#isOpen = false;
    // Null has to be caught first, since `Number(null)` is 0 and would choose the first entry.
    const entry = id === null ? undefined : entries[Number(id)];
    if (entry && entry !== "separator" && isCurrent()) await entry.run();
  }
}

function editEntries(
  page: Page,
  { isEditable, selectionText, editFlags }: ContextMenuFacts,
  paste: () => unknown,
): Entry[] {
  const edit = (label: string, command: EditCommand, enabled: boolean): Entry => ({
    label,
    enabled,
    // The command goes to the page for which the menu was opened. Paste is passed in separately
    // because it goes through the panel's action and takes the tab.
    run: () => page.input.edit(command),
  });
  // Outside a field there is just Copy, and that only with selected text. An empty list lets
  // `forPage` fall back to its own entries.
  if (!isEditable) return selectionText ? [edit("Copy", "copy", true)] : [];
  return [
    edit("Undo", "undo", editFlags.canUndo),
    edit("Redo", "redo", editFlags.canRedo),
    "separator",
    edit("Cut", "cut", editFlags.canCut),
    edit("Copy", "copy", editFlags.canCopy),
    { label: "Paste", enabled: editFlags.canPaste, run: paste },
    edit("Select All", "selectAll", editFlags.canSelectAll),
  ];
}
