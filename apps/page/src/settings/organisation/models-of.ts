// Reads the organisation's models on this computer, those that still wait for something, and whether its cloud accepts
// the person's sign-in.
import { distinctNames, isOfOrganisation } from "../../model/provider-names.ts";
import type { SettingsClient } from "../../server/settings-client.ts";
import { list, record, text } from "../../server/values.ts";

export interface OrganisationModels {
  isSignedIn: boolean;
  /** True if the cloud no longer accepts the sign-in. `problem` then says so. */
  isRefused: boolean;
  /** True if the cloud can't be reached, or has a fault. */
  isAway: boolean;
  /** True until the cloud has been asked. */
  isComing: boolean;
  /** What keeps the models from following the organisation's changes, or empty. */
  problem: string;
  providers: { id: string; name: string }[];
  waiting: WaitingModels[];
  /** Settings of these models that the engine doesn't accept, a sentence for each. */
  refused: string[];
}

export interface WaitingModels {
  id: string;
  name: string;
  reason: string;
  /** Id of what the member has to allow, if that is what the models wait for. */
  credentialSetId: string;
}

export async function readOrganisationModels(server: SettingsClient): Promise<OrganisationModels> {
  const [sync, configured] = await Promise.all([
    server.read("/cloud-provider-sync/status"),
    // Only the host may ask this. The results of the last run are known without it.
    server.asHost("GET", "/runtime-config/providers").catch(() => ({})),
  ]);
  const { hasSession, lastRun, skippedProviders, refusedSettings, ...found } = record(sync);
  const stored = Object.entries(record(record(configured).provider))
    .filter(([id]) => isOfOrganisation(id))
    .map(([id, entry]) => ({ id, name: text(record(entry).name) || "Unnamed" }));
  const fresh = list(found.providers)
    .map(record)
    .map(({ providerId, name }) => ({ id: text(providerId), name: text(name) }));
  const providers = fresh.length > 0 ? fresh : stored;
  const names = distinctNames(providers);
  const { status, message } = record(lastRun);
  const hasFailed = status === "failed";
  return {
    isSignedIn: hasSession === true,
    isComing: hasSession === true && !lastRun,
    isRefused: hasFailed && REFUSED.test(text(message)),
    isAway: hasFailed && AWAY.test(text(message)) && !REFUSED.test(text(message)),
    problem: explainRun(record(lastRun)),
    providers: providers.map(({ id, name }) => ({ id, name: names.get(id) ?? name })),
    waiting: list(skippedProviders)
      .map(record)
      .map(({ cloudProviderId, name, reason, credentialSetId }) => ({
        ...{ id: text(cloudProviderId), name: text(name), reason: text(reason) },
        credentialSetId: text(credentialSetId),
      })),
    refused: list(refusedSettings)
      .map(record)
      .map(({ name, key, reason }) => `${text(name)}: ${text(key)} ${text(reason)}`),
  };
}

const REFUSED = /_40[13]$/;
const AWAY = /^orvik_request_failed/;

const RUN_PROBLEMS: readonly (readonly [signs: RegExp, words: string])[] = [
  [/ENOSPC|EDQUOT|disk is full/, "They can't be stored: the disk is full. Make room, and they come."],
  [
    /_401$/,
    "Your organisation doesn't accept this sign-in any more. Sign in again with a new document, or sign out.",
  ],
  [
    /_403$/,
    "Your organisation has ended your membership. Its models and tools stay on this computer until you sign out.",
  ],
  [
    /^orvik_inference_provider_list_unavailable/,
    "The organisation's cloud no longer tells of some of these models, so all of them stay as they are. If that lasts, sign out and in again: then you get what it still offers.",
  ],
  [
    /^cloud_provider_engine_reload/,
    "The engine has not taken the latest models yet. The app goes on trying.",
  ],
  [
    AWAY,
    `The organisation's cloud can't be reached. What you have goes on working, and the app keeps trying. If that lasts, look under "Why can't the agent …?".`,
  ],
  [
    /^orvik_/,
    "The organisation's cloud gives answers that can't be used. What you have goes on working. Tell its administrator if this lasts.",
  ],
  [
    /^Environment variable store/,
    "The file in which this computer keeps keys can't be read, so nothing new arrives. Mend or delete env.json in the folder .config/tidewell of your home.",
  ],
];
/** Shown for all other failures, which lie on this computer. */
const NOT_BROUGHT = `The latest models don't reach the agent on this computer yet. What you have goes on working, and the app keeps trying. If that lasts, look under "Why can't the agent …?".`;

function explainRun({ status, message }: Record<string, unknown>): string {
  if (status !== "failed") return "";
  return RUN_PROBLEMS.find(([signs]) => signs.test(text(message)))?.[1] ?? NOT_BROUGHT;
}
