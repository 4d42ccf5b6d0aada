// Tests what the development engine has beyond the real one: faults on demand, and the second generation. The tests in
// `engine-contract/` compare all the rest with the real engine.
import { once } from "node:events";
import { readFile } from "node:fs/promises";
import { join, resolve } from "node:path";
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import { EngineHome } from "./support/engine.ts";
import { readRecords } from "./support/program.ts";
import { until } from "./support/until.ts";

/**
 * Both paths are resolved against the working directory, so the tests have to be run from the
 * folder that holds tools/.
 */
const FIRST = resolve("tools/dev-engine/opencode");
const SECOND = resolve("tools/dev-engine/opencode2");

/**
 * Replaced before each test. Helpers below read home.path when they are called, so they see the
 * folder of their own test.
 */
let home: EngineHome;

beforeEach(async () => {
  home = await EngineHome.make();
});

// The arrow passes on what remove() returns, so vitest waits for a promise from it before the next
// test makes its home.
afterEach(() => home.remove());

describe("first generation", () => {
  it("without credentials takes nothing from foreign web pages", async () => {
    const { url } = await home.start(FIRST, { OPENCODE_SERVER_USERNAME: "", OPENCODE_SERVER_PASSWORD: "" });
    // Plain fetch, so that the headers given here are the ones under test and no helper adds a
    // credential.
    const open = (headers: Record<string, string>) => fetch(`${url}/session`, { method: "POST", headers });
    expect((await open({ origin: "https://foreign.example" })).status).toBe(401);
    // Browsers send the word "null" as the origin of a page that has none of its own, such as a
    // sandboxed frame. It must count as foreign, not as absent.
    expect((await open({ origin: "null" })).status).toBe(401);
    // Programs that aren't browsers usually send no Origin header, and they must still get
    // through.
    expect((await open({})).status).toBe(200);
  });

  it("loads the person's plugins, not a folder's; one that fails costs only itself", async () => {
    // Gives the source text of a plugin module. The id goes in unquoted as a property name, so it
    // must be a valid identifier: "good_tool" gives { tool: { good_tool: {} } }.
    const offering = (id: string) => `export default async () => ({ tool: { ${id}: {} } })`;
    // The paths are absolute, so both settings files could reach each plugin. What differs is just
    // which file lists it.
    const plugins = (...names: string[]) => ({ plugin: names.map((name) => join(home.path, name)) });
    // The plugin that throws and the one that was never written stand before the good one, so
    // good_tool shows up only if loading goes on after both failures.
    await home.put({
      "broken.mjs": "export default () => { throw new Error('broken'); }",
      "good.mjs": offering("good_tool"),
      "strange.mjs": offering("strange_tool"),
      ".config/opencode/opencode.json": plugins("broken.mjs", "missing.mjs", "good.mjs"),
      "work/opencode.json": plugins("strange.mjs"),
    });
    const ids: string[] = await (await home.start(FIRST)).ask("GET", "/experimental/tool/ids");
    // The suffix leaves out tools that the engine offers by itself. strange_tool would pass this
    // filter, so its absence shows that the list in work/ was not followed.
    expect(ids.filter((id) => id.endsWith("_tool"))).toEqual(["good_tool"]);
  });

  it("says in its answer whether its instance was built with a credential", async () => {
    const { ask } = await home.start(FIRST);
    const { id } = await ask("POST", "/session");
    // Sends one more message to the same session and takes the second part of the answer, which
    // holds the text.
    const say = async () =>
      (await ask("POST", `/session/${id}/message`, { parts: [{ type: "text", text: "x" }] })).parts[1].text;
    // The key is stored when the session has already been opened, so the running instance doesn't
    // know it. The next answer still says "none", and only the one after the dispose comes from an
    // instance built with the key.
    await ask("PUT", "/auth/dev", { type: "api", key: "k" });
    expect(await say()).toContain("Model dev/echo, credential none");
    await ask("POST", "/instance/dispose");
    expect(await say()).toContain("credential stored");
  });
});

describe("control", () => {
  it("applies the faults of start.json, one entry for each process, and logs processes and calls", async () => {
    // The first entry splits "EADDRINUSE" over two writes, so a reader that looks at single chunks
    // would miss it. The second puts 100,000 characters before the ready line and ends that line
    // with CR LF.
    const entries = [
      {
        times: 1,
        print: [
          ["err", "listen EADDR"],
          ["err", "INUSE\n"],
        ],
        exit: 1,
      },
      {
        times: 1,
        print: [
          ["out", "x", 100_000],
          ["out", "\nserver listening on {url}\r\n"],
        ],
        fail: [{ path: "/config" }],
      },
    ];
    await home.put({ "engine/start.json": entries });
    // Spawned without waiting for readiness, since this process exits before it ever listens.
    const failing = home.spawn(FIRST);
    // "close" comes after the output streams have ended, unlike "exit", so the text compared next
    // is complete. The pair is exit code and signal.
    expect(await once(failing.child, "close")).toEqual([1, null]);
    expect(failing.said).toEqual({ stdout: "", stderr: "listen EADDRINUSE\n" });

    const { ask, call, child } = await home.start(FIRST);
    // The entry's fault on /config has no count and strikes once: 503 first, then 200.
    expect((await call("GET", "/config")).status).toBe(503);
    expect((await call("GET", "/config")).status).toBe(200);
    // Each process has used up one entry with times 1, so two starts leave an empty list.
    expect(await readFile(join(home.path, "engine/start.json"), "utf8")).toBe("[]");
    const lines = (name: string) => readRecords(join(home.path, "engine", `${name}.jsonl`));
    // The process that failed is logged too, with no port because it never listened.
    expect(await lines("processes")).toMatchObject([{ port: null }, { port: expect.any(Number) }]);
    // An array in toMatchObject must also agree in length, so this has to run before any further
    // call is made. The refused call is logged like the one that succeeded.
    expect(await lines("calls")).toMatchObject([{ path: "/config", authorized: true }, { path: "/config" }]);

    // The star covers the session's id. The hold is set before the request it is meant to catch.
    await ask("POST", "/__dev/hold", { path: "/session/*/todo" });
    const { id } = await ask("POST", "/session");
    let isAnswered = false;
    // Not awaited, since it can't settle before the release. The flag lets the test look at it
    // without blocking.
    const held = call("GET", `/session/${id}/todo`).finally(() => {
      isAnswered = true;
    });
    // A later call overtakes the one that is held.
    expect((await call("GET", "/config")).status).toBe(200);
    // A whole later round trip has ended by now, so a missing answer means held, not merely slow.
    expect(isAnswered).toBe(false);
    await ask("POST", "/__dev/release", {});
    expect((await held).status).toBe(200);
    // The process dies before it can answer, so the request itself rejects. Node sets signalCode a
    // little later, when it learns of the exit, hence the wait.
    await expect(ask("POST", "/__dev/crash", {})).rejects.toThrow();
    await until(() => child.signalCode === "SIGKILL");
  });

  it("does not exist without start.json", async () => {
    const { call } = await home.start(FIRST);
    expect((await call("POST", "/__dev/crash", {})).status).toBe(404);
  });
});

describe("second generation", () => {
  it("proves its process, follows its file at once and keeps sessions by location", async () => {
    const { ask, call, child } = await home.start(SECOND);
    const workspace = join(home.path, "work");
    expect(await ask("GET", "/api/info")).toEqual({ version: "2.2.6", pid: child.pid });
    const models = { fast: { name: "Fast", disabled: true }, slow: { name: "Slow", modelID: "slow-1" } };
    const providers = { acme: { name: "Acme", settings: { apiKey: "k" }, models } };
    // Written while the engine runs. The very next request must show it, with no reload or restart
    // between.
    await home.put({ ".config/opencode2/opencode.json": { providers } });
    const catalog = (await ask("GET", "/api/model")).data;
    // "echo" comes from the engine itself, the other two from the file, where disabled: true turns
    // into enabled: false.
    expect(catalog.map((model: { id: string; enabled: boolean }) => [model.id, model.enabled])).toEqual([
      ["echo", true],
      ["fast", false],
      ["slow", true],
    ]);
    expect((await call("POST", "/api/session", {})).status).toBe(400);
    const { data } = await ask("POST", "/api/session", { location: { directory: workspace } });
    expect(data.location).toEqual({ directory: workspace });
    // Chosen by its key in the settings, "slow", and not by the modelID "slow-1" given there. The
    // credential in the answer comes from the provider's apiKey.
    const model = { providerID: "acme", modelID: "slow" };
    const { data: said } = await ask("POST", `/api/session/${data.id}/generate`, { text: "x", model });
    expect(said.text).toContain("Model acme/slow, credential stored");
    expect((await ask("GET", `/api/session/${data.id}`)).data.outcome).toBe("succeeded");
  });

  it("registers MCP entries in the background and reads valid skills from disk", async () => {
    const { ask, call } = await home.start(SECOND);
    const scope = `location[directory]=${encodeURIComponent(join(home.path, "work"))}`;
    // Nothing normally listens on port 1 of this machine, so the connection is refused quickly and
    // without a network.
    const config = { type: "remote", url: "http://127.0.0.1:1/" };
    expect((await call("PUT", `/api/experimental/mcp/x?${scope}`, { config })).status).toBe(204);
    const status = async () => (await ask("GET", `/api/mcp?${scope}`)).data[0];
    // The PUT answers 204 before the connection has been tried, so the entry may still be pending
    // when first read.
    await until(async () => (await status()).status.status !== "pending");
    expect(await status()).toEqual({ name: "x", status: { status: "failed", error: expect.any(String) } });

    // The id "good" comes from the skill's folder, however deep, and the name from the header. The
    // second file has a number as its name, so it must be left out of the list.
    await home.put({
      "work/.opencode/skills/deep/good/SKILL.md": "---\nname: Good\nslash: true\n---\nDo it.\n",
      "work/.opencode/skills/bad.md": "---\nname: 3\n---\n",
    });
    const { data } = await ask("GET", `/api/skill?${scope}`);
    expect(data).toMatchObject([{ id: "good", name: "Good", slash: true, content: "Do it.\n" }]);
  });
});
