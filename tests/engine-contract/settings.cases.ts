// The configuration: what is read when, and what the engine makes of it.
import { join } from "node:path";
import { matchesPermissionPattern } from "@tidewell/base/wildcard.ts";
import { expect } from "vitest";
import { until } from "../support/until.ts";
import type { Cases, Scene } from "./contract.fixture.ts";

interface Rule {
  permission: string;
  pattern: string;
  action: string;
}

/** Rules of the agent `matched`, which may run nothing else. */
export const MATCHED = {
  "echo a *": "allow",
  "echo b **": "allow",
  "echo c?": "allow",
  "ech? d*e*f": "allow",
  "echo [g]": "allow",
};

const denying = (command: string) => ({ permission: { bash: { [command]: "deny" } } });

/** Returns the agent's rules for commands and edits, in their order. */
async function rulesOf(scene: Scene, folder: string, agent: string): Promise<string[]> {
  const agents: { name: string; permission: Rule[] }[] = await scene.engine.ask(
    "GET",
    `/agent${scene.scope(folder)}`,
  );
  return (agents.find(({ name }) => name === agent)?.permission ?? [])
    .filter((rule) => ["*", "bash", "edit"].includes(rule.permission) && !rule.pattern.includes("plans"))
    .map(({ permission, pattern, action }) => `${permission} ${pattern} ${action}`);
}

export const SETTINGS: Cases = {
  async "rules are the defaults, the agent's built-in ones, the merged configuration's, the agent's own"(
    scene,
  ) {
    await scene.home.put({
      "layers/opencode.json": { permission: { "*": "ask", bash: { folder: "allow" } } },
    });
    // The folder's rule for commands stands where the global file has begun them: before its own "*".
    const configured = [
      "bash forbidden * deny",
      "bash runtime deny",
      "bash folder allow",
      "bash plugin deny",
      "* * ask",
    ];
    expect(await rulesOf(scene, "layers", "plan")).toEqual(["* * allow", "edit * deny", ...configured]);
    expect(await rulesOf(scene, "layers", "careful")).toEqual([
      "* * allow",
      ...configured,
      "edit * ask",
      "bash * ask",
    ]);
  },

  async "a rule for commands matches the whole line, of which a final blank and star may be missing"(scene) {
    const isAllowed = {
      "echo a": true,
      "echo a b": true,
      "echo ab": false,
      "echo b": false,
      "echo b c": true,
      "echo c": false,
      "echo cd": true,
      "echo d e f": true,
      "echo d f e": false,
      "echo g": false,
    };
    const lines = Object.keys(isAllowed).map((command) => `/run ${command}`);
    await scene.say(lines.join("\n"), { agent: "matched" });
    const parts = (await scene.toolParts()).map(({ state }) => [
      state.input.command,
      state.status !== "error",
    ]);
    expect(Object.fromEntries(parts)).toEqual(isAllowed);
    for (const [command, wanted] of Object.entries(isAllowed)) {
      const matches = Object.keys(MATCHED).some((pattern) => matchesPermissionPattern(command, pattern));
      expect([command, matches]).toEqual([command, wanted]);
    }
  },

  async "a dispose reads the folder's file again, but nothing reads the global one again"(scene) {
    const { engine, home } = scene;
    await home.put({ "reread/opencode.json": denying("before") });
    const before = await rulesOf(scene, "reread", "build");
    expect(before).toContain("bash before deny");
    await home.put({
      "reread/opencode.json": denying("after"),
      ".config/opencode/opencode.json": denying("late"),
    });
    expect(await rulesOf(scene, "reread", "build")).toEqual(before);
    await engine.ask("POST", "/global/dispose");
    await until(async () => !(await rulesOf(scene, "reread", "build")).includes("bash before deny"));
    expect(await rulesOf(scene, "reread", "build")).toEqual(
      before.map((rule) => rule.replace("before", "after")),
    );
  },

  async "a folder whose settings were refused stays refused"(scene) {
    const { engine, home } = scene;
    const refusals = {
      wrong: [
        { permission: { bash: "maybe" } },
        {
          name: "ConfigInvalidError",
          data: {
            issues: expect.arrayContaining([
              { path: ["permission", "bash"], message: expect.stringContaining('"maybe"') },
            ]),
          },
        },
      ],
      broken: [
        "{ secret",
        { name: "ConfigJsonError", data: { message: expect.stringContaining("{ secret") } },
      ],
    };
    for (const [name, [content, body]] of Object.entries(refusals)) {
      const file = `${name}/opencode.json`;
      const status = () => engine.call("GET", `/session/status${scene.scope(name)}`);
      await home.put({ [file]: content });
      expect(await status()).toMatchObject({ status: 400, body });
      await home.put({ [file]: {} });
      expect((await engine.call("POST", `/instance/dispose${scene.scope(name)}`)).status).toBe(400);
      expect((await status()).body.data.path).toBe(join(home.path, file));
    }
  },

  async "both lists of providers hold a stored key in clear, from the next instance on"({ engine }) {
    const usable = () => engine.ask("GET", "/config/providers");
    const capabilities = { toolcall: true, input: { image: true } };
    const provider = {
      id: "scripted",
      models: { demo: { id: "demo", name: "Scripted demo", capabilities } },
    };
    // The configured one without models is left out.
    expect(await usable()).toMatchObject({ providers: [provider], default: { scripted: "demo" } });
    expect(await engine.ask("PUT", "/auth/scripted", { type: "api", key: "sk-stored" })).toBe(true);
    expect((await usable()).providers[0].key).toBeUndefined();
    await engine.ask("POST", "/instance/dispose");
    expect((await usable()).providers).toMatchObject([{ key: "sk-stored" }]);
    expect(await engine.ask("GET", "/provider")).toMatchObject({
      all: [{ key: "sk-stored" }],
      connected: ["scripted"],
    });
    expect(await engine.ask("DELETE", "/auth/scripted")).toBe(true);
  },
};
