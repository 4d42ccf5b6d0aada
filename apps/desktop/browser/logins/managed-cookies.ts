// Replaces and removes cookies in the built-in browser, but only those that the import has put there.
import {
  cookieAddress,
  cookiesForSites,
  fromStoreCookie,
  type LoginCookie,
  registrableDomain,
  toStoreCookie,
} from "@tidewell/browser-logins";
import type { Partition } from "../../shell/index.ts";
import type { Copies } from "./copies.ts";

/** The parts of the built-in browser's session that the import uses. */
export type CookieSession = Pick<Partition, "cookies" | "clear">;

export interface ManagedCookie {
  host: string;
  name: string;
  path: string;
  secure: boolean;
  site: string;
}

export interface SiteTally {
  site: string;
  synced: number;
  failed: number;
  removed: number;
}

export function managedCookie({ host, name, path, secure }: LoginCookie): ManagedCookie {
  return { host, name, path: path || "/", secure, site: registrableDomain(host) };
}

/** Identifies a cookie. One for a host alone, and one for the hosts below it as well, are two different cookies. */
export function cookieIdentity({ host, path, name }: Pick<LoginCookie, "host" | "path" | "name">): string {
  return `${host.toLowerCase()}\0${path || "/"}\0${name}`;
}

export const CANCELLED = "sync-cancelled";

export interface Reconciliation {
  session: CookieSession;
  /** The cookies as read from the source. */
  cookies: readonly LoginCookie[];
  /** The sites that the person has chosen. */
  sites: readonly string[];
  managed: readonly ManagedCookie[];
  copies: Copies;
  /** True if the person has just chosen these sites. Their cookies then replace any sign-in made here. */
  isAnew: boolean;
  /** False if some cookies could not be read. One that is missing may then still exist in the source. */
  isComplete: boolean;
  now(): number;
  /** Checked around every change. Once it returns false, there are no more changes. */
  isCurrent(): boolean;
  /** Called at once with every change, so that a cancellation knows all the cookies that are there. */
  publish(managed: ManagedCookie[]): void;
}

/** Copies what has changed in the source. What the sites have changed here since stays as it is. */
export async function reconcileCookies(work: Reconciliation): Promise<SiteTally[]> {
  const { session, cookies, sites, copies, isAnew, isComplete, isCurrent, now } = work;
  const wanted = new Map(
    cookiesForSites(cookies, sites)
      .filter((cookie) => cookie.httpOnly && cookie.name !== "" && isAlive(cookie, now()))
      .map((cookie) => [cookieIdentity(cookie), cookie]),
  );
  const here = await valuesIn(session);
  const own = work.managed.filter((cookie) => isStillOurs(cookie, here, copies));
  const managed = new Map(own.map((cookie) => [cookieIdentity(cookie), cookie]));
  const tallies = new Tallies(sites);
  const assertCurrent = () => {
    if (!isCurrent()) throw new Error(CANCELLED);
  };
  const publish = () => work.publish([...managed.values()]);

  assertCurrent();
  if (own.length < work.managed.length) publish();
  for (const [identity, cookie] of wanted) {
    if (!isAnew && !copies.isDue(identity, cookie, here.get(identity), now())) {
      tallies.count(cookie, "synced");
      continue;
    }
    assertCurrent();
    const isThere = await succeeds(session.cookies.set([toStoreCookie(cookie)]));
    if (isThere) {
      managed.set(identity, managedCookie(cookie));
      copies.note(identity, cookie);
      publish();
    }
    assertCurrent();
    tallies.count(cookie, isThere ? "synced" : "failed");
  }

  if (!isComplete || tallies.hasFailed) return tallies.changed;
  for (const [identity, cookie] of [...managed]) {
    if (wanted.has(identity)) continue;
    assertCurrent();
    const isGone = await succeeds(session.cookies.remove(cookieAddress(cookie)));
    if (isGone) {
      managed.delete(identity);
      publish();
    }
    assertCurrent();
    tallies.count(cookie, isGone ? "removed" : "failed");
  }
  if (!tallies.hasFailed) copies.keepOnly(wanted);
  return tallies.changed;
}

/** Removes copied cookies. Those that a site has replaced since stay, and count as the site's own from now on. */
export async function removeManagedCookies(
  session: CookieSession,
  cookies: readonly ManagedCookie[],
  copies: Copies,
): Promise<{ sites: SiteTally[]; failedCookies: ManagedCookie[] }> {
  const tallies = new Tallies([]);
  const failedCookies: ManagedCookie[] = [];
  const here = cookies.length > 0 ? await valuesIn(session) : new Map();
  for (const cookie of cookies) {
    if (!isStillOurs(cookie, here, copies)) continue;
    const isGone = await succeeds(session.cookies.remove(cookieAddress(cookie)));
    tallies.count(cookie, isGone ? "removed" : "failed");
    if (!isGone) failedCookies.push(cookie);
  }
  return { sites: tallies.changed, failedCookies };
}

/**
 * Returns the values in the built-in browser by the identities of the cookies. If the browser can't be read, the values
 * are missing, and each change will fail by itself.
 */
async function valuesIn({ cookies }: CookieSession): Promise<ReadonlyMap<string, string>> {
  const all = await cookies.all().catch(() => []);
  const ordinary = all.filter(({ partitionKey }) => !partitionKey);
  return new Map(ordinary.map((cookie) => [cookieIdentity(fromStoreCookie(cookie)), cookie.value]));
}

function isStillOurs(cookie: ManagedCookie, here: ReadonlyMap<string, string>, copies: Copies): boolean {
  const identity = cookieIdentity(cookie);
  return !copies.isReplaced(identity, here.get(identity));
}

/** A cookie that expires this very moment still counts. */
function isAlive({ expiresAt }: LoginCookie, now: number): boolean {
  return expiresAt === null || expiresAt * 1000 >= now;
}

async function succeeds(work: Promise<unknown>): Promise<boolean> {
  return work.then(
    () => true,
    () => false,
  );
}

class Tallies {
  readonly #tallies = new Map<string, SiteTally>();

  constructor(sites: readonly string[]) {
    for (const site of sites) this.#of(site);
  }

  count({ host }: { host: string }, what: "synced" | "failed" | "removed"): void {
    this.#of(registrableDomain(host))[what]++;
  }

  get changed(): SiteTally[] {
    return [...this.#tallies.values()].filter(({ synced, failed, removed }) => synced + failed + removed > 0);
  }

  get hasFailed(): boolean {
    return this.changed.some(({ failed }) => failed > 0);
  }

  #of(site: string): SiteTally {
    const tally = this.#tallies.get(site) ?? { site, synced: 0, failed: 0, removed: 0 };
    this.#tallies.set(site, tally);
    return tally;
  }
}
