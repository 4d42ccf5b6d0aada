// Lists models that the organisation offers and the person can't use yet, each with the one thing that helps.

import { record, text } from "../../server/values.ts";
import type { SettingsNeeds } from "../entry.ts";
import { Group, Item, Items, Problem } from "../parts.tsx";
import { useTask } from "../tasks.ts";
import { type KnownOrganisation, recallOrganisation } from "./hand-over.ts";
import type { WaitingModels } from "./models-of.ts";
import { openPeoplePage } from "./people-page.ts";

/**
 * These two reasons are compared with further down as well as looked up: they are the ones that
 * get a button. The other reasons leave the person nothing to press, so their words must suffice.
 */
const CONSENT = "member_auth_required";
const OWN_KEY = "needs_key";
const ASK = "Ask its administrator.";

/**
 * A reason that isn't a key here falls back to ASK alone, so a row has a hint even for a reason
 * that this map doesn't know.
 */
const REASONS = new Map([
  [CONSENT, "Needs your consent. Once you have given it in the web browser, the models come by themselves."],
  [OWN_KEY, "Needs a key of your own, which you enter at your organisation's page."],
  ["missing_credentials", `Your organisation has not given its key yet. ${ASK}`],
  ["org_credential_missing", `Your organisation has not given its key yet. ${ASK}`],
  ["no_accessible_models", `Your organisation lets you use none of its models. ${ASK}`],
]);

export function WaitingModelList({ waiting, needs }: { waiting: WaitingModels[]; needs: SettingsNeeds }) {
  const task = useTask();
  const organisation = recallOrganisation(needs.memory);
  // This return must stay below useTask, as hooks have to run in the same order in every
  // rendering. It also means that the empty text of Items is not seen here.
  if (waiting.length === 0) return null;
  return (
    <Group title="Models that you can't use yet">
      <Items empty="">
        {waiting.map((one) => (
          <Item
            key={`${one.id} ${one.credentialSetId} ${one.reason}`}
            name={one.name}
            detail={REASONS.get(one.reason) ?? ASK}
          >
            {organisation && (one.reason === CONSENT || one.reason === OWN_KEY) && (
              <button
                type="button"
                disabled={task.isBusy}
                onClick={() => void task.run(() => open(needs, organisation, one))}
              >
                {one.reason === CONSENT ? "Give consent" : "Enter a key"}
              </button>
            )}
          </Item>
        ))}
      </Items>
      <Problem of={task} server={needs.server} />
    </Group>
  );
}

/**
 * Runs inside task.run, so whatever it throws becomes the failure that Problem shows beneath the
 * list.
 */
async function open(
  needs: SettingsNeeds,
  organisation: KnownOrganisation,
  { id, reason, credentialSetId }: WaitingModels,
): Promise<void> {
  if (reason === OWN_KEY) return openPeoplePage(needs, organisation);
  const { server, workbench } = needs;
  // The id is encoded so that it stays one segment of the path: "a/b" becomes "a%2Fb".
  const path = `/cloud-provider-sync/providers/${encodeURIComponent(id)}/oauth/start`;
  // Without a credentialSetId the field is left out of the body altogether, since spreading
  // undefined or an empty text adds nothing.
  const answer = await server.asHost("POST", path, {
    orgId: organisation.id,
    ...(credentialSetId && { credentialSetId }),
  });
  await workbench.openLink(text(record(answer).authorizationUrl));
}
