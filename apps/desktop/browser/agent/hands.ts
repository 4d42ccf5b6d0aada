// The agent's clicks, texts and keys. Each reaches exactly the element that the person has agreed to, or nothing.
import { sleep, withDeadline } from "@tidewell/base/deadline.ts";
import { ensurePlainObject } from "@tidewell/base/values.ts";
import {
  type Clipping,
  type Frame,
  type KeyInput,
  type Page,
  type PagePoint,
  SHELL_WORLD,
} from "../../shell/index.ts";
import type { ElementRef } from "./element-ref.ts";
import { TaskFailure } from "./failure.ts";
import { keyPress } from "./keys.ts";
import { notePointer, pointInPage, pointOf } from "./pointer.ts";

/** The point where a person would press an element, and the facts by which they would recognise it. */
export interface Place extends PagePoint {
  facts: string;
  /** The keys to hold. In a list with several choices, a bare click would take away all others. */
  modifiers: number;
}

const CALM_MS = 5_000;
/**
 * Longest wait for data that a page has asked for. An older request may be one for news, which is answered some day.
 */
const DATA_MS = 10_000;
/**
 * How often a press is tried. Whatever moves at the moment of a press, such as a tab that changes its size, has come to
 * rest by then.
 */
const PRESS_TIMES = 5;
const PRESS_AGAIN_MS = 100;
/** The Control key, as `modifiers` of the mouse. */
const CONTROL = 2;
const NO_SUCH_VALUE =
  'The field does not take this. Write a value as HTML does, such as "2026-12-24", "12:30" or "#ff0000".';
const NOT_ONCE =
  "The field doesn't hold the text of `replaces` exactly once. Take it as it was read, with more of what stands around it. Of an editor of which you see only what is in view, mark the text by keys.";
const ONLY_WHOLE = "Of a secret, no part can be replaced. Write all of it.";
const NOT_TAKEN =
  "The field doesn't show the text: the site may have refused it. No key was pressed after it. Observe the page.";
/** A key event without a key, as keyboards on a screen send it. Some sites look at a field only when a key comes up. */
const END_OF_TYPING: KeyInput = { type: "keyUp", key: "Unidentified", windowsVirtualKeyCode: 229 };
const LOOK_AGAIN_MS = 50;

/** Finds an element's place. Fails when the element is gone with its document, or cannot be pressed where it is. */
export async function locate(page: Page, ref: ElementRef, scroll: boolean): Promise<Place> {
  const { frame, element, isEditor, row } = ref;
  assertSameDocument(ref);
  const find = async () => {
    const isAtRow = row !== undefined;
    if (isAtRow) await page.tell(SHELL_WORLD, "at-row", null, frame, { element: row });
    return page.tell(SHELL_WORLD, "locate", { scroll, isEditor, isAtRow }, frame, { element });
  };
  const found = await find().catch(() => Promise.reject(new TaskFailure("stale_observation")));
  const { facts, isOfSeveral } = ensurePlainObject(found);
  const point = await pointInPage(page, frame, pointOf(found), scroll);
  return { ...point, facts: String(facts), modifiers: isOfSeveral === true ? CONTROL : 0 };
}

/** Finds an element that may have moved. Fails unless it still reads as when the person agreed. */
export async function findAgain(page: Page, ref: ElementRef, before: Place): Promise<Place> {
  const now = await locate(page, ref, true).catch(() => undefined);
  if (now?.facts !== before.facts) throw new TaskFailure("stale_observation");
  return now;
}

export async function click(page: Page, ref: ElementRef, before: Place, signal: AbortSignal): Promise<void> {
  for (let times = 1; ; times++) {
    const { x, y } = await findAgain(page, ref, before);
    signal.throwIfAborted();
    // Move the pointer there and look again: the page may now show something else under it, such as a button that
    // removes the row.
    await page.input.mouse({ type: "mouseMoved", x, y });
    const now = await locate(page, ref, false).catch(() => undefined);
    signal.throwIfAborted();
    if (now && (await onlyFor(page, ref, () => page.input.click(now)))) {
      notePointer(page, ref, now);
      return;
    }
    if (times === PRESS_TIMES) throw new TaskFailure("stale_observation");
    await sleep(PRESS_AGAIN_MS);
  }
}

export interface Writing {
  text: string;
  /** The part of the present text that gives way to the new one. Empty for all of it. */
  part: string;
}

/**
 * Fails unless the element holds this part of a text, and only once. For a secret it always fails, as the answers would
 * give that away letter by letter.
 */
export async function assertHolds(page: Page, ref: ElementRef, part: string): Promise<void> {
  const { frame, element, isSecret } = ref;
  if (isSecret) throw new TaskFailure("not_usable", ONLY_WHOLE);
  if (!(await page.tell(SHELL_WORLD, "holds", part, frame, { element })))
    throw new TaskFailure("not_usable", NOT_ONCE);
}

/** Writes a text into an element. Nothing in the text is ever taken for a key. */
export async function type(page: Page, ref: ElementRef, writing: Writing, after: KeyInput[]): Promise<void> {
  const { frame, element } = ref;
  const isPicked = await page.tell(SHELL_WORLD, "pick", writing.text, frame, { element });
  if (isPicked === false) throw new TaskFailure("not_usable", NO_SUCH_VALUE);
  if (isPicked !== true && !(await write(page, ref, writing))) throw new TaskFailure("stale_observation");
  if (after.length === 0) return;
  if (!(await onlyFor(page, ref, () => press(page, after)))) throw new TaskFailure("partly_done");
}

async function write(page: Page, ref: ElementRef, { text, part }: Writing): Promise<boolean> {
  const { frame, element } = ref;
  const place = await page.tell(SHELL_WORLD, "begin-typing", part, frame, { element });
  if (!place) throw new TaskFailure("not_usable");
  if (!text) {
    const clear = () =>
      place === "editor" ? press(page, keyPress("Delete") ?? []) : page.input.edit("delete");
    return onlyFor(page, ref, clear);
  }
  // Paste instead of typing: editors of code would complete and indent typed text, and editors of documents make
  // paragraphs only of pasted text.
  const isBetterPasted = place === "editor" || (place !== "field" && text.includes("\n"));
  const put = async () => {
    if (place === "end") await press(page, keyPress("Control+End") ?? []);
    if (isBetterPasted)
      await page.clipboard.paste({ texts: { "text/plain": text } }, () => page.input.edit("paste"));
    else await page.input.text(text);
    if (place === "field") await page.input.key(END_OF_TYPING);
  };
  if (!(await onlyFor(page, ref, put, text))) return false;
  // Without an answer, the document has gone. So the site has done something with the text.
  const hasArrived = await page.tell(SHELL_WORLD, "arrived", null, frame).catch(() => true);
  if (!hasArrived) throw new TaskFailure("partly_done", NOT_TAKEN);
  return true;
}

async function press(page: Page, keys: KeyInput[]): Promise<void> {
  for (const key of keys) await page.input.key(key);
}

/** The holder of the keyboard, for a key that must go there and nowhere else. */
export interface Keyboard {
  frame: Frame;
  documentId: string;
  /** The page's name for the focused element, or empty. */
  name: string;
  isField: boolean;
}

export async function findKeyboard(page: Page): Promise<Keyboard> {
  // From the inside out: the innermost frame with the focus has the keyboard.
  for (const frame of page.frames.toReversed()) {
    const answer = await page.tell(SHELL_WORLD, "keyboard", null, frame).catch(() => null);
    const { name, isField } = ensurePlainObject(answer);
    if (typeof name === "string")
      return { frame, documentId: frame.documentId, name, isField: isField === true };
  }
  throw new TaskFailure("not_usable", "Nothing in the page has the keyboard.");
}

export async function assertSameKeyboard(page: Page, { frame, documentId }: Keyboard): Promise<void> {
  const isSame =
    frame.documentId === documentId &&
    (await page.tell(SHELL_WORLD, "keyboard-unchanged", null, frame).catch(() => false)) === true;
  if (!isSame) throw new TaskFailure("stale_observation");
}

/** Presses keys, which paste `pasted`. If the page puts something else in its place, the site gets nothing. */
export async function pressFor(
  page: Page,
  { frame }: Keyboard,
  keys: KeyInput[],
  pasted?: Clipping,
): Promise<void> {
  const text = pasted ? (pasted.texts["text/plain"] ?? "") : null;
  const expect = (one: Frame) => page.tell(SHELL_WORLD, "expect-keyboard", text, one);
  const act = () => press(page, keys);
  const isMet = await guarded(page, frame, expect, pasted ? () => page.clipboard.paste(pasted, act) : act);
  if (!isMet) throw new TaskFailure("stale_observation");
}

async function onlyFor(
  page: Page,
  { frame, element }: ElementRef,
  act: () => Promise<void>,
  text: string | null = null,
): Promise<boolean> {
  const expect = (one: Frame) => page.tell(SHELL_WORLD, "expect", text, one, { element });
  return guarded(page, frame, expect, act);
}

/**
 * Sends input for one element of a frame, which `expect` names to that frame. Any other element that gets in the way,
 * however late, receives none of it, and the answer is false.
 */
async function guarded(
  page: Page,
  frame: Frame,
  expect: (frame: Frame) => Promise<unknown>,
  act: () => Promise<void>,
): Promise<boolean> {
  const others = page.frames.filter((one) => one !== frame);
  await Promise.all([
    expect(frame),
    ...others.map((one) => page.tell(SHELL_WORLD, "expect", null, one).catch(() => {})),
  ]);
  let outcomes: unknown[] = [];
  try {
    await act();
  } finally {
    const ends = [frame, ...others].map((one) =>
      page.tell(SHELL_WORLD, "expected", null, one).catch(() => {}),
    );
    outcomes = await withDeadline(CALM_MS, () => Promise.all(ends)).catch((): unknown[] => []);
  }
  // A frame that has closed, or doesn't answer, counts as the one that got the input.
  const [own, ...elsewhere] = outcomes;
  const wentElsewhere = own === "waiting" && elsewhere.includes("missed");
  return own !== "missed" && !wentElsewhere;
}

/** Waits until the page loads nothing and changes nothing. Returns false if it doesn't come to rest in time. */
export async function untilCalm(page: Page, signal: AbortSignal): Promise<boolean> {
  const end = performance.now() + CALM_MS;
  while (!signal.aborted && performance.now() < end && !page.destroyed) {
    const { documentId } = page.mainFrame;
    const left = end - performance.now();
    const quiet = withDeadline(left, () => page.tell(SHELL_WORLD, "quiet"), { signal });
    const isQuiet = await quiet.then(
      () => true,
      () => false,
    );
    const isWaiting = page.isLoading || page.waitsForDataMs < DATA_MS;
    if (isQuiet && !isWaiting && page.mainFrame.documentId === documentId) return true;
    await sleep(LOOK_AGAIN_MS, signal);
  }
  return false;
}

function assertSameDocument({ frame, documentId }: ElementRef): void {
  if (frame.detached || frame.documentId !== documentId) throw new TaskFailure("stale_observation");
}
