/*
 * Checks both plugins against one local test cloud. Each plugin puts a wrapped fetch into a
 * provider's settings, the first finding the provider in the engine's configuration and the second
 * by the ids and addresses in its own options. The same request then goes through both wrappers,
 * once with allowance left and once with none.
 */
import { expect, test } from "vitest";
import { startCloud } from "../../../../tests/support/cloud.ts";
import { startPlugin } from "../engine.fixture.ts";
import firstGeneration from "./index.ts";
import secondGeneration from "./second-generation.ts";

const ID = "ipr_01hzx3v9k2m4n6p8q0r2s4t6v9";

test("a used-up allowance ends the request with the gateway's own words", async () => {
  const cloud = await startCloud();
  const baseURL = `${cloud.origin}/api/v1/providers/${ID}`;
  const own: { baseURL: string; fetch?: typeof fetch } = { baseURL };
  const other = { baseURL: "https://models.example/v1" };
  // Only the first entry may be changed: the address of "other" isn't the gateway's, and the null
  // of "broken" must not stop the loop over the providers.
  await (await startPlugin(firstGeneration)).trigger("config", {
    provider: { [ID]: { options: own }, other: { options: other }, broken: null },
  });
  const settings: { fetch?: typeof fetch } = {};
  const second = await startPlugin(secondGeneration, "", { providers: { [ID]: baseURL } });
  await second.trigger("config", { providers: { [ID]: { settings } } });
  expect(other).not.toHaveProperty("fetch");

  for (const send of [own.fetch, settings.fetch]) {
    const ask = async () => {
      const init = {
        method: "POST",
        headers: { authorization: "Bearer tw_gw_dev" },
        body: '{"model":"echo"}',
      };
      // If a plugin had set no fetch, the optional call would give undefined, and the comparison
      // would fail on the status instead of a thrown error.
      const answer = await send?.(`${baseURL}/chat/completions`, init);
      return [answer?.status, await answer?.json()];
    };
    // Both rounds share one cloud, and the first leaves the allowance used up, so it has to be set
    // back here.
    cloud.control("set", { quota: false });
    expect(await ask()).toMatchObject([200, { object: "chat.completion" }]);
    cloud.control("set", { quota: true });
    expect(await ask()).toMatchObject([
      403,
      { error: { message: "You have reached your AI Gateway usage limit." } },
    ]);
  }
});
