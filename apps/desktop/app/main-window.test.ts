/*
 * Runs the keeper of the main window through one long scenario, on a test host with a small local
 * site. The steps build on each other: two requests at once, links that leave the page, a refused
 * and then a granted close, and a second window. The keeper's callbacks write to `opened` and
 * `loads` and read `mayClose`, which is how the test observes and steers it.
 */
import { expect, it, onTestFinished } from "vitest";
import { startSite, testHost } from "../shell/shell.fixture.ts";
import { createMainWindowKeeper } from "./main-window.ts";

it("is one window for all who ask, whose links open elsewhere, and another one after it was closed", async () => {
  const host = await testHost();
  const site = await startSite({
    "/": "<a id=web href=https://example.org/a>a</a> <a id=new target=_blank href=mailto:a@b.example>b</a>",
  });
  onTestFinished(async () => {
    site.close();
    await host.remove();
  });
  const opened: string[] = [];
  let loads = 0;
  let mayClose = false;
  const keeper = createMainWindowKeeper({
    host,
    pageUrl: site.url,
    icon: async () => undefined,
    title: () => "Velmora",
    connect: () => {},
    onPageLoaded: () => {
      loads++;
    },
    // The prefix shows which callback received an address, as both write to one list.
    openInBrowser: (url) => opened.push(`tab ${url}`),
    openExternal: (url) => opened.push(url),
    openPath: () => {},
    quitInProgress: () => false,
    mayLeavePages: async () => true,
    mayClose: async () => mayClose,
    onRepeatedCrash: () => {},
  });
  const [one, two] = await Promise.all([keeper.createMainWindow(), keeper.createMainWindow()]);
  expect([two === one, keeper.current() === one]).toEqual([true, true]);
  // At least one load: the browser may also report the empty document that stood there first.
  expect(loads).toBeGreaterThan(0);

  const { page } = one;
  await page.run("document.querySelector('#web').click()", { userGesture: true });
  await expect.poll(() => opened).toEqual(["tab https://example.org/a"]);
  await page.run("document.querySelector('#new').click()", { userGesture: true });
  await expect.poll(() => opened.slice(1)).toEqual(["mailto:a@b.example"]);
  expect(page.url).toBe(`${site.url}/`);

  await one.closeByUser();
  // `mayClose` is still false, so the page must still answer after the wish to close.
  await page.run("0");
  mayClose = true;
  // Listens before it closes, so that the event can't be missed.
  await Promise.all([one.next("closed"), one.closeByUser()]);
  expect(keeper.current()).toBeUndefined();
  // Without a window the theme is only remembered. The next window gets it before its page loads.
  await keeper.applyNativeTheme("dark");
  const next = await keeper.createMainWindow();
  expect(next).not.toBe(one);
  expect(await next.page.run("matchMedia('(prefers-color-scheme: dark)').matches")).toBe(true);
});
