// The agent's pointer in a page: where it is, and when it goes.
import { ensurePlainObject } from "@tidewell/base/values.ts";
import { type Frame, type Page, type PagePoint, SHELL_WORLD } from "../../shell/index.ts";
import type { ElementRef } from "./element-ref.ts";
import { TaskFailure } from "./failure.ts";
import { holderOf } from "./observation.ts";

/** Where the agent's last click has left the pointer in each page, and the document that got the click. */
const pointers = new WeakMap<Page, { frame: Frame; documentId: string; at: PagePoint }>();

export function notePointer(page: Page, { frame, documentId }: ElementRef, at: PagePoint): void {
  pointers.set(page, { frame, documentId, at });
}

/** Whether the pointer is where the agent's last click has left it. One that has moved since is the person's. */
export function isAgentsPointer(page: Page): boolean {
  const { frame, documentId, at } = pointers.get(page) ?? {};
  const { x, y } = page.input.pointer;
  return x === at?.x && y === at.y && frame?.documentId === documentId;
}

/**
 * Takes the pointer out of the page if something has come over the page there since the click. Notices wait for as long
 * as the pointer is over them, and many a site saves only when its notice has gone. In a new document the pointer
 * stays: nothing is left to save there, and the site could think that the person is about to leave.
 */
export async function releasePointer(page: Page): Promise<void> {
  const pointer = pointers.get(page);
  if (!pointer) return;
  const { frame, at } = pointer;
  const mayStay = await page
    .tell(SHELL_WORLD, "resting-place", null, frame)
    .then((point) => pointInPage(page, frame, pointOf(point)))
    .then(
      () => true,
      () => false,
    );
  const isOurs = isAgentsPointer(page);
  if (mayStay && isOurs) return;
  pointers.delete(page);
  // Move it to the side: when the pointer leaves at the top, many a site thinks that the person is about to leave.
  if (isOurs) await page.input.mouse({ type: "mouseMoved", x: -1, y: at.y });
}

/** Converts a point of a frame to the page around it. Fails where something else covers the frame there. */
export async function pointInPage(
  page: Page,
  frame: Frame,
  point: PagePoint,
  scroll = false,
): Promise<PagePoint> {
  let { x, y } = point;
  for (let inner = frame; inner.parent; inner = inner.parent) {
    const holder = await holderOf(page, inner);
    const options = { element: holder };
    const around = await page.tell(SHELL_WORLD, "locate-in-frame", { x, y, scroll }, inner.parent, options);
    ({ x, y } = pointOf(around));
  }
  return { x, y };
}

export function pointOf(value: unknown): PagePoint {
  const { x, y } = ensurePlainObject(value);
  if (typeof x !== "number" || typeof y !== "number") throw new TaskFailure("not_usable");
  return { x, y };
}
