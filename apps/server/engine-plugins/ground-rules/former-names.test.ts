/*
 * Passes one set of rules through `keepFormerNames`, both as the general rules and as those of an
 * agent, and compares the results as lists of entries, since the order decides which rule wins.
 */
import { expect, it } from "vitest";
import { keepFormerNames } from "./former-names.ts";

it("has rules for a connection's former name hold for its present one, too", () => {
  const former = "tidewell-direct-google-workspace-for-the-marketing-depar-2ad756";
  // The former name becomes "tidewell-direct-googl-2ad756": five characters after "direct-", then
  // the digest. "google-workspace*" with "ask" is shortened to "googl*", but "google-work*" with
  // "allow" isn't, as it would then grant more. "google-wor-2ad756_list" gets no second entry,
  // because the last rule already bears its present name.
  const rules = {
    [`${former}_*`]: "deny",
    [`${former}_search`]: "allow",
    "tidewell-direct-google-workspace*": "ask",
    "tidewell-direct-google-work*": "allow",
    "tidewell-direct-google-wor-2ad756_list": "deny",
    "tidewell-direct-googl-2ad756*": "deny",
    "tidewell-direct-mail-2ad756_a-long-name-abcdef": "deny",
    "tidewell-direct-*": "ask",
    "tidewell-direct-googl-2ad756_list": "allow",
  };
  const config = { permission: rules, agent: { mine: { permission: rules }, other: {} } };
  keepFormerNames(config);
  const present = [
    [`${former}_*`, "deny"],
    ["tidewell-direct-googl-2ad756_*", "deny"],
    [`${former}_search`, "allow"],
    ["tidewell-direct-googl-2ad756_search", "allow"],
    ["tidewell-direct-google-workspace*", "ask"],
    ["tidewell-direct-googl*", "ask"],
    ["tidewell-direct-google-work*", "allow"],
    ["tidewell-direct-google-wor-2ad756_list", "deny"],
    ["tidewell-direct-googl-2ad756*", "deny"],
    ["tidewell-direct-mail-2ad756_a-long-name-abcdef", "deny"],
    ["tidewell-direct-*", "ask"],
    ["tidewell-direct-googl-2ad756_list", "allow"],
  ];
  expect(Object.entries(config.permission)).toEqual(present);
  expect(Object.entries(config.agent.mine.permission)).toEqual(present);
});
