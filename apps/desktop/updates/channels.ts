// Which releases a copy of the app follows, and where it finds them.
import { rm } from "node:fs/promises";
import { join } from "node:path";
import { errorMessage } from "@tidewell/base/errors.ts";
import { jsonFileText, writeFileAtomic } from "@tidewell/base/files.ts";
import { readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import { ensurePlainObject, parseJsonOrNothing, withoutTrailingSlashes } from "@tidewell/base/values.ts";
import { buildSettings } from "@tidewell/types";
import type { UpdateClient } from "../shell/index.ts";
import { compareVersions, stableVersion } from "./versions.ts";

export type ReleaseChannel = "stable" | "alpha";
export type Flavor = "public" | "cloud" | "enterprise";

/** The running copy of the app. */
export interface UpdatedApp {
  userData: string;
  home: string;
  version: string;
  isPackaged: boolean;
  platform: string;
  arch: string;
  /** True for an x64 build on an arm64 Mac. */
  isTranslated?: boolean;
  distribution: Flavor;
  /**
   * Address of the feed that lists every release for all systems. Without one, each version has a folder of its own.
   */
  recoveryFeed: string | null;
}

export interface ChannelState {
  channel: ReleaseChannel;
  feedUrl: string;
  currentVersion: string;
}

export const SHIP_IT_DEFAULTS_DOMAIN = "com.marblefinch.tidewell.ShipIt";

/** Returns the name that a distribution's releases have in a feed. */
export function manifestChannelOf(distribution: Flavor): string {
  return distribution === "public" ? "latest" : distribution;
}

/** Returns the channel to follow. Only public builds for macOS have an alpha. */
export function normalizeUpdaterChannel(value: unknown, app: Pick<UpdatedApp, "platform" | "distribution">) {
  const hasAlpha = app.platform === "darwin" && app.distribution === "public";
  return value === "alpha" && hasAlpha ? "alpha" : "stable";
}

export async function readUpdaterChannel(app: UpdatedApp): Promise<ReleaseChannel> {
  const text = await readBoundedRegularTextFile(channelPath(app), { maxBytes: 65_536 }).catch(() => "");
  return normalizeUpdaterChannel(ensurePlainObject(parseJsonOrNothing(text)).channel, app);
}

export async function writeUpdaterChannel(app: UpdatedApp, value: unknown): Promise<ReleaseChannel> {
  const channel = normalizeUpdaterChannel(value, app);
  await writeFileAtomic(channelPath(app), jsonFileText({ channel, writtenAt: new Date().toISOString() }));
  return channel;
}

export function updaterFeedUrl(channel: ReleaseChannel): string {
  return `${buildSettings().releaseOrigin}/win/${channel}`;
}

/** Returns the address of the folder with the files of one version. */
export function releaseFolderUrl(version: string): string {
  return `${buildSettings().upstreamReleaseRoot}/releases/download/v${version}`;
}

/** Returns the feed that has exactly this version. The caller must check which version that feed really offers. */
export function targetedStableUpdaterFeed(
  { version: current, recoveryFeed }: Pick<UpdatedApp, "version" | "recoveryFeed">,
  target: unknown,
  { allowOlder = false } = {},
): string {
  const version = stableVersion(target);
  if (!version) throw new Error("Target update version must use the stable x.y.z format.");
  const order = compareVersions(version, current);
  if (order === null) throw new Error("Installed version could not be validated for a targeted update.");
  if (order === 0 && allowOlder) {
    throw new Error("Recovery target version must differ from the installed version.");
  }
  if (order <= 0 && !allowOlder) {
    throw new Error("Target update version must be newer than the installed version.");
  }
  return recoveryFeed ? withoutTrailingSlashes(recoveryFeed) : releaseFolderUrl(version);
}

export interface FeedChoice {
  channel: ReleaseChannel;
  target?: string | null;
  /** Allows an older version than the installed one, for the way back. */
  allowOlder?: boolean;
}

export function updaterChannelState(
  app: UpdatedApp,
  { channel, target, allowOlder }: FeedChoice,
): ChannelState {
  const feedUrl = target ? targetedStableUpdaterFeed(app, target, { allowOlder }) : updaterFeedUrl(channel);
  return { channel, feedUrl, currentVersion: app.version };
}

export function applyUpdaterFeed(app: UpdatedApp, client: UpdateClient, choice: FeedChoice): ChannelState {
  const { channel, target, allowOlder = false } = choice;
  if (target && channel !== "stable") {
    throw new Error("Version-specific update feeds are supported only on the stable channel.");
  }
  const state = updaterChannelState(app, choice);
  client.allowPrerelease = channel === "alpha";
  // A person who leaves the alpha is offered the latest release, even if that is older than the installed build.
  client.allowDowngrade = channel === "stable" && (!target || allowOlder);
  client.setFeed({ url: state.feedUrl, channel: manifestChannelOf(app.distribution) });
  return state;
}

/**
 * Names the folder in which the install helper of macOS counts its attempts. After too many, the helper gives up for
 * good, unless the folder is removed.
 */
export function staleUpdaterStatePaths(
  { platform, home }: Pick<UpdatedApp, "platform" | "home">,
  domain = SHIP_IT_DEFAULTS_DOMAIN,
): string[] {
  return platform === "darwin" ? [join(home, "Library/Caches", domain)] : [];
}

export async function cleanStaleUpdaterState(app: UpdatedApp): Promise<void> {
  for (const path of staleUpdaterStatePaths(app)) {
    await rm(path, { recursive: true, force: true }).catch((error) =>
      console.warn("[updater] failed to clean stale state", path, errorMessage(error)),
    );
  }
}

function channelPath({ userData }: UpdatedApp): string {
  return join(userData, "updater-channel.v1.json");
}
