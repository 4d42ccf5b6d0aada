// Tests the first start without a key or a network, with both commands. Also tests which model answers once there is a
// key.
import { execFile, spawn } from "node:child_process";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { delimiter, join, resolve } from "node:path";
import { promisify } from "node:util";
import { expect, onTestFinished, test } from "vitest";
import { startDesktop } from "./support/desktop.ts";
import { ask, click, fill, isReady, shows } from "./support/page.ts";
import { endProcessesOf } from "./support/processes.ts";
import { QUIET, useRealEngine } from "./support/real-engine.ts";
import { call, temporaryFolder, until } from "./support/server.ts";

/** A provider that the engine knows from its catalogue, with the name of its key. */
const PROVIDER = "deepseek";

test("`npm start` prints an example that is answered here, until a key lies in the engine's own store", async () => {
  const home = await temporaryFolder();
  await mkdir(join(home, "work"));
  const args = [resolve("scripts/start.mjs"), "--workspace", join(home, "work"), "--port", "0"];
  const env = { ...QUIET, PATH: process.env.PATH, HOME: home };
  const server = spawn(process.execPath, args, { env, stdio: ["ignore", "pipe", "ignore"] });
  onTestFinished(() => endProcessesOf(`HOME=${home}`));
  let output = "";
  server.stdout.setEncoding("utf8").on("data", (text: string) => {
    output += text;
  });
  const [example, token, url] = await until(() =>
    /^echo .*?Bearer (\S+)".*? (http:\S+?)\/opencode.*\n/m.exec(output),
  );
  // Every user of the computer can read a program's options.
  const noteOptions = `#!/bin/sh\necho "$@" >> ~/options\nPATH=\${PATH#*:} exec curl "$@"\n`;
  await writeFile(join(home, "curl"), noteOptions, { mode: 0o755 });
  const noting = { ...env, PATH: [home, env.PATH].join(delimiter) };
  const { stdout } = await promisify(execFile)("sh", ["-c", example], { env: noting });
  expect(await readFile(join(home, "options"), "utf8")).not.toContain(token);
  expect(stdout).toContain("I am not a language model");
  expect(stdout).toContain("You wrote: Hello");

  const engine = async (method: string, path: string, body?: unknown) =>
    (await call(`${url}/opencode${path}`, method, { as: token, body })).body;
  const usable = (await engine("GET", "/config/providers")).providers;
  expect(usable).toMatchObject([{ id: "placeholder" }]);
  const session = `/session/${JSON.parse(stdout).info.sessionID}/message`;
  const parts = [{ type: "text", text: '/write a.md needle\n/tool grep {"pattern":"needle"}' }];
  expect(JSON.stringify(await engine("POST", session, { parts }))).toContain("Found 1 matches");

  const keys = JSON.stringify({ [PROVIDER]: { type: "api", key: "a key" } });
  await writeFile(join(home, ".local/share/opencode/auth.json"), keys);
  await engine("POST", "/instance/dispose", {});
  // Ask for no answer, as the provider is not on this computer.
  const { info } = await engine("POST", session, { parts, noReply: true });
  expect(info.model.providerID).toBe(PROVIDER);
});

test("`npm run desktop` answers at once, and gives way to a key from the settings", async () => {
  const { modelUrl, requests } = await useRealEngine();
  // As npm starts a program of this folder, with the settings of its `.npmrc`.
  const ofNpm = {
    PATH: [resolve("node_modules/.bin"), "/npm/node-gyp-bin", process.env.PATH].join(delimiter),
    npm_lifecycle_event: "desktop",
    npm_config_omit_lockfile_registry_resolved: "true",
  };
  const desktop = await startDesktop({
    launcher: process.execPath,
    args: [resolve("scripts/desktop.mjs")],
    env: { ...QUIET, ...ofNpm, TIDEWELL_OPENCODE_BIN: "", TIDEWELL_ENGINE_V2_PREVIEW: "" },
  });
  const page = await desktop.page();
  await isReady(page);
  await shows(page, "Scripted demo");
  await ask(page, "/write notes.md Hello");
  await shows(page, "The tool answered");
  const read = (name: string) => readFile(join(desktop.home, "Velmora Chat", name), "utf8");
  expect(await read("notes.md")).toBe("Hello");

  // The agent works in other folders, where a lock file keeps its addresses, and a program is the person's own.
  await ask(page, "/run env > all.txt; mv all.txt variables.txt");
  const variables = await until("the agent has told", () => read("variables.txt").catch(() => ""));
  expect(variables).not.toMatch(/^npm_config_omit|node_modules\/\.bin/m);

  await click(page, "Settings");
  await click(page, "Models");
  await shows(page, "None yet.");
  const offered = `[...document.querySelectorAll("#provider option")].map(({ value }) => value)`;
  await until("the providers are listed", () => page.evaluate(`${offered}.length > 200`));
  expect(await page.evaluate(`${offered}.slice(0, 3)`)).toEqual(["", "anthropic", "openai"]);
  // Let the provider's address lead to this test's scripted model.
  const settings = { provider: { [PROVIDER]: { options: { baseURL: modelUrl } } } };
  await writeFile(join(desktop.home, ".config/opencode/opencode.jsonc"), JSON.stringify(settings));
  await page.evaluate(`{
    const select = document.querySelector("#provider");
    select.value = "${PROVIDER}";
    select.dispatchEvent(new Event("change"));
  }`);
  await fill(page, "Key", "my-own-key");
  await page.press("Enter");
  await shows(page, "DEEPSEEK_API_KEY");
  // The next key is another provider's.
  await until("no provider is chosen", () =>
    page.evaluate(`document.querySelector("#provider").value === ""`),
  );
  await click(page, "Back");
  await fill(page, "Message", "Who is there?");
  const named = await until("the button names a real model", () =>
    page.evaluate(`document.querySelector("button.model").innerText.match(/DeepSeek.*/)?.[0]`),
  );
  await page.press("Enter");
  await shows(page, "You wrote: Who is there?");
  await shows(page, `${named} answers now`);
  expect(requests.at(-1)?.authorization).toBe("Bearer my-own-key");
});
