// Menus that the page asks the desktop for.

export type NativeContextMenuItem =
  | { type: "separator" }
  | {
      type: "item";
      /** Id, unique within the whole menu. */
      id: string;
      label: string;
      enabled?: boolean;
      submenu?: NativeContextMenuItem[];
    };

export interface ContextMenuRequest {
  requestId?: string;
  items: NativeContextMenuItem[];
  /** Point in pixels of the page. */
  point: { x: number; y: number };
  /** Adds undo, cut, copy, paste and the like before the items. */
  includeEditing?: boolean;
}
