/*
 * Checks how a substitute is picked for a model that is gone, and how seldom the engine is asked
 * for its list. findModel is tried on plain provider lists. LostModels runs against a counting
 * stub, where each step relies on what the same instance has already seen.
 */
import { expect, it, vi } from "vitest";
import type { Provider } from "../server/shapes.ts";
import { findModel, LostModels } from "./lost-model.ts";
import { distinctNames } from "./provider-names.ts";
import { createStore } from "./state.ts";

const WANTED = { providerID: "lpr_1", modelID: "x" };

const provider = (id: string, models: string[], isConnected?: boolean): Provider => ({
  ...{ id, name: id, env: [] },
  models: models.map((model) => ({ id: model, name: model })),
  ...(isConnected !== undefined && { isConnected }),
});

// In the "withdrawn" case "own" stands first in the list, yet lpr_2 wins as one of the
// organisation's. Without such a provider the first usable one is taken, as in "own/y", where
// lpr_1 is left out for being disconnected.
it.each<[string, Provider[], string | undefined]>([
  ["is there", [provider("lpr_1", ["w", "x"])], "lpr_1/x"],
  ["was replaced", [provider("own", ["y"]), provider("lpr_1", ["z"])], "lpr_1/z"],
  ["was withdrawn", [provider("own", ["y"]), provider("lpr_2", ["z"])], "lpr_2/z"],
  ["has lost its key", [provider("lpr_1", ["x"], false), provider("own", ["y"], true)], "own/y"],
  ["is gone with all others", [provider("lpr_1", [])], undefined],
])("a model that %s", (_, providers, expected) => {
  const found = findModel(providers, WANTED);
  expect(found && `${found.providerID}/${found.modelID}`).toBe(expected);
});

it("the engine is asked for a model at the start, after a failure, and when the organisation has changed something", async () => {
  let [signs, models] = ["as before", ["x"]];
  const asked = vi.fn(async () => [provider("lpr_1", models)]);
  const place = {
    engine: { providers: asked },
    signs: async () => signs,
    memory: { recall: () => "", keep: () => {} },
    store: createStore(),
  };
  const lost = new LostModels();
  const look = async () => {
    asked.mockClear();
    return [(await lost.replace(place, "draft", WANTED))?.modelID, asked.mock.calls.length];
  };
  // A failed request marks nothing as seen, so the next look has to ask again. The look after that
  // finds the model noted and asks 0 times.
  asked.mockRejectedValueOnce(new Error("away"));
  expect(
    await lost.replace(place, "draft", WANTED),
    "silence is no reason for another model",
  ).toBeUndefined();
  expect(await look()).toEqual([undefined, 1]);
  expect(await look()).toEqual([undefined, 0]);
  lost.doubt();
  expect(await look()).toEqual([undefined, 1]);
  [signs, models] = ["changed", ["y"]];
  // Two messages that follow at once are both meant for the lost one.
  expect(await look()).toEqual(["y", 1]);
  // Asks again because a model that was found missing is never noted as seen.
  expect(await look()).toEqual(["y", 1]);
});

it("providers of one name are told apart", () => {
  const all = ["lpr_2", "anthropic", "lpr_1"].map((id) => ({ id, name: "Anthropic" }));
  // Sorted, so the order of the providers doesn't matter. "(organisation 2)" comes before
  // "(organisation)" because a space sorts before a bracket.
  expect([...distinctNames([...all, { id: "lpr_3", name: "Other" }]).values()].sort()).toEqual([
    "Anthropic",
    "Anthropic (organisation 2)",
    "Anthropic (organisation)",
    "Other",
  ]);
});
