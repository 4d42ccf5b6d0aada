// What the app looks like: its own name and icon or its organisation's, and its menus.
import { expect, test } from "vitest";
import type { BrowserPage } from "./support/browser.ts";
import { startCloud } from "./support/cloud.ts";
import { startDesktop } from "./support/desktop.ts";
import { call } from "./support/server.ts";
import { until } from "./support/until.ts";

/** Accepts connect links of this computer. */
const env = { TIDEWELL_DEV_MODE: "1" };

const face = async (page: BrowserPage) =>
  Object(
    await page.evaluate("({ title: document.title, icon: document.querySelector('link[rel=icon]')?.href })"),
  );

// The first start accepts a connect link and takes on the organisation's face. The second uses the
// same home without the link, so what it shows must have been kept there.
test("the app bears its organisation's name and icon, also after the next start, until it leaves", async () => {
  const cloud = await startCloud();
  const { links } = (await call(`${cloud.origin}/handover`, "GET")).body;
  const desktop = await startDesktop({ env, args: [links.exchange] });
  const page = await desktop.page();
  const connect = "[...document.querySelectorAll('button')].find(({ innerText }) => innerText === 'Connect')";
  await until(() => page.evaluate(`Boolean(${connect})`));
  const own = await face(page);
  expect(own).toEqual({ title: "Velmora - Dev", icon: expect.stringMatching(/^data:image\/png/) });
  await page.evaluate(`${connect}.click()`);
  // Returning the face itself, not just true, hands the branded title and icon on for comparison
  // after the next start.
  const branded = await until(async () => {
    const now = await face(page);
    return now.title === "Dev Work" && now.icon !== own.icon && now;
  });
  desktop.kill("SIGTERM");
  // The second start takes over this home, so the first process must have ended.
  await desktop.exit;

  const again = await startDesktop({ env, home: desktop.home });
  const nextPage = await again.page();
  await until(() => nextPage.evaluate("globalThis.__tidewellControl?.snapshot().phase === 'ready'"));
  expect(await face(nextPage)).toEqual(branded);
  // The count covers both starts: one request means that the second start showed a kept icon.
  expect(cloud.calls.filter(({ path }) => path === "/brand/icon.png")).toHaveLength(1);
  // With void the expression yields nothing to wait for. Otherwise its value would be a promise
  // that belongs to the page that the reload discards.
  await nextPage.evaluate(`void __TIDEWELL_DESKTOP__.invokeDesktop("clearDesktopBootstrapConfig")
    .then(() => location.reload())`);
  await until(async () => {
    const now = await face(nextPage);
    return now.title === own.title && now.icon === own.icon;
  });
});
