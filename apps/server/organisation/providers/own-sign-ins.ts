// Keeps a person's own sign-ins to model providers safe. The engine has one credential for each provider, in a file that
// the person's terminal uses as well. A key from the app takes its place there, and gives it back when it goes.
import { isDeepStrictEqual } from "node:util";
import { hashToken } from "@tidewell/base/digests.ts";
import { ensurePlainObject, isRecord, type JsonRecord, textsIn } from "@tidewell/base/values.ts";
import { readSignInFile } from "../../engine/calls/sign-in-files.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import {
  readTidewellWorkspaceConfig,
  writeTidewellWorkspaceConfig,
} from "../../platform/store/workspace-config.ts";

/** The record's id among the documents of workspaces. No workspace has this id. */
const RECORD = "__covered_provider_sign_ins__";
/** Matches the organisation's providers, for which nobody else has a sign-in. */
const OF_ORGANISATION = /^(?:[li]pr_|tidewell$)/;
/** How many of the app's keys are known again, by their digests. An engine may still have an earlier one. */
const MAX_KEYS = 8;

/**
 * Call this before a key is put into the engine's file. `wasOurs` tells whether an earlier key may lie there. Returns
 * false if the person has signed in since the key was there: that is the later decision.
 */
export async function coverOwnSignIn(
  config: ServerConfig,
  providerId: string,
  key: string,
  wasOurs: boolean,
): Promise<boolean> {
  if (OF_ORGANISATION.test(providerId)) return true;
  const { keys, own } = await readCovered(config, providerId);
  const present = (await readSignInFile("auth.json")).get(providerId);
  // The same key may be the person's, who uses it in the terminal as well. Later on, another server of this user has more
  // likely put it there, unless the person's was the same before.
  const mayBeSame = keys.length === 0 || (own !== undefined && isOurs(own, keys, false));
  const isOwn =
    present !== undefined && !isOurs(present, keys, wasOurs) && (present.key !== key || mayBeSame);
  const digest = hashToken(key);
  // The same sign-in as before means that the key has never got there.
  if (keys.includes(digest)) return !isOwn || isDeepStrictEqual(present, own);
  const known = [...new Set([...keys, digest])].slice(-MAX_KEYS);
  await writeCovered(config, providerId, { keys: known, own: isOwn ? present : own });
  return true;
}

/**
 * Returns what to do with the engine's credential when the app's key goes: put back the person's own sign-in, remove the
 * key, or leave everything, as the person has signed in anew meanwhile. Where no keys are noted, `wasOurs` tells whether
 * one that lies there is the app's.
 */
export async function uncoverOwnSignIn(
  config: ServerConfig,
  providerId: string,
  wasOurs: boolean,
): Promise<{ putBack: JsonRecord } | "remove" | "leave"> {
  if (OF_ORGANISATION.test(providerId)) return "remove";
  const { keys, own } = await readCovered(config, providerId);
  const present = (await readSignInFile("auth.json")).get(providerId);
  if (present && !isOurs(present, keys, wasOurs)) return "leave";
  // If the same key has gone, it was another server of this user that had put it there, and has removed it.
  const isOfOther = own !== undefined && present === undefined && isOurs(own, keys, false);
  return own && !isOfOther ? { putBack: own } : "remove";
}

export async function forgetCovered(config: ServerConfig, providerId: string): Promise<void> {
  const { keys } = await readCovered(config, providerId);
  if (keys.length > 0) await writeCovered(config, providerId);
}

interface Covered {
  /** Digests of the app's keys. */
  keys: string[];
  own?: JsonRecord | undefined;
}

/** Without known keys, `otherwise` decides about a key. The app never puts anything but keys there. */
function isOurs({ type, key }: JsonRecord, keys: string[], otherwise: boolean): boolean {
  if (type !== "api" || typeof key !== "string") return false;
  return keys.length > 0 ? keys.includes(hashToken(key)) : otherwise;
}

async function readCovered(config: ServerConfig, providerId: string): Promise<Covered> {
  const covered = new Map(Object.entries(await readTidewellWorkspaceConfig(config, RECORD)));
  const { keys, own } = ensurePlainObject(covered.get(providerId));
  return { keys: textsIn(keys), ...(isRecord(own) && { own }) };
}

async function writeCovered(config: ServerConfig, providerId: string, covered?: Covered): Promise<void> {
  await writeTidewellWorkspaceConfig(config, RECORD, (record) => {
    const others = Object.entries(record).filter(([id]) => id !== providerId);
    return Object.fromEntries(covered ? [...others, [providerId, covered]] : others);
  });
}
