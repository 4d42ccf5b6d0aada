import { expect, it } from "vitest";
import type { Provider } from "../server/shapes.ts";
import { findSubstitute } from "./lost-model.ts";
import { distinctNames } from "./provider-names.ts";

const provider = (id: string, models: string[], isConnected?: boolean): Provider => ({
  ...{ id, name: id, env: [] },
  models: models.map((model) => ({ id: model, name: model })),
  ...(isConnected !== undefined && { isConnected }),
});

it.each<[string, Provider[], string | undefined]>([
  ["is there", [provider("lpr_1", ["x"])], undefined],
  ["was replaced", [provider("own", ["y"]), provider("lpr_1", ["z"])], "lpr_1/z"],
  ["was withdrawn", [provider("own", ["y"]), provider("lpr_2", ["z"])], "lpr_2/z"],
  ["has lost its key", [provider("lpr_1", ["x"], false), provider("own", ["y"], true)], "own/y"],
  ["is gone with all others", [provider("lpr_1", [])], undefined],
])("a model that %s", async (_, providers, expected) => {
  const found = await findSubstitute(
    { providers: async () => providers },
    { providerID: "lpr_1", modelID: "x" },
  );
  expect(found && `${found.providerID}/${found.modelID}`).toBe(expected);
});

it("an engine that says nothing is no reason to take another model", async () => {
  const providers = async () => Promise.reject(new Error("away"));
  expect(await findSubstitute({ providers }, { providerID: "lpr_1", modelID: "x" })).toBeUndefined();
});

it("providers of one name are told apart", () => {
  const all = ["lpr_2", "anthropic", "lpr_1"].map((id) => ({ id, name: "Anthropic" }));
  expect([...distinctNames([...all, { id: "lpr_3", name: "Other" }]).values()].sort()).toEqual([
    "Anthropic",
    "Anthropic (organisation 2)",
    "Anthropic (organisation)",
    "Other",
  ]);
});
