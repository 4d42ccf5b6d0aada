/*
 * Checks that the limits hold when the settings are read, not just when they are laid:
 * keepOrganisationLimits puts getters on the config, and reading it as JSON runs them.
 */
import type { JsonRecord } from "@tidewell/base/values.ts";
import { expect, it } from "vitest";
import { keepOrganisationLimits } from "./organisation-limits.ts";

/**
 * Only the bash rule counts as a limit here. The one for folders must not turn up in any result.
 */
const server = { permission: { external_directory: { "/a/*": "allow" }, bash: { "rm *": "deny" } } };

it("lays what the server forbids over all rules, whenever they come", () => {
  const config: JsonRecord = {
    permission: { "?ash": "ask", bash: "allow", "*": "ask" },
    agent: { mine: { permission: "allow" }, other: {} },
  };
  keepOrganisationLimits(config, { ...server, enabled_providers: ["lpr_a"] });
  const agents = config.agent;
  // Both assignments come after the limits, as a later plugin's would. The getters must still
  // cover the new agent and restore the providers.
  config.agent = Object.assign(Object(agents), { late: { permission: { "*": "allow" } } });
  config.enabled_providers = ["own"];
  const all = { "*": "allow", "?ash": { "rm *": "deny" } };
  // Compared as text, since toEqual would overlook that "?ash" has moved from first to last.
  expect(JSON.stringify(config)).toBe(
    JSON.stringify({
      permission: { bash: "allow", "*": "ask", "?ash": { "rm *": "deny" } },
      agent: {
        mine: { permission: all },
        other: { permission: { "?ash": { "rm *": "deny" } } },
        late: { permission: all },
      },
      enabled_providers: ["lpr_a"],
    }),
  );
});

it("leaves everything as it is where nothing is forbidden", () => {
  const config = { permission: "allow", agent: { mine: {} }, enabled_providers: ["own"] };
  keepOrganisationLimits(config, { permission: { external_directory: { "/a/*": "allow" } } });
  // Descriptors show whether a property has become a getter, which equal values would hide.
  expect(Object.getOwnPropertyDescriptors(config)).toEqual(
    Object.getOwnPropertyDescriptors({
      permission: "allow",
      agent: { mine: {} },
      enabled_providers: ["own"],
    }),
  );
});
