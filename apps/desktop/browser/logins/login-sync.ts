// Copies the sign-ins of one of the person's browsers into the built-in one, for the sites that they choose, and keeps
// both in step until the person takes that back. Nothing is read before they have agreed. Taking back needs no
// question.
import { randomUUID } from "node:crypto";
import { asText } from "@tidewell/base/values.ts";
import {
  fromStoreCookie,
  groupCookiesIntoSites,
  importSourceAvailability,
  type LoginCookie,
  type LoginSite,
  type LoginSource,
  registrableDomain,
} from "@tidewell/browser-logins";
import { type CookieDatabase, openCookieDatabase } from "@tidewell/browser-logins/files";
import { Enrolment, type EnrolmentOptions, type SyncResult } from "./enrolment.ts";
import {
  CANCELLED,
  type CookieSession,
  type ManagedCookie,
  removeManagedCookies,
} from "./managed-cookies.ts";
import { createSourceReader, type SourceReader } from "./read-source.ts";
import { signOutOfSite } from "./sign-out.ts";
import { LoginSources, type PublicSource, publicSource, type SourceOptions } from "./sources.ts";
import {
  type BrowserLoginSyncState,
  emptySyncState,
  normalizeSites,
  type PublicState,
  publicState,
} from "./state.ts";
import { watchFolder } from "./worker.ts";

export interface Confirmation {
  action: "discover" | "read" | "configure" | "resume";
  source?: PublicSource;
  sites?: string[];
}

export interface BrowserLoginSyncOptions
  extends SourceOptions,
    Partial<Omit<EnrolmentOptions, "sources" | "readSourceCookies" | "getSession">> {
  /** Returns the session of the built-in browser. Called for each use, as the session may change. */
  getSession(): CookieSession;
  confirmUserAction(confirmation: Confirmation): Promise<boolean>;
  openDatabase?(path: string): CookieDatabase;
  initialPolicyAllowed?: boolean;
}

interface Preview {
  source: LoginSource;
  cookies: LoginCookie[];
  createdAt: number;
}

const DEFAULT_POLL_INTERVAL_MS = 5_000;
const DEFAULT_WATCH_DEBOUNCE_MS = 750;
const PREVIEW_TTL_MS = 10 * 60_000;

const SETUP_CANCELLED = "Browser login sync setup was cancelled.";
const REMOVAL_FAILED = { status: "error", errorCode: "target_remove_failed" } as const;

export function createBrowserLoginSync(options: BrowserLoginSyncOptions): BrowserLoginSync {
  return new BrowserLoginSync(options);
}

export class BrowserLoginSync {
  readonly sources: LoginSources;
  readonly #options: BrowserLoginSyncOptions;
  readonly #enrolment: Enrolment;
  readonly #readSourceCookies: SourceReader;
  readonly #now: () => number;
  readonly #previews = new Map<string, Preview>();

  constructor(options: BrowserLoginSyncOptions) {
    const { openDatabase = openCookieDatabase, now = Date.now, initialPolicyAllowed } = options;
    this.#options = options;
    this.#now = now;
    this.sources = new LoginSources(options);
    this.#readSourceCookies = createSourceReader(this.sources, openDatabase);
    this.#enrolment = new Enrolment(
      {
        statePath: options.statePath,
        sources: this.sources,
        readSourceCookies: this.#readSourceCookies,
        getSession: options.getSession,
        now,
        pollIntervalMs: options.pollIntervalMs ?? DEFAULT_POLL_INTERVAL_MS,
        watchDebounceMs: options.watchDebounceMs ?? DEFAULT_WATCH_DEBOUNCE_MS,
        watchSource: options.watchSource ?? watchFolder,
      },
      initialPolicyAllowed === true,
    );
  }

  async getState(): Promise<PublicState> {
    await this.#enrolment.load();
    return publicState(this.#enrolment.state, this.#enrolment.isAllowed);
  }

  async listSources() {
    await this.#requireAllowed();
    await this.#confirm({ action: "discover" }, SETUP_CANCELLED);
    return {
      availability: importSourceAvailability(this.sources.platform),
      profiles: (await this.sources.discoverProfiles()).map(publicSource),
    };
  }

  /** Lists the sites to choose from, without the value of any cookie. */
  async preview({ sourceId }: { sourceId?: unknown }) {
    await this.#requireAllowed();
    for (const [id, { createdAt }] of this.#previews) {
      if (createdAt < this.#now() - PREVIEW_TTL_MS) this.#previews.delete(id);
    }
    const source = await this.sources.resolveSource(asText(sourceId));
    await this.#confirm({ action: "read", source: publicSource(source) }, SETUP_CANCELLED);
    const read = await this.#readSourceCookies(source, { metadataOnly: true });
    await this.#requireAllowed();
    const cookies = read.cookies.filter(({ httpOnly }) => httpOnly);
    const previewId = randomUUID();
    this.#previews.set(previewId, { source, cookies, createdAt: this.#now() });
    return {
      previewId,
      source: publicSource(source),
      sites: groupCookiesIntoSites(cookies, { now: this.#now() }),
      cookieCount: cookies.length,
      undecryptable: read.undecryptable,
    };
  }

  async configure(request: { previewId?: unknown; sites?: unknown }): Promise<SyncResult> {
    await this.#requireAllowed();
    const previewId = asText(request.previewId);
    const preview = this.#previews.get(previewId);
    this.#previews.delete(previewId);
    if (!preview) throw new Error("This setup preview has expired. Choose the browser profile again.");
    const { source, cookies } = preview;
    const offered = new Set(groupCookiesIntoSites(cookies, { now: this.#now() }).map(({ site }) => site));
    const sites = normalizeSites(request.sites).filter((site) => offered.has(site));
    if (sites.length === 0) throw new Error("Choose at least one site to sync.");
    await this.#confirm({ action: "configure", source: publicSource(source), sites }, SETUP_CANCELLED);

    const enrolment = this.#enrolment;
    const { epoch } = enrolment;
    // Read before the sync in use is stopped: the system may ask the person for the key, and nothing should wait for
    // that.
    const read = await this.#readSourceCookies(source, { sites });
    await this.#requireAllowed();
    if (epoch !== enrolment.epoch) throw new Error(CANCELLED);
    return enrolment.revoke(async (current) => {
      enrolment.note({
        source: publicSource(source),
        selectedSites: sites,
        userEnabled: true,
        status: "syncing",
        errorCode: null,
        sourceFingerprint: read.fingerprint,
      });
      enrolment.follow();
      return enrolment.bringOver(read, current, true);
    });
  }

  async syncNow(): Promise<SyncResult> {
    await this.#requireAllowed();
    return this.#enrolment.sync();
  }

  async resume(): Promise<SyncResult> {
    await this.#requireAllowed();
    const enrolment = this.#enrolment;
    const enrolled = () => {
      const { source, selectedSites } = enrolment.state;
      if (!source || selectedSites.length === 0) throw new Error("Set up browser login sync first.");
      return source;
    };
    const source = enrolled();
    await this.#confirm({ action: "resume", source }, "Resuming browser login sync was cancelled.");
    await enrolment.change(async () => {
      // Another profile may have been chosen while the question was open.
      if (enrolled().id !== source.id) throw new Error(CANCELLED);
      enrolment.note({ userEnabled: true, status: "syncing" });
      // Watch the source only now, when the sync below can begin. A look in between would ask for the key, and the sync
      // would ask once more.
      await enrolment.save().finally(() => enrolment.follow());
    });
    return enrolment.sync();
  }

  /** Pauses the sync. Copied cookies stay, and can still be removed. */
  pause(): Promise<PublicState> {
    return this.#enrolment.revoke(async () => {
      await this.#disable({ status: "paused" });
      return this.getState();
    });
  }

  async stopSite(site: unknown): Promise<SyncResult> {
    const target = requireSite(site, "Choose a site to stop syncing.");
    return this.#enrolment.revoke(() => this.#stopSite(target));
  }

  /** Ends the import. Copied cookies are removed only with `forgetSynced`. */
  disconnect({ forgetSynced }: { forgetSynced?: unknown }): Promise<SyncResult> {
    return this.#enrolment.revoke(() => this.#disconnect(forgetSynced === true));
  }

  /** Signs the built-in browser out of a site, including sign-ins that the person has made there. */
  async forgetSite(site: unknown): Promise<{ site: string; removed: number }> {
    const target = requireSite(site, "Choose a site to sign out of.");
    return this.#enrolment.revoke(async () => {
      // Sign out even if the site's sync can't be stopped cleanly.
      await this.#stopSite(target).catch(() => {});
      return { site: target, removed: await signOutOfSite(this.#options.getSession(), target) };
    });
  }

  /** Empties the built-in browser, as if it had never been used. */
  forgetAll(): Promise<{ ok: true }> {
    return this.#enrolment.revoke(async () => {
      await this.#disconnect(false);
      await this.#options.getSession().clear();
      return { ok: true };
    });
  }

  async listSignedInSites(): Promise<LoginSite[]> {
    const cookies = await this.#options.getSession().cookies.all();
    return groupCookiesIntoSites(cookies.map(fromStoreCookie), { now: this.#now() });
  }

  /** Applies the organisation's policy. Allowing the import again brings nothing back by itself. */
  async setPolicyAllowed(value: unknown): Promise<PublicState> {
    const enrolment = this.#enrolment;
    const isAllowed = value === true;
    if (isAllowed !== enrolment.isAllowed) {
      enrolment.isAllowed = isAllowed;
      this.#previews.clear();
      if (!isAllowed) await enrolment.revoke(() => this.#disable({ status: "paused" }));
    }
    return this.getState();
  }

  /** Ends the import at once and writes nothing: the stored state is up to date. */
  shutdown(): void {
    this.#enrolment.end();
    this.#previews.clear();
    this.sources.forgetKeys();
  }

  /** Checks the policy. Call this again after every longer wait, as the organisation may have changed it. */
  async #requireAllowed(): Promise<void> {
    await this.#enrolment.load();
    if (!this.#enrolment.isAllowed) {
      throw new Error("Browser login sync is unavailable in this managed Desktop context.");
    }
  }

  async #confirm(confirmation: Confirmation, refusal: string): Promise<void> {
    if (!(await this.#options.confirmUserAction(confirmation))) throw new Error(refusal);
    await this.#requireAllowed();
  }

  /** Switches the sync off until the person agrees anew. */
  async #disable(changes: Partial<BrowserLoginSyncState>): Promise<void> {
    this.sources.forgetKeys();
    this.#enrolment.note({ userEnabled: false, errorCode: null, ...changes });
    await this.#enrolment.save();
  }

  async #stopSite(target: string): Promise<SyncResult> {
    const enrolment = this.#enrolment;
    const { managedCookies, selectedSites } = enrolment.state;
    const others = managedCookies.filter(({ site }) => site !== target);
    const { sites, failedCookies } = await this.#remove(managedCookies.filter(({ site }) => site === target));
    const left = { managedCookies: [...others, ...failedCookies] };
    // If some cookies could not be removed, the site stays chosen, so that the person can try again.
    if (failedCookies.length > 0) await this.#disable({ ...left, ...REMOVAL_FAILED });
    else {
      const selected = selectedSites.filter((site) => site !== target);
      const changes = { ...left, selectedSites: selected };
      if (selected.length === 0) await this.#disable({ ...changes, status: "paused" });
      else {
        enrolment.note(changes);
        enrolment.follow();
        await enrolment.save();
      }
    }
    return { sites };
  }

  #remove(cookies: ManagedCookie[]) {
    return removeManagedCookies(this.#options.getSession(), cookies, this.#enrolment.copies);
  }

  async #disconnect(forgetSynced: boolean): Promise<SyncResult> {
    const { managedCookies } = this.#enrolment.state;
    const { sites, failedCookies } = await this.#remove(forgetSynced ? managedCookies : []);
    if (failedCookies.length === 0) this.#enrolment.copies.clear();
    await this.#disable(
      failedCookies.length > 0 ? { managedCookies: failedCookies, ...REMOVAL_FAILED } : emptySyncState(),
    );
    return { sites };
  }
}

function requireSite(site: unknown, message: string): string {
  const target = registrableDomain(asText(site));
  if (!target) throw new Error(message);
  return target;
}
