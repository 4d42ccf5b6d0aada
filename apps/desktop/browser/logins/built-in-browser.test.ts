// The import with a real browser on the receiving side.
import { mkdir, symlink } from "node:fs/promises";
import { join } from "node:path";
import { toStoreCookie } from "@tidewell/browser-logins";
import {
  chromiumProfileCandidates,
  deriveChromiumKey,
  openCookieDatabase,
  queryOf,
  readChromiumCookieMetadata,
  readChromiumCookies,
} from "@tidewell/browser-logins/files";
import { expect, onTestFinished, test } from "vitest";
import { openPartition } from "../../shell/index.ts";
import { startSite, testHost } from "../../shell/shell.fixture.ts";
import { createLogins, firefoxProfile, IN_A_DAY, login, temporaryHome } from "./logins.fixture.ts";

async function startBrowser() {
  const site = await startSite({
    "/": ({ headers }, response) => response.end(headers.cookie ?? "nobody"),
  });
  onTestFinished(site.close);
  const host = await testHost({
    "host-resolver-rules": "MAP *.example 127.0.0.1, MAP * ~NOTFOUND , EXCLUDE 127.0.0.1",
  });
  onTestFinished(host.remove);
  const browser = openPartition("persist:tidewell-browser", host);
  const tab = await browser.createPage();
  const port = new URL(site.url).port;
  /** Returns the cookies with which a visitor arrives at the site. */
  const visit = async (name: string) => {
    await tab.load(`http://${name}:${port}/`);
    return tab.run("document.body.innerText");
  };
  return { host, browser, tab, visit };
}

test("a tab is signed in to the chosen site alone, follows its changes, and forgets only what it was given", async () => {
  const { browser, visit } = await startBrowser();
  const home = temporaryHome();
  const firefox = firefoxProfile(home);
  const others = [
    login("news.example", "news-secret"),
    login("shop.example", "script", { name: "js", httpOnly: false }),
  ];
  firefox.write(login(".shop.example", "first"), ...others);
  await browser.cookies.set([{ name: "own", value: "1", url: "http://shop.example/" }]);

  const { sync, setUp } = createLogins({ home, getSession: () => browser, pollIntervalMs: 50 });
  expect(await setUp("shop.example")).toEqual({
    sites: [{ site: "shop.example", synced: 1, failed: 0, removed: 0 }],
  });
  expect(await visit("www.shop.example")).toBe("sid=first");
  expect(await visit("shop.example")).toBe("own=1; sid=first");
  expect(await visit("news.example")).toBe("nobody");

  firefox.write(login(".shop.example", "second"), ...others);
  await expect.poll(() => visit("www.shop.example")).toBe("sid=second");

  await sync.disconnect({ forgetSynced: true });
  expect(await visit("shop.example")).toBe("own=1");
  expect(await sync.getState()).toMatchObject({ configured: false, managedCookieCount: 0 });
});

test("a copy that its site has replaced stays when the others go, and one that can't be copied is told of", async () => {
  const { browser } = await startBrowser();
  const home = temporaryHome();
  firefoxProfile(home).write(
    login("shop.example", "a"),
    login("shop.example", "a", { name: "kept" }),
    login("shop.example", "tab\t", { name: "odd" }),
  );
  const { sync, setUp } = createLogins({ home, getSession: () => browser });
  expect(await setUp("shop.example")).toEqual({
    sites: [{ site: "shop.example", synced: 2, failed: 1, removed: 0 }],
  });
  expect(await sync.getState()).toMatchObject({ status: "error", errorCode: "target_write_failed" });
  const replaced = { name: "sid", value: "new", url: "https://shop.example/", path: "/", secure: true };
  await browser.cookies.set([replaced]);
  await sync.disconnect({ forgetSynced: true });
  expect((await browser.cookies.all()).map(({ name }) => name)).toEqual(["sid"]);
});

test("signing out of a site leaves nothing of it, and all of the others", async () => {
  const { browser, tab, visit } = await startBrowser();
  const expires = IN_A_DAY;
  const url = "https://shop.example/";
  const partitionKey = { topLevelSite: "https://news.example", hasCrossSiteAncestor: true };
  const cookies = [
    { name: "a", value: "1", url, path: "/deep", expires },
    { name: "__Host-Http-b", value: "1", url, path: "/", secure: true, httpOnly: true, expires },
    { name: "c", value: "1", url: "http://www.shop.example/", domain: ".shop.example", expires },
    { name: "", value: "nameless", url, expires },
    { name: "e", value: "1", url, path: "/", secure: true, expires, partitionKey },
  ];
  await browser.cookies.set(cookies);
  await browser.cookies.set([{ name: "sid", value: "1", url: "http://news.example/", expires }]);
  const { sync } = createLogins({ home: temporaryHome(), getSession: () => browser });
  expect((await sync.listSignedInSites()).map(({ site }) => site)).toEqual(["news.example", "shop.example"]);
  expect(await sync.forgetSite("www.shop.example")).toEqual({
    site: "shop.example",
    removed: cookies.length,
  });
  expect((await browser.cookies.all()).map(({ domain }) => domain)).toEqual(["news.example"]);

  for (const site of ["shop.example", "news.example"]) {
    await visit(site);
    await tab.run("localStorage.kept = 1");
  }
  await sync.forgetAll();
  expect(await browser.cookies.all()).toEqual([]);
  for (const site of ["shop.example", "news.example"]) {
    await visit(site);
    expect(await tab.run("localStorage.length")).toBe(0);
  }
});

test("the cookies of a real Chromium are read as it shows them, without those for one other site", async () => {
  const { browser, host } = await startBrowser();
  const expires = IN_A_DAY;
  const url = "https://shop.example/";
  const partitionKey = { topLevelSite: "https://news.example", hasCrossSiteAncestor: true };
  const shown = {
    name: "sid",
    value: "grün",
    path: "/deep",
    httpOnly: true,
    secure: true,
    sameSite: "Lax",
    expires,
  } as const;
  const cookies = [
    { ...shown, domain: ".shop.example" },
    { ...shown, name: "script", url, httpOnly: false },
    { ...shown, name: "framed", url, partitionKey },
    { ...shown, url: "https://myshop.example/" },
  ];
  await browser.cookies.set(cookies);
  await browser.close();

  const home = temporaryHome();
  await mkdir(join(home, ".config"));
  await symlink(join(host.userData, "web/browser"), join(home, ".config/chromium"));
  const [source] = await chromiumProfileCandidates({ platform: "linux", home });
  const database = openCookieDatabase(source?.path ?? "");
  onTestFinished(() => database.close());
  const query = queryOf(database);
  const read = (password: string) => {
    const key = deriveChromiumKey(password, { platform: "linux" });
    return readChromiumCookies(query, { key, sites: ["shop.example"], httpOnlyOnly: true });
  };
  // "peanuts" is Chromium's password when the system has no store to keep one in.
  const found = read("peanuts");
  expect(found.undecryptable).toBe(0);
  expect(found.cookies.map(toStoreCookie)).toEqual([{ ...shown, domain: ".shop.example", url }]);
  expect(read("wrong")).toEqual({ cookies: [], undecryptable: 1 });
  expect(
    readChromiumCookieMetadata(query)
      .map(({ name }) => name)
      .sort(),
  ).toEqual(["script", "sid", "sid"]);
});
