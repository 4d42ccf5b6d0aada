// What stands in a context menu: items that the page asked for, and those that every text, image and link has.

import { ensurePlainObject, isRecord } from "@tidewell/base/values.ts";
import type { NativeContextMenuItem } from "@tidewell/types";
import type { ContextMenuFacts, EditCommand } from "../shell/index.ts";
import { WINDOW_ROLES } from "./roles.ts";

export type NativeItem =
  | { type: "separator" }
  | {
      type: "item";
      /** Null for items that no request named. */
      id: string | null;
      label: string;
      role: EditCommand | null;
      enabled: boolean;
      submenu?: NativeItem[];
      click?(): void;
    };

/** What the items act on. */
export interface MenuContents {
  copyImage(facts: ContextMenuFacts): void;
  /** Absent where words are not checked. */
  spelling?: { replaceMisspelling(word: string): void; learn(word: string): void };
}

const MAX_ITEMS = 256;
const MAX_LEVELS = 5;
const EDITING = ["undo", "redo", "cut", "copy", "paste", "selectAll"] as const;

/**
 * Checks the items that the page asks for. Only their texts and states are taken over: such an item does nothing but
 * report that it was chosen.
 */
export function contextMenuTemplate(items: unknown): NativeItem[] {
  const ids = new Set<string>();
  let count = 0;
  const build = (list: unknown, isParentEnabled: boolean, level: number): NativeItem[] => {
    if (!Array.isArray(list)) throw new Error("A menu needs a list of items.");
    if (level > MAX_LEVELS) throw new Error("The menu has too many levels.");
    count += list.length;
    if (count > MAX_ITEMS) throw new Error(`A menu has at most ${MAX_ITEMS} items.`);
    return list.map((given) => {
      if (ensurePlainObject(given).type === "separator") return { type: "separator" };
      if (!isItem(given))
        throw new Error("A menu item needs an id, a label and, if at all, a plain `enabled`.");
      const { id, label } = given;
      if (ids.has(id)) throw new Error(`Two menu items have the id "${id}".`);
      ids.add(id);
      const enabled = isParentEnabled && given.enabled !== false;
      const submenu = given.submenu && build(given.submenu, enabled, level + 1);
      return { type: "item", id, label, role: null, enabled, submenu };
    });
  };
  return build(items, true, 1);
}

/** Returns the items for a text that can be changed, or is selected. */
export function editingMenuTemplate({ spelling }: MenuContents, facts: ContextMenuFacts): NativeItem[] {
  const { misspelledWord, dictionarySuggestions, editFlags, isEditable, selectionText } = facts;
  const corrections =
    misspelledWord && spelling
      ? [
          ...dictionarySuggestions.map((word) => action(word, () => spelling.replaceMisspelling(word))),
          action(`Add “${misspelledWord}” to Dictionary`, () => spelling.learn(misspelledWord)),
        ]
      : [];
  const flags = {
    undo: editFlags.canUndo,
    redo: editFlags.canRedo,
    cut: editFlags.canCut,
    copy: editFlags.canCopy,
    paste: editFlags.canPaste,
    selectAll: editFlags.canSelectAll,
  };
  if (isEditable) return [...corrections, ...EDITING.map((role) => roleItem(role, flags[role]))];
  return selectionText ? [...corrections, roleItem("copy", editFlags.canCopy)] : corrections;
}

/** Returns the items for an image or a link. */
export function contentMenuTemplate(
  contents: MenuContents,
  facts: ContextMenuFacts,
  copyText: (text: string) => void,
): NativeItem[] {
  const { mediaType, hasImageContents, sourceUrl, linkUrl } = facts;
  const isImage = mediaType === "image";
  return [
    ...(isImage && hasImageContents ? [action("Copy Image", () => contents.copyImage(facts))] : []),
    ...(isImage && sourceUrl ? [action("Copy Image Address", () => copyText(sourceUrl))] : []),
    ...(linkUrl ? [action("Copy Link Address", () => copyText(linkUrl))] : []),
  ];
}

/** Returns the editing items that the page can ask for, to stand before its own. */
export function editingRoles(): NativeItem[] {
  return EDITING.map((role) => roleItem(role, true));
}

function roleItem(role: EditCommand, enabled: boolean): NativeItem {
  return { type: "item", id: null, label: WINDOW_ROLES[role].label, role, enabled };
}

function action(label: string, click: () => void): NativeItem {
  return { type: "item", id: null, label, role: null, enabled: true, click };
}

function isItem(value: unknown): value is Exclude<NativeContextMenuItem, { type: "separator" }> {
  if (!isRecord(value) || value.type !== "item") return false;
  const { id, label, enabled, submenu } = value;
  const isFlag = enabled === undefined || typeof enabled === "boolean";
  return (
    typeof id === "string" &&
    typeof label === "string" &&
    isFlag &&
    (submenu === undefined || Array.isArray(submenu))
  );
}
