import { mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import Database from "libsql";
import { expect, onTestFinished, test } from "vitest";
import {
  deriveChromiumKey,
  firefoxProfileCandidates,
  openCookieDatabase,
  queryOf,
  readChromiumCookies,
  readFirefoxCookies,
  writeFirefoxStore,
} from "./files.ts";
import { groupCookiesIntoSites, registrableDomain } from "./index.ts";
import { copyHalfWritten, writeChromiumStore } from "./stores.fixture.ts";

test.each([
  [".Shop.Example.co.uk", "example.co.uk"],
  ["https://a.b.example/x", "b.example"],
  ["me.github.io", "me.github.io"],
  ["github.io", ""],
  ["127.0.0.1", "127.0.0.1"],
  ["localhost", "localhost"],
  ["", ""],
  ["a b%", ""],
])("the site of %j is %j", (host, site) => expect(registrableDomain(host)).toBe(site));

test("each site is offered once, unless its cookies have expired, and a bank isn't ticked at first", () => {
  const now = 1_000_000;
  const cookie = (host: string, expiresAt: number | null) => {
    return { host, name: "a", path: "/", secure: true, httpOnly: true, expiresAt, lastAccessedAt: 5 };
  };
  const cookies = [
    cookie(".shop.example", 1000),
    cookie("www.shop.example", null),
    cookie("mybank.example", null),
  ];
  const sites = groupCookiesIntoSites([...cookies, cookie("old.example", 999)], { now });
  expect(sites).toEqual([
    { site: "mybank.example", category: "finance", preselected: false, lastUsedAt: 5 },
    { site: "shop.example", category: "ordinary", preselected: true, lastUsedAt: 5 },
  ]);
});

function storePath() {
  const folder = mkdtempSync(join(tmpdir(), "tidewell-cookies-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  return join(folder, "cookies.sqlite");
}

test("profiles of two packages of Firefox are two, also where one was made from the other", async () => {
  const home = dirname(storePath());
  const paths = [".mozilla/firefox", "snap/firefox/common/.mozilla/firefox"].map((root) =>
    join(home, root, "ab12.default/cookies.sqlite"),
  );
  for (const path of paths) {
    mkdirSync(dirname(path), { recursive: true });
    writeFirefoxStore(path, []);
  }
  expect(await firefoxProfileCandidates({ platform: "linux", home })).toMatchObject([
    { id: "firefox:ab12.default", profile: "default", path: paths[0] },
    {
      id: "firefox:ab12.default in snap/firefox/common/.mozilla/firefox",
      profile: "default in snap/firefox/common/.mozilla/firefox",
      path: paths[1],
    },
  ]);
});

const OPTIONS = { sites: ["shop_a.example"], httpOnlyOnly: true };

test("only cookies of the chosen sites and of no container are read, in old and new layouts", () => {
  const path = storePath();
  const hosts = [
    "shop_a.example",
    ".shop_a.example",
    "www.shop_a.example",
    "shopXa.example",
    "my.shop_a.example.net",
  ];
  writeFirefoxStore(
    path,
    hosts.map((host) => ({
      name: "sid",
      value: host,
      host,
      httpOnly: true,
      expiresAt: 2_000_000_000,
      sameSite: 256,
    })),
  );
  const database = new Database(path);
  onTestFinished(() => void database.close());
  const query = queryOf(database);
  const read = () => readFirefoxCookies(query, OPTIONS).cookies;
  expect(read().map(({ value }) => value)).toEqual(hosts.slice(0, 3));
  expect(read()[0]).toMatchObject({ expiresAt: 2_000_000_000, sameSite: undefined });
  database.exec(`UPDATE moz_cookies SET expiry = expiry * 1000; PRAGMA user_version = 16;
    UPDATE moz_cookies SET originAttributes = '^userContextId=1' WHERE host LIKE 'www%'`);
  expect(read().map(({ host, expiresAt }) => [host, expiresAt])).toEqual([
    [hosts[0], 2_000_000_000],
    [hosts[1], 2_000_000_000],
  ]);
});

test("a sealed value counts only for the host that it was sealed for", () => {
  const path = storePath();
  writeChromiumStore(path, "pw", [{ name: "sid", value: "1", host: "other.example" }]);
  const database = new Database(path);
  onTestFinished(() => void database.close());
  database.exec("UPDATE cookies SET host_key = 'shop_a.example'");
  const key = deriveChromiumKey("pw", { platform: "darwin" });
  expect(readChromiumCookies(queryOf(database), { ...OPTIONS, key })).toEqual({
    cookies: [],
    undecryptable: 1,
  });
});

test("what a killed browser had half written doesn't count", () => {
  const path = storePath();
  const cookies = Array.from({ length: 500 }, (_, index) => {
    return { name: `${index}`, value: "v".repeat(500), host: "shop_a.example", httpOnly: true };
  });
  writeFirefoxStore(path, cookies);
  copyHalfWritten(path, `${path}.copy`);
  const database = openCookieDatabase(`${path}.copy`);
  onTestFinished(() => database.close());
  const read = readFirefoxCookies(queryOf(database), OPTIONS).cookies;
  expect(read.filter(({ value }) => value?.length === 500)).toHaveLength(500);
});
