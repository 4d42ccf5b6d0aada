// The way back to an earlier version. The page names only a version. The installer for it is found and checked here,
// and checked again at the moment of use.
import type { Transport } from "@tidewell/base/transports.ts";
import { ensurePlainObject } from "@tidewell/base/values.ts";
import type { UpdateClient } from "../shell/index.ts";
import { isOpenedHere, type RecoveryArtifact } from "./artifacts.ts";
import {
  compareStableVersions,
  compatibleRecoveryReleases,
  loadVelmoraRecoveryCatalog,
  type RecoveryRelease,
  resolveRecoveryArtifact,
} from "./catalog.ts";
import { applyUpdaterFeed, readUpdaterChannel, type UpdatedApp } from "./channels.ts";
import { type EvaluationRelease, evalRecoveryReleases } from "./evaluation.ts";
import { updateFailureText } from "./failure-words.ts";
import {
  type RecoveryState,
  readRecoveryState,
  recordHealthyVersion,
  recoveryVersionMarkers,
} from "./healthy-record.ts";
import {
  type CachedInstaller,
  cacheRunningProgram,
  cacheVerifiedRecoveryArtifact,
  readCachedRecoveryArtifact,
  verifyCachedRecoveryArtifact,
} from "./installer-cache.ts";
import type { Updater } from "./updater.ts";
import { compareVersions, stableVersion } from "./versions.ts";

export interface RecoveryOptions {
  app: UpdatedApp;
  /** Sends requests through the shell's network settings. */
  fetch: Transport;
  /** Opens a file with the system's program for it. Returns why that failed, or an empty text. */
  openFile(path: string): Promise<string>;
  updater: Pick<Updater, "ensureClient" | "downloadAndStage" | "preventPendingInstall">;
  env?: NodeJS.ProcessEnv;
}

/**
 * "install" means that the app quits and is replaced, "installer" that the person must finish in
 * the opened installer, and "eval" that a request was only noted.
 */
export type RecoveryCommandResult =
  | { ok: true; action: "install" | "eval" }
  | { ok: true; action: "installer"; message: string }
  | { ok: false; reason: string };

type Candidate = RecoveryRelease | EvaluationRelease;

interface Listing {
  candidates: Candidate[];
  /** Why further versions are missing, if that is known. */
  reason?: string | undefined;
}

const INSTALLER_OPEN: RecoveryCommandResult = {
  ok: true,
  action: "installer",
  message: "The verified installer is open. Follow the operating system steps to finish.",
};
const CHANGED = "The cached recovery installer could not be verified. Retry while online.";
const NOT_LISTED = "That recovery version is no longer available. Retry the release list.";
const NOT_OPENED = "This package cannot open the recovery installer.";

/**
 * Finds and installs earlier versions. `use` and `restorePrevious` must not run beside the updater's operations;
 * `index.ts` puts them in one queue.
 */
export class Recovery {
  readonly #options: RecoveryOptions;
  readonly #app: UpdatedApp;
  /**
   * The last list is the only source of choices for `use` and `restorePrevious`. Until `list` has
   * run, both refuse.
   */
  #candidates: Candidate[] = [];
  /** What evaluations have asked for, instead of real installations. */
  readonly #witness = {
    installRequests: [] as { version: string; artifactUrl: string }[],
    openedArtifactUrls: [] as string[],
    quitRequested: false,
  };

  constructor(options: RecoveryOptions) {
    this.#options = options;
    this.#app = options.app;
  }

  recordHealthy(): Promise<RecoveryState> {
    return recordHealthyVersion(this.#app, this.#app.version);
  }

  async list(policy: unknown) {
    // Evaluation releases replace the real list entirely: neither the policy, the cache nor the
    // release host is consulted. Even an empty array does so, since it is truthy.
    const evaluated = evalRecoveryReleases(this.#env, this.#app);
    const { candidates, reason } = evaluated ? { candidates: evaluated } : await this.#list(policy);
    this.#candidates = candidates;
    // The page gets only id, version and marking. Address, digest and file path stay here, so it
    // can't hand back altered ones.
    return {
      ok: true,
      ...(reason && { reason }),
      releases: this.#candidates.map(({ id, version, marking }) => ({ id, version, marking })),
    };
  }

  /**
   * Takes one of three ways. A kept file is taken back in place if the program is one file, or
   * else opened as an installer. Without a kept file the artifact is looked up again, then
   * installed by the updater, or downloaded and opened if there is no client.
   */
  async use(id: unknown): Promise<RecoveryCommandResult> {
    const version = stableVersion(id);
    const candidate = this.#candidates.find((one) => one.id === version);
    if (!candidate) return refuse(NOT_LISTED);
    if ("eval" in candidate) return this.#witnessUse(candidate);
    if (compareStableVersions(candidate.version, this.#app.version) === 0) {
      return refuse("That version is already installed.");
    }
    const client = await this.#options.updater.ensureClient();
    // Asked before any download or file exchange, so that a program which can't be replaced is
    // left as it is.
    const obstacle = await client?.oneFile?.obstacle();
    if (obstacle) return refuse(obstacle);
    const { artifact, cachedFilePath } = candidate;
    // A kept installer is opened even when there is an updater client, because this way needs no
    // network.
    if (cachedFilePath && !client?.oneFile) return this.#open(cachedFilePath, artifact, CHANGED);
    try {
      if (client?.oneFile && cachedFilePath) {
        if (!(await verifyCachedRecoveryArtifact(cachedFilePath, artifact))) return refuse(CHANGED);
        // Must come before `#restart`, which may replace the cache with the running version and so
        // remove the very file that is taken back here.
        await client.oneFile.takeBack(cachedFilePath, artifact.sha512);
        // The await matters: without it a rejected promise would leave the try block, and the
        // catch below would neither stop the pending install nor turn the error into a refusal.
        return await this.#restart(client);
      }
      const fresh = await resolveRecoveryArtifact(this.#source, candidate.version, this.#options.fetch);
      // The release may have changed since it was listed. Both address and digest must still be
      // those of the listed candidate, or the person would get something other than what was
      // chosen.
      if (!fresh || fresh.url !== artifact.url || fresh.sha512 !== artifact.sha512) {
        return refuse("This installer could not be verified. Refresh the list and try again.");
      }
      return await (client ? this.#install(client, fresh.version) : this.#download(fresh));
    } catch (error) {
      // The failed attempt may have left the client pointing at or holding the older version,
      // which must not be installed when the app quits.
      if (client) this.#options.updater.preventPendingInstall(client);
      return refuse(updateFailureText(error));
    }
  }

  async restorePrevious(): Promise<RecoveryCommandResult> {
    const previous = this.#candidates.find(({ marking }) => marking === "previous");
    return previous ? this.use(previous.id) : refuse("No verified previous version is available.");
  }

  evalSnapshot() {
    return { candidates: this.#candidates, releases: this.#candidates, ...this.#witness };
  }

  /** Keeps the running version, so that the next update can be undone. Only if this version has started well. */
  async keepCurrentRelease(): Promise<CachedInstaller | undefined> {
    const version = stableVersion(this.#app.version);
    // A version without a healthy start must not push out a good one. If 1.0.1 runs while the
    // record still says 1.0.0, nothing is written and the kept 1.0.0 stays.
    if (!version || (await readRecoveryState(this.#app)).currentVersion !== version) return undefined;
    const cached = await readCachedRecoveryArtifact(this.#app, this.#app);
    // Already kept and checked, so repeated calls cost neither a download nor a copy.
    if (cached?.artifact.version === version) return cached;
    const client = await this.#options.updater.ensureClient();
    if (client?.oneFile) return cacheRunningProgram(this.#app, version, client.oneFile);
    const artifact = await resolveRecoveryArtifact(this.#app, version, this.#options.fetch);
    // An installer that can't be opened on this system would be no way back, so it isn't
    // downloaded at all.
    if (!artifact || !isOpenedHere(this.#app, artifact)) return undefined;
    const filePath = await cacheVerifiedRecoveryArtifact(this.#app, artifact, this.#options.fetch);
    return { artifact, filePath };
  }

  get #env(): NodeJS.ProcessEnv {
    return this.#options.env ?? process.env;
  }

  /**
   * For Linux, ignore the feed: release hosts list installers for Windows. The file for Linux lies in the folder of its
   * version.
   */
  get #source(): UpdatedApp {
    return this.#app.platform === "linux" ? { ...this.#app, recoveryFeed: null } : this.#app;
  }

  async #list(policy: unknown): Promise<Listing> {
    const app = this.#app;
    if (app.platform === "linux") {
      const { oneFile } = (await this.#options.updater.ensureClient()) ?? {};
      // On Linux the program's own file has to be replaced. Without a client that can do so, the
      // list is empty and says why, before any request for releases.
      const reason = oneFile ? await oneFile.obstacle() : "unavailable";
      if (reason) return { candidates: [], reason };
    }
    const { versions, minimumVersion, allowedVersions } = ensurePlainObject(policy);
    const known = await readRecoveryState(app);
    const found = await readCachedRecoveryArtifact(app, app);
    const cached = found && isOpenedHere(app, found.artifact) ? found : undefined;
    const named = Array.isArray(versions) ? versions : [];
    const offered = app.recoveryFeed && (await loadVelmoraRecoveryCatalog(app, this.#options.fetch));
    // Where there is a release feed, its catalog decides and the versions in the policy are
    // ignored. Without a feed, those named versions are the starting point.
    const catalog = app.recoveryFeed ? (offered || []).map(({ version }) => version) : named;
    // The list may hold repeats and gaps: the running version is often in the catalog too, and the
    // record may know no previous version.
    const candidates = await compatibleRecoveryReleases({
      versions: [
        ...catalog,
        app.version,
        known.currentVersion,
        known.previousVersion,
        cached?.artifact.version,
      ],
      ...recoveryVersionMarkers(app.version, known),
      minimumVersion,
      allowedVersions,
      resolveArtifact: async (version) => {
        // The kept installer goes before the network, and its path marks the candidate so that
        // `use` needs no download.
        if (cached?.artifact.version === version)
          return { ...cached.artifact, cachedFilePath: cached.filePath };
        // An empty catalog means that there is no network.
        return catalog.length > 0
          ? resolveRecoveryArtifact(this.#source, version, this.#options.fetch)
          : undefined;
      },
    });
    // "offline" appears only if there is a feed whose catalog didn't load. A catalog that loaded
    // but is empty gives no reason.
    return { candidates, reason: app.recoveryFeed && !offered ? "offline" : undefined };
  }

  #witnessUse({ version, artifact: { url } }: EvaluationRelease): RecoveryCommandResult {
    if (this.#env.TIDEWELL_EVAL_RECOVERY_CANDIDATES) {
      this.#witness.installRequests.push({ version, artifactUrl: url });
    } else {
      this.#witness.openedArtifactUrls.push(url);
    }
    return { ok: true, action: "eval" };
  }

  async #install(client: UpdateClient, target: string): Promise<RecoveryCommandResult> {
    const channel = await readUpdaterChannel(this.#app);
    // The feed is set to the target's place and older versions are permitted, since an updater
    // normally goes only forward. This has to precede the check, which asks that feed.
    applyUpdaterFeed(this.#source, client, { channel, target, allowOlder: true });
    const found = await client.check();
    // The feed may answer with something else. With target 1.0.0 and an answer of 1.0.1 this
    // throws before the download, and `use` turns the error into a refusal.
    if (compareVersions(found?.version, target) !== 0) {
      throw new Error("Recovery manifest resolved to a different version.");
    }
    if (!stableVersion(this.#app.version)) throw new Error("Installed version could not be validated.");
    await this.#options.updater.downloadAndStage(client, target);
    return this.#restart(client);
  }

  async #restart(client: UpdateClient): Promise<RecoveryCommandResult> {
    // Keep this version too, so that the person can return to it.
    if (client.oneFile) {
      // Has to finish before the app quits. A failure is only logged, because going back matters
      // more than being able to return afterwards.
      await this.keepCurrentRelease().catch((error) => {
        console.warn("[updater] could not keep the version that is replaced", error);
      });
    }
    client.quitAndInstall();
    return { ok: true, action: "install" };
  }

  async #download(artifact: RecoveryArtifact): Promise<RecoveryCommandResult> {
    // Checked first, so that an installer this package can't open neither costs a download nor
    // replaces the kept one.
    if (!isOpenedHere(this.#app, artifact)) return refuse(NOT_OPENED);
    const path = await cacheVerifiedRecoveryArtifact(this.#app, artifact, this.#options.fetch);
    return this.#open(path, artifact, "The downloaded recovery installer could not be verified.");
  }

  async #open(path: string, artifact: RecoveryArtifact, unverified: string): Promise<RecoveryCommandResult> {
    // Verified directly before opening, even right after a download, since the file may have
    // changed on disk since it was listed or written.
    if (!(await verifyCachedRecoveryArtifact(path, artifact))) return refuse(unverified);
    const problem = await this.#options.openFile(path);
    return problem ? refuse(problem) : INSTALLER_OPEN;
  }
}

function refuse(reason: string): RecoveryCommandResult {
  return { ok: false, reason };
}
