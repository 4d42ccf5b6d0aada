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

/** Clicks the middle of the element that the expression returns, once it has stopped moving. */
export async function clickElement(page: BrowserPage, what: string, element: string, clickCount?: number) {
  let before = "";
  const look = () =>
    page.evaluate(`(() => {
      const element = ${element};
      element?.scrollIntoView({ block: "nearest" });
      const box = element?.getBoundingClientRect();
      return box?.width ? [box.x + box.width / 2, box.y + box.height / 2, Boolean(element.closest(".card"))] : undefined;
    })()`);
  const place = await until(`${what} can be clicked`, async () => {
    const found = await look();
    const isStill = JSON.stringify(found) === before;
    before = JSON.stringify(found);
    if (!Array.isArray(found)) return false;
    if (!isStill) await page.point(found[0], found[1]);
    if (!isStill || !found[2]) return isStill && found;
    // A question notices only after a moment that it has moved, and then takes no click for a while.
    await sleep(150);
    return JSON.stringify(await look()) === before && found;
  });
  if (!Array.isArray(place)) throw new Error(`No place for ${what}`);
  await page.click(place[0], place[1], clickCount);
}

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
