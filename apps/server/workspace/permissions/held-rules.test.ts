/*
 * Checks heldRules by its effect: the `added` entries of its groups become a flat rule list, and
 * winningRule then decides single calls by the last match. Fixed cases cover a person beside one
 * folder, and what single agents are told on top of the rules for all. A seeded random run
 * compares the outcome with the strictest answer of each party taken alone. The last tests pin
 * down when nothing is told, and what holds once the comparison gets too long.
 */
import { ensurePlainObject, type JsonRecord } from "@tidewell/base/values.ts";
import { expect, test } from "vitest";
import { winningRule } from "./effective-permissions.ts";
import { heldRules, rulesIn } from "./held-rules.ts";

/** What the person's settings and a folder's say, and what then holds for some calls. */
test.each<[own: object, folder: unknown, holds: Record<string, string>]>([
  [{ "*": "ask" }, { "*": "allow" }, { "bash ls": "ask", "edit a.md": "ask", "todowrite *": "allow" }],
  [{ "*": "ask" }, "allow", { "bash ls": "ask" }],
  [
    { "*": "ask" },
    { "b*": "allow", "external_*": "allow" },
    { "bash ls": "ask", "external_directory /a": "ask" },
  ],
  [{ bash: { "rm *": "deny" } }, { "b*": "allow", "*": { "rm *": "allow" } }, { "bash rm a": "deny" }],
  [
    { "*": "ask", bash: { "git *": "allow" } },
    { bash: { "npm test": "allow", "rm *": "deny" }, edit: "allow" },
    { "bash git log": "allow", "bash npm test": "ask", "bash rm a": "deny", "edit a.md": "ask" },
  ],
  [
    { bash: { "npm publish*": "allow" } },
    { bash: { "*": "allow", "npm publish*": "deny" } },
    { "bash npm publish": "deny", "bash npm test": "allow" },
  ],
  [
    { bash: { "rm *": "deny", "rm tmp": "allow" } },
    { bash: { "*": "ask", "* test*": "allow" }, edit: "deny" },
    { "bash rm a test": "deny", "bash npm test": "allow", "bash ls": "ask", "edit a.md": "deny" },
  ],
  [
    {},
    { read: { "docs/*": "deny", "docs/public/*": "allow" } },
    { "read docs/a.md": "deny", "read docs/public/a.md": "allow", "read docs/public/a.env": "ask" },
  ],
  [{ "*": "allow" }, { external_directory: { "/else/*": "ask" } }, { "external_directory /else/a": "ask" }],
  [{ "*": "allow" }, { edit: "ask" }, { "external_directory /a": "allow", "read a.env": "allow" }],
  [
    {},
    { "*": "allow", external_directory: "allow" },
    { "external_directory /a": "ask", "read a.env": "ask" },
  ],
  [
    // As people do it for the tools of all MCP servers.
    Object.fromEntries(
      ["remove", "create", "update", "write", "send", "delete"].map((one) => [`*_${one}*`, "deny"]),
    ),
    { "*_run": "ask", edit: "ask" },
    { "bash ls": "allow", "edit a.md": "ask", "db_delete_row *": "deny", "db_run *": "ask" },
  ],
  [
    { skill: { 2024: "deny" } },
    { skill: { b: "ask" } },
    { "skill 2024": "deny", "skill b": "ask", "skill a": "allow" },
  ],
])("beside the person's %j, a folder's %j only makes it stricter", (own, folder, holds) => {
  const parties = { person: [{ permission: own }], others: [[{ permission: folder }]] };
  const { forAll = [] } = heldRules(parties, []) ?? {};
  // `added` lacks what the engine already has by itself, so these rules alone don't decide every
  // call.
  const rules = forAll.flatMap(({ permission, added }) =>
    added.map(([pattern, action]) => ({ permission, pattern, action })),
  );
  // Stands in for the engine's own rules where no added rule matches. The lookup goes by tool name
  // first, then by the whole call, so "read docs/public/a.env" falls to "allow" here: its expected
  // "ask" must come from an added rule.
  const usual = { external_directory: "ask", "read a.env": "ask" };
  for (const [call, action] of Object.entries(holds)) {
    const [permission = "", ...words] = call.split(" ");
    const byEngine = ensurePlainObject(usual)[permission] ?? ensurePlainObject(usual)[call] ?? "allow";
    expect([call, winningRule(rules, permission, words.join(" "))?.action ?? byEngine]).toEqual([
      call,
      action,
    ]);
  }
});

/**
 * Returns only what the agent is told beyond `forAll`. It is empty both when the agent has no
 * entry and when its entry adds nothing.
 */
const agentRules = (parties: Parameters<typeof heldRules>[0], name: string) =>
  Object.fromEntries(
    (heldRules(parties, [name])?.agents.get(name) ?? []).map(({ permission, added }) => [
      permission,
      Object.fromEntries(added),
    ]),
  );

test("an agent goes by what the person has written for it, and by no folder that allows more", () => {
  const ask = { permission: { "*": "ask" } };
  const free = { agent: { mine: { permission: "allow" } } };
  // The folder frees its agent, but the person's "ask" for all stays the stricter outcome. That is
  // already in `forAll`, so nothing is added.
  expect(agentRules({ person: [ask], others: [[free]] }, "mine")).toEqual({});
  expect(agentRules({ person: [ask, free], others: [[]] }, "mine")).toEqual({ "*": { "*": "allow" } });
  const ban = { tools: { bash: false } };
  // The ban on bash is repeated for the agent, as its rules come behind those for all: its own
  // "allow" for "*" would otherwise be the last match and lift the ban.
  expect(agentRules({ person: [ask, free], others: [[ban]] }, "mine")).toEqual({
    "*": { "*": "allow" },
    bash: { "*": "deny" },
  });
  // A run mode lifts none of the bans that the engine's reading agents have.
  expect(agentRules({ person: [ask], others: [] }, "plan")).toEqual({
    edit: { "*": "deny" },
    task: { general: "deny" },
  });
  const freer = { agent: { plan: { permission: { edit: { "docs/*": "ask" } } } } };
  // The built-in ban on edits beats the folder's "ask". The ban on the "general" task isn't told,
  // as no rule here touches "task".
  expect(agentRules({ person: [], others: [[freer]] }, "plan")).toEqual({ edit: { "*": "deny" } });
});

test("what the engine is told has the same outcome, behind the rules that it has by itself", () => {
  // A fixed seed makes each run draw the same cases, so a failure can be repeated. The first step
  // gives 7 * 48271 = 337897, which picks index 1 of the four lengths, so the first list has one
  // rule. The products stay below 2^53 and are exact.
  let state = 7;
  const pick = <T>(list: readonly T[]): T => {
    state = (state * 48_271) % 2_147_483_647;
    return list[state % list.length] as T;
  };
  // The patterns overlap, so the order of groups matters: "read" is matched by "*", "read", "*d",
  // "r?a*" and "*a*".
  const names = ["*", "read", "external_directory", "bash", "b*", "*d", "r?a*", "*a*"];
  const patterns = ["*", "a*", "*b", "a b *", "*.env", "a?*", "a"];
  // A rule for everything may only stand first. heldRules moves such a rule to the front, while
  // the plain lists below keep their order, so a later one would make the two differ for a good
  // reason.
  const rules = (): JsonRecord[] =>
    Array.from({ length: pick([0, 1, 2, 4]) }, (_, at) => ({
      permission: { [pick(names)]: { [at === 0 ? "*" : pick(patterns)]: pick(["allow", "ask", "deny"]) } },
    })).filter(({ permission }, at) => at === 0 || permission["*"]?.["*"] === undefined);
  const flat = (settings: JsonRecord[]) => settings.flatMap(rulesIn);
  const usual = rulesIn({
    permission: {
      "*": "allow",
      external_directory: "ask",
      read: { "*.env": "ask", "*.env.*": "ask", "*.env.example": "allow" },
    },
  });
  for (let round = 0; round < 200; round++) {
    const [person, folder, mine, theirs] = [rules(), rules(), rules(), rules()];
    const forMine = (settings: JsonRecord[]) => settings.map((one) => ({ agent: { mine: one } }));
    const parties = { person: [...person, ...forMine(mine)], others: [[...folder, ...forMine(theirs)]] };
    const held = heldRules(parties, ["mine"]);
    // Undefined means that the engine needs nothing more, so the person's rules count as written.
    // Only those for "mine" can be left then, as a rule for all agents yields a result.
    const told = held
      ? [...held.forAll, ...(held.agents.get("mine") ?? [])].flatMap(({ permission, added }) =>
          added.map(([pattern, action]) => ({ permission, pattern, action })),
        )
      : [...flat(person), ...flat(mine)];
    // Each party is judged alone. The folder's list starts from "allow" instead of the engine's
    // usual rules, so a silent folder limits nothing.
    const wanted = [
      [...usual, ...flat(person), ...flat(mine)],
      [...rulesIn({ permission: "allow" }), ...flat(folder), ...flat(theirs)],
    ];
    for (const name of ["read", "external_directory", "bash", "bad", "mcp_a"]) {
      for (const words of ["a", "ab", "a b", "a b c", "b.env", "c"]) {
        const outcomes = wanted.map((list) => winningRule(list, name, words)?.action);
        const strictest = (["deny", "ask", "allow"] as const).find((action) => outcomes.includes(action));
        const found = winningRule([...usual, ...told], name, words)?.action;
        // Expects only on a mismatch, and then must fail, as an object never equals an action; the
        // message shows the whole case. This spares an assertion for each of the 200 * 5 * 6 =
        // 6000 calls.
        if (found !== strictest) expect({ name, words, parties, told, found }).toEqual(strictest);
      }
    }
  }
});

test("leaves the engine's own rules as they are where nobody limits anything", () => {
  // A prompt is no rule of permission, and the bans of the reading agents alone don't lead to a
  // result either.
  expect(
    heldRules({ person: [], others: [[{ agent: { mine: { prompt: "P" } } }]] }, ["mine"]),
  ).toBeUndefined();
  // Such as its own temporary folder, which the agent may always use.
  const others = [[{ permission: { external_directory: "allow", edit: "ask" } }]];
  // The folder's "allow" leaves the usual "ask" in force, so that group is not told. Repeated
  // behind the engine's rules, it would override their exceptions.
  expect(heldRules({ person: [], others }, [])?.forAll.map(({ permission }) => permission)).toEqual(["edit"]);
  const person = [{ permission: { external_directory: { "/etc/*": "ask" } } }];
  expect(heldRules({ person, others: [[]] }, [])?.forAll).toEqual([]);
  // What the person allows is told whole, as the engine forbids some of its agents nearly everything.
  const skill = { "*": "allow", "internal-*": "deny" };
  // A rule of the person for the whole tool has the group told in full, even its usual "allow".
  // "*" must stay first, or it would win over "internal-*".
  expect(heldRules({ person: [{ permission: { skill } }], others: [] }, [])?.forAll).toMatchObject([
    { permission: "skill", added: Object.entries(skill) },
  ]);
});

test("rules that take too long to compare are all as strict as the strictest, however they are written", () => {
  const person = [{ permission: { "*": "ask", bash: { "git *": "allow" } } }];
  const stars = ["*a*", "*b*", "*c*", "*d*"];
  const each = <T>(value: T) => Object.fromEntries(stars.map((pattern) => [pattern, value]));
  // Makes 4 * 4 = 16 overlapping "ask" rules, and one "deny" for tools with an "e" in their names.
  const folder = { permission: { ...each(each("ask")), "*e*": "deny" } };
  const held = heldRules({ person, others: [[folder]] }, ["mine"]);
  const added = [["*", "deny"]];
  // That single "deny" now holds for every tool, and even the person's "git *" is no longer
  // allowed.
  expect(held?.forAll).toMatchObject([{ permission: "*", added }]);
  // The agent has no rules of its own, but still gets the strictest outcome.
  expect(held?.agents.get("mine")).toMatchObject([{ permission: "*", added }]);

  const commands = Object.fromEntries(Array.from({ length: 180 }, (_, at) => [`run${at} *`, "allow"]));
  const usual = { permission: { bash: { "*": "ask", ...commands, "rm *": "deny" } } };
  // Length alone doesn't lead to the fallback: both lists have 182 rules, but different commands
  // are told apart at their first differing sign. The exact outcomes remain, instead of one "deny"
  // for everything.
  expect(heldRules({ person: [usual], others: [[usual]] }, [])?.forAll).toMatchObject([
    { permission: "bash", outcomes: new Map(Object.entries(usual.permission.bash)) },
  ]);
});
