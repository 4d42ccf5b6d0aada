// Sign-ins brought into the desktop app from a browser profile, through its window's page.
import { mkdirSync, readdirSync, readFileSync, statSync } from "node:fs";
import { dirname, join } from "node:path";
import { writeFirefoxStore } from "@tidewell/browser-logins/files";
import { expect, test } from "vitest";
import { type Desktop, startDesktop } from "./support/desktop.ts";
import { until } from "./support/until.ts";

/**
 * Distinctive enough to be searched for in files, output and page without a chance match.
 */
const SECRET = "d5f1-value-of-the-sign-in";

test("the person agrees to each step, and no value of a cookie reaches a file, the output or the page", async () => {
  // The answer is the index of the pressed button, so 0 is "Look for browsers" in the first
  // question and not "Cancel". Three answers serve exactly the three questions expected below.
  const agreed = { kind: "message-box", answer: 0 };
  const desktop = await startDesktop({ answers: [agreed, agreed, agreed] });
  // The folder's name gives the profile its name: from "ab12.person" the app shows "person".
  const profile = join(desktop.home, ".mozilla/firefox/ab12.person/cookies.sqlite");
  mkdirSync(dirname(profile), { recursive: true });
  const cookie = {
    name: "sid",
    value: SECRET,
    host: ".shop.example",
    httpOnly: true,
    expiresAt: 4_000_000_000,
  };
  writeFirefoxStore(profile, [cookie]);

  // The four results come back as one list and are compared by position. Its parts are evaluated
  // in order, so the sites are asked for after configure has finished.
  const heard = await inPage(
    desktop,
    `async ({ sources, preview, configure, signedInSites }) => {
    const { profiles } = await sources();
    const { previewId, sites } = await preview({ sourceId: profiles[0].id });
    const chosen = sites.map(({ site }) => site);
    return [profiles, sites, await configure({ previewId, sites: chosen }), await signedInSites()];
  }`,
  );
  expect(heard).toMatchObject([
    [{ label: "Firefox", profile: "person" }],
    [{ site: "shop.example", preselected: true }],
    { sites: [{ site: "shop.example", synced: 1 }] },
    [{ site: "shop.example" }],
  ]);
  // The lists must be equally long, so no further question was asked. The default button is number
  // 1, "Cancel": pressing Enter without reading agrees to nothing.
  expect(await desktop.shown()).toMatchObject([
    {
      title: "Look for browser profiles?",
      message: "Supported browser profiles on this computer",
      buttons: ["Look for browsers", "Cancel"],
      defaultId: 1,
    },
    { title: "Read logins from this browser?", message: "Firefox · person" },
    { title: "Enable browser login sync?", detail: expect.stringContaining("disconnect: shop.example.") },
  ]);
  // Give no more answers: without consent, no sign-in is imported.
  expect(await inPage(desktop, "({ pause, resume }) => pause().then(resume)")).toBe(
    "Resuming browser login sync was cancelled.",
  );
  // Only an evaluation may make browser profiles, so the page has no such function.
  expect(await inPage(desktop, "({ writeTestStore }) => typeof writeTestStore")).toBe("undefined");

  desktop.kill("SIGTERM");
  // Wait for the end of the app before searching, as it could still write a file until then.
  expect(await desktop.exit).toBe(0);
  // The profile itself has to contain the value, so it is left out of the search.
  const files = filesIn(desktop.home).filter((path) => path !== profile);
  // Finding this file proves that the search looks where the app writes. Otherwise an empty list
  // of hits would mean little.
  expect(files.map((path) => path.slice(desktop.home.length + 1))).toContain(
    "profile/browser-login-sync.json",
  );
  // Compares bytes and not decoded text, so that databases and other binary files are searched
  // too.
  expect(files.filter((path) => readFileSync(path).includes(SECRET))).toEqual([]);
  expect(JSON.stringify(heard) + desktop.output.text).not.toContain(SECRET);
});

/** Runs a function in the page with `browserLogins`. Returns its result, or the message of its error. */
async function inPage(desktop: Desktop, work: string): Promise<unknown> {
  const page = await desktop.page();
  await until(() => page.evaluate("typeof __TIDEWELL_DESKTOP__ === 'object'"));
  // The result goes through a global variable, which is cleared first, as a former outcome would
  // end the wait at once. It is wrapped in an object so that a result such as false or an empty
  // text also counts as an outcome.
  await page.evaluate(`{
    globalThis.outcome = undefined;
    Promise.resolve(__TIDEWELL_DESKTOP__.browserLogins).then(${work}).then(
      (value) => { globalThis.outcome = { value }; },
      (error) => { globalThis.outcome = { value: error.message }; },
    );
  }`);
  return Object(await until(() => page.evaluate("globalThis.outcome"))).value;
}

function filesIn(folder: string): string[] {
  // The names are relative to the folder and include subfolders, hence the join and the check for
  // real files.
  const entries = readdirSync(folder, { recursive: true, encoding: "utf8" });
  return entries.map((name) => join(folder, name)).filter((path) => statSync(path).isFile());
}
