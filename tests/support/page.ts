// Acts on the app's page as a person does: reads, clicks and types.

import { sleep } from "../../packages/base/deadline.ts";
import type { BrowserPage } from "./browser.ts";
import { until } from "./until.ts";

export const isReady = (page: BrowserPage) =>
  until("the page is ready", () =>
    page.evaluate('globalThis.__tidewellControl?.snapshot().phase === "ready"'),
  );

export const shows = (page: BrowserPage, text: string) =>
  until(`the page shows "${text}"`, () =>
    page.evaluate(`document.body.innerText.includes(${JSON.stringify(text)})`),
  );

export const ask = async (page: BrowserPage, prompt: string) => {
  await until("the message field has the keys", () =>
    page.evaluate(`document.activeElement?.ariaLabel === "Message"`),
  );
  await page.type(prompt);
  await page.press("Enter");
};

/** Clicks the middle of the button with this name. */
export async function click(page: BrowserPage, name: string, clickCount?: number) {
  await clickElement(page, `"${name}"`, buttonCalled(name), clickCount);
}

/** Types into the field with this name. */
export async function fill(page: BrowserPage, name: string, text: string) {
  const isCalled = `[field.ariaLabel, field.labels?.[0]?.innerText.trim()].includes(${JSON.stringify(name)})`;
  const field = `[...document.querySelectorAll("input, textarea")].find((field) => !field.closest("[data-unread]") && ${isCalled})`;
  await clickElement(page, `the field "${name}"`, field);
  await page.type(text);
}

function buttonCalled(name: string): string {
  const isCalled = `[button.ariaLabel, button.innerText.trim()].includes(${JSON.stringify(name)})`;
  // Elements under another page can't be clicked, nor those in a disabled group or of a question that has just appeared.
  return `[...document.querySelectorAll("button")].find((button) => !button.closest("[inert], [data-unread]") && !button.matches(":disabled") && ${isCalled})`;
}

/**
 * Clicks the middle of the element that the expression returns, once it has stopped moving. If something else has moved
 * there at the last moment, the click is stopped before it does anything, and tried again.
 */
export async function clickElement(page: BrowserPage, what: string, element: string, clickCount?: number) {
  let before = "";
  const look = () =>
    page.evaluate(`(() => {
      const element = ${element};
      element?.scrollIntoView({ block: "nearest" });
      const box = element?.getBoundingClientRect();
      return box?.width ? [box.x + box.width / 2, box.y + box.height / 2, Boolean(element.closest(".card"))] : undefined;
    })()`);
  await until(`${what} can be clicked`, async () => {
    const found = await look();
    const isStill = JSON.stringify(found) === before;
    before = JSON.stringify(found);
    if (!Array.isArray(found)) return false;
    const [x, y, isInCard] = found;
    if (!isStill) await page.point(x, y);
    // A question notices only after a moment that it has moved, and then takes no click for a while.
    if (isStill && isInCard) await sleep(150);
    if (!isStill || !(await page.evaluate(aimAt(element, x, y)))) return false;
    await page.click(x, y, clickCount);
    return (await page.evaluate("globalThis.hasMissed?.()")) !== true;
  });
}

/** Returns false if the element has moved. Else stops the next click if it reaches anything but what is there now. */
const aimAt = (element: string, x: number, y: number) => `(() => {
  const element = ${element};
  const box = element?.getBoundingClientRect();
  if (!box || box.x + box.width / 2 !== ${x} || box.y + box.height / 2 !== ${y}) return false;
  const aim = document.elementFromPoint(${x}, ${y});
  const types = ["pointerdown", "mousedown", "pointerup", "mouseup", "click", "dblclick"];
  let missed = false;
  const check = (event) => {
    if (event.target === aim || element.contains(event.target)) return;
    missed = true;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  // Only the first of each: the click on a label makes another one, on its field.
  for (const type of types) addEventListener(type, check, { capture: true, once: true });
  globalThis.hasMissed = () => {
    delete globalThis.hasMissed;
    for (const type of types) removeEventListener(type, check, true);
    return missed;
  };
  return true;
})()`;

/**
 * Stops the page's clock, for code that tells fast clicks from slow ones: a busy machine may be slower than any hand.
 */
export const stopClock = (page: BrowserPage) =>
  page.evaluate("{ const now = performance.now(); performance.now = () => now; }");

export const startClock = (page: BrowserPage) => page.evaluate("delete performance.now");

/**
 * Clicks into an App, and clicks again if need be. The browser ignores a click into another site's frame that has just
 * moved.
 */
export async function clickApp(page: BrowserPage, shown: string) {
  let clickedAt = Number.NEGATIVE_INFINITY;
  await until(`a click on the App shows "${shown}"`, async () => {
    if (performance.now() > clickedAt + 2000) {
      await clickElement(page, "the App", `document.querySelector(".app iframe")`);
      clickedAt = performance.now();
    }
    return page.evaluate(`document.body.innerText.includes(${JSON.stringify(shown)})`);
  });
}
