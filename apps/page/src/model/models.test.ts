/*
 * Checks which model answers a message, and when that makes the engine list its models.
 * answeringModel is tested on offers alone. Models is driven through `enter`, `choose`, `wanted`
 * and `forMessage`, with a real store and a stub engine whose answers change through variables
 * that the tests reassign. Those tests are sequences: what was offered, chosen or kept earlier
 * decides the later expectations. Where waiting matters, faked timers stand for the time that
 * passes.
 */
import { expect, it, onTestFinished, vi } from "vitest";
import { readOffer } from "../server/providers.ts";
import { createMemory } from "./memory.ts";
import { answeringModel, Models } from "./models.ts";
import { distinctNames } from "./provider-names.ts";
import { createStore } from "./state.ts";

/**
 * Makes an offer as the engine tells it. Each provider's usual model is its last one, and a model called "speech" calls
 * no tools.
 */
function offerOf(names: string, config: object = {}) {
  // An empty string splits into one empty name, which is dropped here, so offerOf("") is an offer
  // without providers.
  const all = names.split(" ").flatMap((name) => (name ? [choiceOf(name)] : []));
  const providers = [...new Set(all.map(({ providerID }) => providerID))].map((id) => {
    const own = all.filter(({ providerID }) => providerID === id).map(({ modelID }) => modelID);
    const models = own.map((model) => [model, { capabilities: { toolcall: model !== "speech" } }]);
    return { id, models: Object.fromEntries(models) };
  });
  // For a repeated key the last entry wins: "a/x a/z" makes "z" the usual model of "a".
  const usual = Object.fromEntries(all.map(({ providerID, modelID }) => [providerID, modelID]));
  return readOffer({ providers, default: usual }, config);
}

function choiceOf(name: string) {
  const [providerID = "", modelID = ""] = name.split("/");
  return { providerID, modelID };
}

/**
 * Names two different models on purpose: the agent's b/y has to win over the general a/x.
 */
const OF_AGENT = { model: "a/x", default_agent: "own", agent: { own: { model: "b/y" } } };

// The offers are laid out so that a wrong rule gives another answer. In the first case the usual
// model of "a" is "z", so "a/x" can only come from the wish. In the speech case the usual model is
// "speech", which calls no tools, so "x" has to step in.
it.each<[string, string, string, string | undefined, object?]>([
  ["the wanted one", "a/x", "b/y a/x a/z", "a/x"],
  ["another of its provider", "a/x", "b/y a/z", "a/z"],
  ["another of the organisation", "lpr_1/x", "own/y lpr_2/z", "lpr_2/z"],
  ["none for a local one that is gone", "local/x", "hosted/y lpr_1/z", undefined],
  ["none of the person's for the organisation's", "lpr_1/x", "own/y", undefined],
  ["the placeholder when all are gone", "a/x", "placeholder/demo", "placeholder/demo"],
  ["a real one after the placeholder", "placeholder/demo", "placeholder/demo a/x", "a/x"],
  ["without a wish the provider's usual one", "", "a/x a/z", "a/z"],
  ["without a wish none that is made for speech", "", "a/x a/speech", "a/x"],
  ["first a provider that the settings name", "", "a/x b/y", "b/y", { provider: { b: {} } }],
  ["the model that the settings name", "", "a/x b/y b/z", "b/y", { model: "b/y" }],
  ["that of the agent before it", "", "a/x b/y", "b/y", OF_AGENT],
  ["none for one that the settings name in vain", "", "a/x", undefined, { model: "local/y" }],
])("it answers: %s", (_, wanted, there, expected, config) => {
  // No wish has to be undefined: choiceOf("") would be a wish for a model with empty ids.
  const found = answeringModel(offerOf(there, config), wanted ? choiceOf(wanted) : undefined);
  expect(found && `${found.providerID}/${found.modelID}`).toBe(expected);
});

// Each call offers a single provider "a" whose default is the first argument, so the expectation
// shows when that default is kept and when another model replaces it.
it("without a choice, a provider answers with its plain, recent model that has room for the agent", () => {
  const firstOf = (usual: string, models: object) =>
    answeringModel(readOffer({ providers: [{ id: "a", models }], default: { a: usual } }, {}), undefined)
      ?.modelID;
  const [old, recent] = [{ release_date: "2024-08-28" }, { release_date: "2026-08-28" }];
  const speech = { ...old, limit: { context: 32_000, output: 32_000 } };
  // The default has a context of only 32000, so it is passed over, and the newer of the other two
  // wins.
  expect(firstOf("speech", { old, speech, recent })).toBe("recent");
  // "large-latest" wins over "recent" although its date is the older one.
  expect(firstOf("speech", { speech, recent, "large-latest": old })).toBe("large-latest");
  // The newer model loses to "old" here because of its output cost of 50.
  expect(firstOf("speech", { speech, dear: { ...recent, cost: { output: 50 } }, old })).toBe("old");
  // Both models have the same small context, so a newer date alone doesn't displace the default.
  expect(firstOf("speech", { small: { ...speech, ...recent }, speech })).toBe("speech");
  expect(firstOf("image", { image: { capabilities: { output: { image: true } } }, recent })).toBe("recent");
  const pro = { ...old, api: { id: "x" } };
  // "x-pro" and "x" share the api id "x", and the plain one is taken even though "recent" is
  // newer.
  expect(firstOf("x-pro", { "x-pro": pro, recent, x: old })).toBe("x");
  // What people have added themselves answers as they have set it up.
  expect(firstOf("own", { own: { limit: speech.limit }, other: {} })).toBe("own");
  // Same shared api id as above, but without release dates: the default stays.
  expect(firstOf("x-own", { x: {}, "x-own": { api: { id: "x" } } })).toBe("x-own");
});

it("a message goes by what the engine says since it began, and its silence is no reason for another model", async () => {
  let there: string | undefined;
  const kept = new Map<string, string>();
  const storage = {
    getItem: (name: string) => kept.get(name) ?? null,
    setItem: (name: string, value: string) => void kept.set(name, value),
    removeItem: (name: string) => void kept.delete(name),
  };
  const engine = {
    models: async () => (there === undefined ? Promise.reject(new Error()) : offerOf(there)),
    // Fails throughout, so every message in this test also shows that an engine without this route
    // can still be used.
    areModelsChanging: () => Promise.reject(new Error("no such route")),
  };
  const store = createStore();
  const models = new Models({ store, memory: createMemory(storage), engine: () => engine });
  const send = (draft: string) => models.forMessage(draft, models.wanted(draft));
  // The button still names the model that was known last.
  store.set({ models: offerOf("placeholder/demo") });
  there = "a/x";
  // The store still holds the placeholder, so "x" can only come from asking the engine anew for
  // this message.
  expect((await send("unchosen")).notice).toContain("x answers");
  there = undefined;
  await models.enter();
  models.choose("first", choiceOf("a/x"));
  // The engine fails at this point. The choice goes out as it is and without a notice, since
  // nothing has said that it is gone.
  expect(await send("first")).toEqual({ model: choiceOf("a/x") });
  there = "a/y b/z";
  // "x" is gone, but its provider still has "y", which is preferred to b/z, and the person is
  // told.
  expect(await send("first")).toEqual({
    model: choiceOf("a/y"),
    notice: expect.stringContaining("y answers"),
  });
  // A draft without a choice of its own gets the same substitute, this time without a notice.
  expect(await send("second")).toEqual({ model: choiceOf("a/y") });
  // The conversation's messages are not read yet, and the last choice was made elsewhere.
  const local = { id: "old", title: "", updated: 1, model: choiceOf("local/x") };
  store.set({ conversationId: "old", conversations: [local] });
  await expect(send("old")).rejects.toThrow("is gone");
  there = "";
  await models.enter();
  await expect(send("first")).rejects.toThrow("no model yet");
});

// The offer holds a usable a/x in all three cases, and still the message is refused: a model that
// was named or chosen isn't silently swapped for one of an unrelated provider. The pattern checks
// that the reason names the right cause.
it.each([
  ["the settings name one that was never set up", undefined, /settings here name the model b\/y, which/],
  ["so they do, after the scripted model", "placeholder/demo", /settings here name the model b\/y, which/],
  ["the person's own choice is gone", "c/z", /chosen before is gone/],
])("no model answers when %s", async (_, wanted, reason) => {
  const engine = {
    models: async () => offerOf("a/x", { model: "b/y" }),
    areModelsChanging: async () => "no" as const,
  };
  const memory = createMemory({ getItem: () => null, setItem() {}, removeItem() {} });
  const models = new Models({ store: createStore(), memory, engine: () => engine });
  await expect(models.forMessage("draft", wanted ? choiceOf(wanted) : undefined)).rejects.toThrow(reason);
});

// `asked` records the workspace that was open at each request, so the lists below show which
// visits cost a request and which were answered from an offer known before.
it("a person who only turns to another workspace makes no engine list its models, unless they may differ", async () => {
  const store = createStore();
  const memory = createMemory({ getItem: () => null, setItem() {}, removeItem() {} });
  const asked: string[] = [];
  let there = "";
  const engine = {
    models: async () => {
      asked.push(store.get().workspaceId);
      return offerOf(there);
    },
    areModelsChanging: async () => "no" as const,
  };
  const models = new Models({ store, memory, engine: () => engine });
  const place = (id: string) => ({ id, name: id, path: id, folder: id });
  const far = { ...place("far"), computer: "other.example" };
  store.set({ workspaces: [place("a"), place("b"), place("c"), far] });
  const enter = async (workspaceId: string) => {
    // Clearing `models` makes sure that what is read afterwards was put there by `enter`, not left
    // over from the workspace before.
    store.set({ workspaceId, models: undefined });
    await models.enter();
    const { providers = [] } = store.get().models ?? {};
    return providers.map(({ id }) => id).join();
  };
  expect(await enter("a")).toBe("");
  // The offer of "a" was empty, so "b" asks again. Its answer then serves "c" and "a" without a
  // request.
  there = "own/x";
  // A key has come meanwhile.
  expect([await enter("b"), await enter("c"), await enter("a")]).toEqual(["own", "own", "own"]);
  there = "new/x";
  // "far" names another computer, so it is asked itself. Its "new" doesn't spread: "b" still shows
  // "own" right after.
  expect(await enter("far")).toBe("new");
  expect(await enter("b")).toBe("own");
  // The engine has begun anew.
  expect([await enter("b"), await enter("c")]).toEqual(["new", "new"]);
  // The second "b" comes from entering it twice in a row. The fresh offer then serves "c" too,
  // which is why "c" is missing here.
  expect(asked).toEqual(["a", "b", "far", "b"]);
  // Before a message relies on it, the folder's own engine is asked, and once.
  for (const _ of "12") await models.forMessage("draft", undefined);
  // Two messages are sent in "c", which had only a borrowed offer. The first one asks, and the
  // second relies on that answer.
  expect(asked).toEqual(["a", "b", "far", "b", "c"]);
});

it("a choice for another computer leaves this one's as it was", () => {
  const kept = new Map<string, string>();
  const memory = {
    recall: (name: string) => kept.get(name) ?? "",
    keep: (name: string, value: string) => void kept.set(name, value),
  };
  const store = createStore();
  const models = new Models({ store, memory, engine: () => undefined });
  const place = (id: string) => ({ id, name: id, path: id, folder: id });
  store.set({ workspaces: [place("here"), { ...place("far"), computer: "other.example:8787" }] });
  const turnTo = (workspaceId: string) => store.set({ workspaceId });
  turnTo("here");
  models.choose("one", choiceOf("own/x"));
  turnTo("far");
  // Each lookup uses a draft name without a choice of its own, so the answer comes from the last
  // choice, which is kept apart for each computer. Nothing was chosen for "far" yet, so own/x must
  // not show up.
  expect(models.wanted("two")).toBeUndefined();
  models.choose("two", choiceOf("theirs/y"));
  turnTo("here");
  expect(models.wanted("three")).toEqual(choiceOf("own/x"));
  turnTo("far");
  expect(models.wanted("four")).toEqual(choiceOf("theirs/y"));
});

// The engine passes from "maybe" through "yes" to "no", and the message must hold out until the
// new offer is there, though lpr_1/old is offered all the while before.
it("a message waits for the models that take the place of the organisation's old ones", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const store = createStore();
  const memory = createMemory({ getItem: () => null, setItem() {}, removeItem() {} });
  const later = () => new Promise<void>((resolve) => setTimeout(resolve, 10_000));
  let change = "maybe" as "maybe" | "yes" | "no";
  // The engine that takes over needs time to get ready.
  const engine = {
    models: async () => (change !== "no" ? offerOf("lpr_1/old") : later().then(() => offerOf("lpr_2/new"))),
    areModelsChanging: async () => change,
  };
  const models = new Models({ store, memory, engine: () => engine });
  store.set({ models: offerOf("lpr_1/old") });
  // Not awaited yet: under faked timers it can only settle while the test moves the clock.
  const message = models.forMessage("draft", choiceOf("lpr_1/old"));
  await vi.advanceTimersByTimeAsync(2_000);
  change = "yes";
  await vi.advanceTimersByTimeAsync(10_000);
  change = "no";
  // The new offer takes 10 of these 11 seconds, so the change to "no" has to be noticed within
  // about one.
  await vi.advanceTimersByTimeAsync(11_000);
  expect(await message).toMatchObject({ model: choiceOf("lpr_2/new") });

  change = "maybe";
  const whileAway = models.forMessage("draft", choiceOf("lpr_1/old"));
  // With "maybe" alone the wait is short: within 3.5 seconds the message goes to the old model,
  // which is still on offer.
  await vi.advanceTimersByTimeAsync(3_500);
  expect(await whileAway).toMatchObject({ model: choiceOf("lpr_1/old") });
});

it("a message waits for the models that a new sign-in brings again", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const store = createStore();
  const memory = createMemory({ getItem: () => null, setItem() {}, removeItem() {} });
  let isChanging = true;
  const engine = {
    models: async () => offerOf(isChanging ? "own/x" : "own/x lpr_1/y"),
    areModelsChanging: async () => (isChanging ? ("maybe" as const) : ("no" as const)),
  };
  const models = new Models({ store, memory, engine: () => engine });
  const message = models.forMessage("draft", choiceOf("lpr_1/y"));
  // Keeps an early rejection from being reported as unhandled while the clock moves. The await at
  // the end would still fail on it.
  message.catch(() => {});
  // Here "maybe" lasts 10 seconds and the message still waits, unlike in the test before, because
  // the wanted model isn't on offer. Giving up early would mean own/x or an error.
  await vi.advanceTimersByTimeAsync(10_000);
  isChanging = false;
  await vi.advanceTimersByTimeAsync(1_000);
  expect(await message).toEqual({ model: choiceOf("lpr_1/y") });
});

it("providers of one name are told apart", () => {
  const all = ["lpr_2", "anthropic", "lpr_1"].map((id) => ({ id, name: "Anthropic" }));
  // Only the ids that begin with "lpr_" get an addition, and "Other" stays plain because its name
  // is already unique.
  expect([...distinctNames([...all, { id: "lpr_3", name: "Other" }]).values()].sort()).toEqual([
    "Anthropic",
    "Anthropic (organisation 2)",
    "Anthropic (organisation)",
    "Other",
  ]);
});
