// Opens calendars, clocks, palettes and suggestions for a site's fields. The browser would open its own out of sight.
import { asText, isRecord, textsIn } from "@tidewell/base/values.ts";
import { runDetachedTask } from "../app/process-resilience.ts";
import { type Bounds, type Frame, type Page, SHELL_WORLD } from "../shell/index.ts";
import type { BrowserMenus } from "./menus.ts";
import type { BrowserPlacement } from "./placement.ts";

export interface FieldNeeds {
  placement: BrowserPlacement;
  menus: BrowserMenus;
}

/** Opens the picker of a field. `field` is the description from our script in the frame. */
export function openField(field: unknown, page: Page, frame: Frame, { placement, menus }: FieldNeeds): void {
  if (!isRecord(field)) return;
  const { documentId } = frame;
  const fill = (value: string) => {
    if (frame.documentId === documentId) page.tell(SHELL_WORLD, "field-value", value, frame).catch(() => {});
  };
  const place = placeOf(field.place) ?? { ...placement.lastPress, width: 1, height: 1 };
  const type = asText(field.type);
  const facts = {
    value: asText(field.value),
    min: asText(field.min),
    max: asText(field.max),
    step: asText(field.step),
  };
  runDetachedTask("open a field of a site", async () => {
    if (type) return placement.pick({ ...facts, type, ...place }, fill);
    const options = Array.isArray(field.options) ? field.options.map(textsIn) : [];
    const below = placement.pointInPage({ x: place.x, y: place.y + place.height });
    return menus.forField(options, below, fill);
  });
}

/** Returns the field's place, or undefined for a field in a frame, whose place only the document around it knows. */
function placeOf(place: unknown): Bounds | undefined {
  if (!isRecord(place)) return undefined;
  const [x = 0, y = 0, width = 0, height = 0] = [place.x, place.y, place.width, place.height].map(Number);
  return { x, y, width, height };
}
