/*
 * Checks that the message of a failed run becomes words that point to whoever can help: the
 * member, the organisation's administrator or this computer.
 */
import { expect, it } from "vitest";
import type { SettingsClient } from "../../server/settings-client.ts";
import { readOrganisationModels } from "./models-of.ts";

const problemAfter = async (message: string) => {
  const answers: Pick<SettingsClient, "read" | "asHost"> = {
    read: async () => ({ hasSession: true, lastRun: { status: "failed", message } }),
    asHost: async () => ({}),
  };
  // Reading the models needs neither `ask` nor `change`, so a call to one rejects.
  const nobody = () => Promise.reject(new Error("not asked"));
  const server = { ...answers, ask: nobody, change: nobody, useHostToken: () => {} };
  return (await readOrganisationModels(server)).problem;
};

// The first message also fits the pattern for an unreachable cloud, so it depends on the order of
// the table: `_401` is tried earlier. The last two fit no pattern and get the general text.
it.each([
  ["orvik_request_failed_401", /^Your organisation doesn't accept this sign-in/],
  ["orvik_llm_provider_list_invalid_response", /Tell its administrator/],
  // These failures come from this computer, not from the cloud.
  ["Environment variable store is invalid JSON", /env\.json/],
  ["Velmora server exited with code 1", /don't reach the agent on this computer/],
  ["Managed provider credential seed failed for lpr_1", /don't reach the agent on this computer/],
])("blames %s on whom it concerns", async (message, words) => {
  expect(await problemAfter(message)).toMatch(words);
});
