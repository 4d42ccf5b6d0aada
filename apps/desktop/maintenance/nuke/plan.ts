// What a fresh start deletes and what it spares. Changes nothing.

import type { NukeError, NukeManifest } from "@tidewell/types";
import { factsOf, objectionTo } from "./objection.ts";
import { PENDING_NUKE_FILENAME } from "./pending-file-name.ts";
import {
  bootstrapPlaces,
  type Place,
  preservedPlaces,
  productFolders,
  profilePlaces,
  sharedPlaces,
} from "./places.ts";
import { isWithin, type NukeInput, type Surroundings, surroundingsOf } from "./surroundings.ts";

const NUKE_PARTITIONS = ["default", "persist:tidewell-browser"];

/** Variables that move a profile's storage away from that of the usual profile. */
export const PROFILE_SCOPED_ENV_KEYS = [
  "OPENCODE_CONFIG_DIR",
  "OPENCODE_DB",
  "TIDEWELL_DATA_DIR",
  "TIDEWELL_DESKTOP_BOOTSTRAP_PATH",
  "TIDEWELL_DEV_MODE",
  "TIDEWELL_DESKTOP_APP_IDENTIFIER",
  "TIDEWELL_DESKTOP_USERDATA",
  "TIDEWELL_ENV_STORE",
  "TIDEWELL_RUNTIME_DB",
  "TIDEWELL_SERVER_CONFIG",
  "TIDEWELL_TOKEN_STORE",
  "XDG_CACHE_HOME",
  "XDG_CONFIG_HOME",
  "XDG_DATA_HOME",
  "XDG_STATE_HOME",
];

export interface NukePlan {
  manifest: NukeManifest;
  /** The places to delete, in the manifest's order. */
  places: Place[];
  /** Places that exist and will stay, though the person may expect them to go. */
  objections: NukeError[];
  /** The file that lists what a fresh start could not finish. */
  pendingPath: string;
  /** True for a profile apart from the usual one, whose files are then spared. */
  scopeToProfile: boolean;
  /** False if the organisation's set-up belongs to another profile, and must not be changed. */
  ownsBootstrap: boolean;
  /** The set-up at its older place, or null when this profile has none there. */
  legacyBootstrapPath: string | null;
  surroundings: Surroundings;
}

export function buildNukeManifest(input: NukeInput): NukeManifest {
  return resolveNukePlan(input).manifest;
}

export function resolveNukePlan(input: NukeInput): NukePlan {
  const surroundings = surroundingsOf(input);
  const scopeToProfile = isScoped(input);
  const isInScope = scopeToProfile ? profileScope(input, surroundings) : () => true;
  const { canonical, legacy } = bootstrapPlaces(surroundings);
  const preserveBootstrapPath = input.preserveBootstrap === false ? null : canonical;
  const candidates = unique(surroundings, [
    ...profilePlaces(surroundings),
    ...sharedPlaces(surroundings).filter((place) => isInScope(place.path)),
  ]).filter((place) => place.path !== preserveBootstrapPath);
  const judged = candidates.map((place) => ({ place, objection: objectionTo(place, surroundings) }));
  const places = judged.filter(({ objection }) => !objection).map(({ place }) => place);
  const isInOneOf = (folders: Place[], { path: inner }: Place) =>
    folders.some(
      ({ path: outer, isFolder }) => isFolder && outer !== inner && isWithin(surroundings, inner, outer),
    );
  const left = judged.flatMap(({ place, objection }) => {
    const facts = factsOf(place.path);
    const message = facts?.isSymbolicLink() ? "It is a link: what it leads to was left alone" : objection;
    return facts && message && !isInOneOf(places, place) ? [{ place, message }] : [];
  });
  const leftPlaces = left.map(({ place }) => place);
  const objections = left
    .filter(({ place }) => !isInOneOf(leftPlaces, place))
    .map(({ place: { path }, message }) => ({ path, message }));
  return {
    manifest: {
      deletePaths: places.map((place) => place.path),
      preservePaths: [
        ...(preserveBootstrapPath ? [preserveBootstrapPath] : []),
        ...preservedPlaces(surroundings),
      ],
      leftPaths: objections,
      bootstrapPath: canonical,
      preserveBootstrapPath,
      partitions: [...NUKE_PARTITIONS],
    },
    places,
    objections,
    pendingPath: pendingNukePath(input),
    scopeToProfile,
    ownsBootstrap: isInScope(canonical),
    legacyBootstrapPath: legacy !== canonical && isInScope(legacy) ? legacy : null,
    surroundings,
  };
}

/** Returns the path without a look at the disk, as every start of the app asks for it. */
export function pendingNukePath(input: NukeInput): string {
  const surroundings = surroundingsOf({ ...input, workspacePaths: [] });
  const [settings] = productFolders(surroundings);
  return surroundings.path.join(isScoped(input) ? surroundings.userData : settings, PENDING_NUKE_FILENAME);
}

function isScoped({ env = {}, scopeToProfile }: NukeInput): boolean {
  if (scopeToProfile === false) return false;
  const { TIDEWELL_DEV_MODE, TIDEWELL_DESKTOP_APP_IDENTIFIER, TIDEWELL_DESKTOP_USERDATA } = env;
  return (
    TIDEWELL_DEV_MODE === "1" ||
    Boolean(TIDEWELL_DESKTOP_APP_IDENTIFIER?.trim()) ||
    Boolean(TIDEWELL_DESKTOP_USERDATA?.trim())
  );
}

/**
 * Says which places belong to a separate profile: its own folder, and elsewhere whatever the usual profile doesn't use.
 */
function profileScope(input: NukeInput, surroundings: Surroundings): (path: string) => boolean {
  const env = { ...input.env };
  for (const key of PROFILE_SCOPED_ENV_KEYS) delete env[key];
  const usual = surroundingsOf({ ...input, env });
  const { canonical, legacy } = bootstrapPlaces(usual);
  const shared = [...sharedPlaces(usual).map((place) => place.path), canonical, legacy];
  return (path) =>
    !shared.some((place) => isWithin(surroundings, path, place) || isWithin(surroundings, place, path));
}

function unique({ path, platform }: Surroundings, places: Place[]): Place[] {
  const known = new Map<string, Place>();
  for (const place of places) {
    const normal = path.resolve(place.path);
    const key = platform === "win32" ? normal.toLowerCase() : normal;
    if (!known.has(key)) known.set(key, { ...place, path: normal });
  }
  return [...known.values()];
}
