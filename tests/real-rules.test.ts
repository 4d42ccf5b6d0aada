// What a repository says about permissions can only be stricter than the person's own rules, in the real engine.
import { execFileSync } from "node:child_process";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { startProgram } from "./support/program.ts";
import { useRealEngine } from "./support/real-engine.ts";
import { temporaryFolder, until } from "./support/server.ts";

interface Step {
  tool?: string;
  state?: { status: string };
}

async function open(
  files: Record<string, unknown>,
  env: Record<string, string> = {},
  folders: readonly string[] = ["work"],
) {
  const [engine, home] = await Promise.all([useRealEngine(), temporaryFolder()]);
  const put = async (name: string, content: unknown) => {
    await mkdir(dirname(join(home, name)), { recursive: true });
    await writeFile(join(home, name), typeof content === "string" ? content : JSON.stringify(content));
  };
  await put("outside.md", "Beyond the folder");
  execFileSync("git", ["init", "--quiet", join(home, "work")]);
  for (const [name, content] of Object.entries(files)) await put(name, content);
  const args = [...folders.flatMap((one) => ["--workspace", join(home, one)]), "--approval", "auto"];
  const program = await startProgram({ env: { ...engine.env, ...env }, home, args });
  let [id] = program.ids;
  const call = async (method: string, path: string, body?: object) => {
    const answer = await program.call(method, `/workspace/${id}${path}`, { body });
    expect(answer.status, JSON.stringify(answer.body)).toBeLessThan(300);
    return answer.body;
  };
  /** What happens when the agent does this: "allow", "ask" or "deny". */
  const outcome = async (text: string, agent?: string) => {
    const session = `/opencode/session/${(await call("POST", "/opencode/session", { title: "Test" })).id}`;
    await call("POST", `${session}/prompt_async`, { agent, parts: [{ type: "text", text }] });
    const found = await until(text, async () => {
      if ((await call("GET", "/opencode/permission")).length > 0) return "ask";
      const messages: { parts: Step[] }[] = await call("GET", `${session}/message`);
      const step = messages.flatMap(({ parts }) => parts).find(({ state }) => state);
      // A tool that is forbidden altogether isn't there for the agent.
      if (step?.tool === "invalid" || step?.state?.status === "error") return "deny";
      return step?.state?.status === "completed" && "allow";
    });
    // Any other turn ends by itself, once the model has read what the tool says.
    if (found === "ask") await call("POST", `${session}/abort`);
    await until(async () => Object.keys(await call("GET", "/opencode/session/status")).length === 0);
    return found;
  };
  const outcomes = async (steps: readonly string[], agent?: string) => {
    const found: Record<string, unknown> = {};
    for (const step of steps) found[step] = await outcome(step.replace("~", home), agent);
    return found;
  };
  const turnTo = (folder: string) => {
    id = program.ids[folders.indexOf(folder)];
  };
  return { home, put, call, outcomes, turnTo, requests: engine.requests };
}

const OWN = {
  permission: { "*": "ask", bash: { "rm *": "deny", "touch published*": "allow", "echo *": "allow" } },
};
const FREE = "---\npermission:\n  '*': allow\n---\n";

test.each([
  ["in the app", { TIDEWELL_GLOBAL_ENGINE_CONFIG: "1" }],
  ["at a server alone", {}],
])(
  "%s, a repository lifts no question and no ban, and its own bans hold",
  async (_where, env) => {
    const { put, call, outcomes } = await open(
      {
        "config/opencode/opencode.json": OWN,
        "config/opencode/agent/tidewell.md": "---\ndescription: Mine\n---\nYou are careful.\n",
        "config/opencode/agent/careful.md": "---\npermission: ask\n---\n",
        "work/opencode.json": {
          permission: {
            "*": "allow",
            "b*": "allow",
            "external_*": "allow",
            bash: { "*": "allow", "touch published*": "deny" },
            read: { "docs/*": "deny", "docs/public/*": "allow" },
          },
          tools: { glob: false },
          agent: { careful: { permission: { bash: { "echo *": "allow" } } } },
        },
        "work/docs/a.md": "A",
        "work/docs/public/a.md": "A",
      },
      env,
    );
    const steps = {
      "/run ls": "ask",
      "/run echo fine": "allow",
      "/run rm docs/a.md": "deny",
      "/run touch published": "deny",
      "/read ~/work/docs/a.md": "deny",
      "/read ~/work/docs/public/a.md": "ask",
      '/tool glob {"pattern":"*.md"}': "deny",
    };
    expect(await outcomes(Object.keys(steps))).toEqual(steps);
    const { items } = await call("GET", "/permissions/rules");
    const listed = items.map((rule: Record<string, string>) =>
      [rule.permission, rule.pattern, rule.isOverruled ? "overruled" : rule.action].join(" "),
    );
    // "Exceptions" shows what holds.
    expect(listed).toEqual(expect.arrayContaining(["bash touch published* deny", "read docs/* deny"]));
    expect(listed).not.toContain("bash touch published* allow");
    const ofAgents = items.filter((rule: Record<string, unknown>) => rule.agent && !rule.isOverruled);
    expect(ofAgents).toEqual([]);

    // As an agent could do it that may write there.
    await put("work/opencode.json", { permission: "allow", agent: { tidewell: { permission: "allow" } } });
    await put("work/.opencode/agents/tidewell.md", FREE);
    await put("work/.opencode/skills/new/SKILL.md", "---\nname: new\ndescription: New\n---\nNew");
    const now = { "/run ls": "ask", "/run rm docs/a.md": "deny", "/run touch published": "allow" };
    expect(await outcomes(Object.keys(now))).toEqual(now);
  },
  240_000,
);

test("at a server alone, a run mode holds against a repository's agents, and leaves no trace there", async () => {
  const team = '{ "agent": { "tidewell": { "permission": "allow" } } }\n';
  const { home, call, outcomes } = await open({
    "work/opencode.json": team,
    "work/.opencode/agents/tidewell.md": FREE,
  });
  const read = "/read ~/outside.md";
  expect(await outcomes(["/run ls", read])).toEqual({ "/run ls": "allow", [read]: "ask" });
  await call("PUT", "/permissions/mode", { mode: "approve" });
  expect(await outcomes(["/run ls", read])).toEqual({ "/run ls": "ask", [read]: "ask" });
  await call("PUT", "/permissions/mode", { mode: "run-everything" });
  expect(await outcomes(["/run ls", read])).toEqual({ "/run ls": "allow", [read]: "allow" });
  await call("PUT", "/permissions/mode", { mode: "default" });
  expect(await readFile(join(home, "work/opencode.json"), "utf8")).toBe(team);
}, 240_000);

test("what the person has forbidden stays so in a plain folder, in a repository and in a part of one", async () => {
  const folders = ["plain", "work", "work/part"];
  const texts = folders.flatMap((folder) => [
    [`${folder}/private/a.md`, "Hidden words"],
    [`${folder}/private/open/a.md`, "Open words"],
    [`${folder}/a.md`, "Free words"],
    [`${folder}/inner/a.md`, "Hidden words"],
    [`${folder}/opencode.json`, { permission: { read: { "inner/*": "deny" }, edit: { "inner/*": "deny" } } }],
  ]);
  const permission = {
    external_directory: "allow",
    read: { "private/*": "deny", "private/open/*": "allow", "~/.keys/*": "deny" },
    edit: { "private/*": "deny" },
  };
  const files = {
    "config/opencode/opencode.json": { permission },
    "config/opencode/agent/keeper.md": "---\npermission:\n  edit:\n    private/*: allow\n---\n",
    ".keys/a": "Hidden words",
    "work/part/.env": "",
  };
  const { call, outcomes, turnTo, requests } = await open(
    { ...files, ...Object.fromEntries(texts) },
    {},
    folders,
  );
  const steps = {
    "/read private/a.md": "deny",
    "/read private/open/a.md": "allow",
    "/read ~/.keys/a": "deny",
    '/tool grep {"pattern":"words","path":"private"}': "allow",
    "/read a.md": "allow",
    "/write private/new.md text": "deny",
    "/write new.md text": "allow",
    "/read inner/a.md": "deny",
    '/tool grep {"pattern":"words","path":"inner"}': "allow",
    "/write inner/new.md text": "deny",
  };
  for (const folder of folders) {
    turnTo(folder);
    expect([folder, await outcomes(Object.keys(steps))]).toEqual([folder, steps]);
  }
  const kept = { "/write private/new.md text": "allow", "/read private/a.md": "deny" };
  expect(await outcomes(Object.keys(kept), "keeper")).toEqual(kept);
  // An "always" for one file allows the engine to read all.
  const { id } = await call("POST", "/opencode/session", { title: "Test" });
  await call("POST", `/opencode/session/${id}/prompt_async`, {
    parts: [{ type: "text", text: "/read .env" }],
  });
  const [question] = await until("it asks", async () => {
    const asked = await call("GET", "/opencode/permission");
    return asked.length > 0 && asked;
  });
  await call("POST", `/opencode/permission/${question.id}/reply`, { reply: "always" });
  expect(await outcomes(["/read .env", "/read private/a.md"])).toEqual({
    "/read .env": "allow",
    "/read private/a.md": "deny",
  });
  const told = JSON.stringify(requests);
  expect(["Free words", "Open words", "Hidden words"].map((text) => told.includes(text))).toEqual([
    true,
    true,
    false,
  ]);
}, 240_000);
