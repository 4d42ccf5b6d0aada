// Tests that the desktop answers every member of the page's bridge.
import { expect, test } from "vitest";
import { startDesktop } from "./support/desktop.ts";
import { until } from "./support/until.ts";

/**
 * Calling one of these would end or restart the app before the outcomes could be collected.
 */
const ENDS_THE_APP = ["shell.relaunch", "dev.evalRelaunch", "nuke.execute"];

test("every member of the page's bridge is answered", async () => {
  const env = {
    TIDEWELL_DEV_MODE: "1",
    TIDEWELL_EVAL_BROWSER_LOGIN_SYNC: "1",
    // Replaces the releases that the release server would name.
    TIDEWELL_EVAL_RECOVERY_RELEASES: "[]",
  };
  const desktop = await startDesktop({ env });
  const page = await desktop.page();
  await until(() => page.evaluate('globalThis.__tidewellControl?.snapshot().phase === "ready"'));
  // Each member is called without arguments, and listeners such as `onChange` are left out. An
  // outcome is a pair of name and failure, with an empty text for success. The global variable
  // tells the test when all are in.
  await page.evaluate(`{
    const { invokeDesktop, meta, ...families } = __TIDEWELL_DESKTOP__;
    const members = Object.entries(families)
      .flatMap(([family, of]) => Object.entries(of).map(([name, member]) => [family + "." + name, member]))
      .filter(([name]) => !/\\.on[A-Z]/.test(name) && !${JSON.stringify(ENDS_THE_APP)}.includes(name));
    const ask = async ([name, member]) => [name, await Promise.resolve(member()).then(() => "", String)];
    Promise.all(members.map(ask)).then((all) => { globalThis.outcomes = all; });
  }`);
  const outcomes = Object(await until(() => page.evaluate("globalThis.outcomes")));
  // An empty list would pass the next check, so this makes sure that members were found.
  expect(outcomes.length).toBeGreaterThan(60);
  // Other failures count as answers, since a member may well reject a call without arguments.
  const isMissing = ([, failure]: string[]) => /No handler|not implemented/.test(failure ?? "");
  expect(outcomes.filter(isMissing)).toEqual([]);
});
