/*
 * Checks how one credential is picked from the names a provider declares, by the rank of their
 * endings, and when nothing may be picked. The same choice decides whether a provider with more
 * than settings is set up, and whether a single key can be handed over.
 */
import { describe, expect, it } from "vitest";
import { isSetUp, selectPrimaryCredentialEnvName, selectSingleKey } from "./credential-name.ts";

describe("selectPrimaryCredentialEnvName", () => {
  // Each name is both declared and available. Settings aside, the best rank wins and equals keep
  // the declared order: of A_TOKEN, A_API_KEY and B_API_KEY it is A_API_KEY.
  it.each([
    [["AWS_REGION", "AWS_SECRET_KEY", "AWS_ACCESS_KEY_ID"], "AWS_ACCESS_KEY_ID"],
    [["A_TOKEN", "A_API_KEY", "B_API_KEY"], "A_API_KEY"],
    [["A_MONKEY", "A_BROKEN", "A_KEY"], "A_KEY"],
    [["AWS_ACCESS_KEY_ID", "A_KEY", "AWS_BEARER_TOKEN_BEDROCK"], "AWS_BEARER_TOKEN_BEDROCK"],
    [["ONLY_NAME"], "ONLY_NAME"],
    [["B_REGION", "B_PROJECT"], "B_REGION"],
    [["GOOGLE_VERTEX_PROJECT"], "GOOGLE_VERTEX_PROJECT"],
    [["GOOGLE_VERTEX_PROJECT", "GOOGLE_VERTEX_LOCATION"], undefined],
    [["SNOWFLAKE_ACCOUNT", "SNOWFLAKE_CORTEX_PAT"], "SNOWFLAKE_CORTEX_PAT"],
    [["AWS_SESSION_TOKEN", "AWS_BEARER_TOKEN_BEDROCK"], "AWS_BEARER_TOKEN_BEDROCK"],
  ])("takes of %j: %s", (names, expected) => {
    expect(selectPrimaryCredentialEnvName(names, names)).toBe(expected);
  });

  it("never takes a resource name for a missing key", () => {
    const names = ["AZURE_RESOURCE_NAME", "AZURE_API_KEY"];
    expect(selectPrimaryCredentialEnvName(names, ["AZURE_RESOURCE_NAME", "OPENAI_API_KEY"])).toBeUndefined();
  });
});

// Where all names are settings, one stored value is enough. Where another name is declared too, a
// setting alone is not.
it.each([
  [["GOOGLE_VERTEX_PROJECT", "GOOGLE_VERTEX_LOCATION"], ["GOOGLE_VERTEX_PROJECT"], true],
  [["GOOGLE_VERTEX_PROJECT", "GOOGLE_VERTEX_LOCATION"], ["OPENAI_API_KEY"], false],
  [["SNOWFLAKE_ACCOUNT", "SNOWFLAKE_CORTEX_PAT"], ["SNOWFLAKE_ACCOUNT"], false],
  [["SNOWFLAKE_ACCOUNT", "SNOWFLAKE_CORTEX_PAT"], ["SNOWFLAKE_CORTEX_PAT"], true],
])("a provider with %j and the values of %j is set up: %s", (names, stored, isReady) => {
  expect(isSetUp(names, stored)).toBe(isReady);
});

it("takes no part of a pair for a key", () => {
  const stored = new Map([
    ["AWS_SESSION_TOKEN", "session"],
    ["AWS_ACCESS_KEY_ID", "id"],
    ["AWS_SECRET_ACCESS_KEY", "secret"],
    ["AWS_BEARER_TOKEN_BEDROCK", " "],
  ]);
  const names = [...stored.keys()];
  // The blank Bedrock token doesn't count as stored, so AWS_ACCESS_KEY_ID ranks best, and as part
  // of a pair it gives no single key.
  expect(selectSingleKey(names, stored)).toBeUndefined();
  expect(selectSingleKey(names.slice(1), stored)).toBeUndefined();
  expect(selectSingleKey(names, stored.set("AWS_BEARER_TOKEN_BEDROCK", "token"))).toBe("token");
});
