// Two customers in two folders, with the engine that people run: each folder's agent works in its own accounts, and all
// new work uses the organisation's present key.
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { delimiter, join } from "node:path";
import { expect, test } from "vitest";
import { startCloud } from "./support/cloud.ts";
import { freePort } from "./support/free-port.ts";
import { startProgram } from "./support/program.ts";
import { useRealEngine } from "./support/real-engine.ts";
import { temporaryFolder } from "./support/server.ts";
import { until } from "./support/until.ts";

const PROVIDER = "lpr_01hzx3v9k2m4n6p8q0r2s4t6v8";

test("each folder has an account of its own, and a new key, whatever older work is still waiting", async () => {
  const cloud = await startCloud();
  const { env, modelUrl, requests } = await useRealEngine({ providers: [PROVIDER], hasCatalogue: false });
  const home = await temporaryFolder();
  // Replaces the web browser that the engine opens.
  const opened = join(home, "opened");
  // The script bears the name of the Linux command that opens a browser, and its folder comes
  // first in `PATH`. It saves the address it is given, and the test visits that address itself.
  await writeFile(join(home, "xdg-open"), `#!/bin/sh\necho "$1" > "${opened}"\n`, { mode: 0o755 });
  const folders = ["first", "second"].map((name) => join(home, name));
  for (const folder of folders) await mkdir(folder);
  const program = await startProgram({
    home,
    args: folders.flatMap((folder) => ["--workspace", folder]),
    env: {
      ...env,
      PATH: [home, env.PATH].join(delimiter),
      TIDEWELL_APPROVAL_MODE: "auto",
      TIDEWELL_ALLOW_PRIVATE_MCP_URLS: "1",
      TIDEWELL_ENCRYPTION_KEY: "any text",
    },
  });
  const [first, second] = program.ids.map((id) => `/workspace/${id}`);
  // Of two engines that listen on the same port, the wrong one would get the browser's return.
  const oauth = { callbackPort: await freePort() };
  // Both folders use the same name and address for the server, so nothing but the folder can tell
  // their accounts apart.
  const add = (base?: string) =>
    program.call("POST", `${base}/mcp`, {
      body: { name: "notes", config: { type: "remote", url: `${cloud.origin}/mcp`, oauth } },
    });
  const listed = async (base?: string) => (await program.call("GET", `${base}/mcp`)).body.items[0];
  /** Has the agent use the server. Returns the account's token, as the server has seen it. */
  const account = async (base?: string) => {
    const { id } = (await program.call("POST", `${base}/opencode/session`, { body: {} })).body;
    const parts = [{ type: "text", text: '/tool notes_echo {"text":"hi"}' }];
    // The search below takes the first `tools/call`, so calls of an earlier turn must be gone
    // before this one begins.
    cloud.control("forget");
    await program.call("POST", `${base}/opencode/session/${id}/message`, { body: { parts } });
    // Undefined means that no call has reached the server, or that it came without an account.
    return cloud.calls.find(({ rpc }) => rpc === "tools/call")?.headers.authorization;
  };

  await add(first);
  // Not awaited yet: the sign-in can finish only after the next line has played the browser.
  const signIn = program.call("POST", `${first}/opencode/mcp/notes/auth/authenticate`);
  // While the file doesn't exist, the read gives an empty text and `until` tries again. `fetch`
  // follows the redirects, as a browser would.
  await fetch(await until("the browser opens", () => readFile(opened, "utf8").catch(() => "")));
  expect((await signIn).status).toBe(200);
  const own = await account(first);
  expect(own).toMatch(/^Bearer /);

  await add(second);
  // The first folder is signed in by now, but its account must not serve the second.
  expect(await account(second)).toBeUndefined();
  expect(await listed(second)).toMatchObject({ signsInApart: true });
  const { body } = await program.call("POST", `${second}/mcp/notes/managed`);
  // The second folder signs in by the server's own route, so both ways of signing in are covered.
  await fetch(body.authorizeUrl);
  const other = await account(second);
  expect(other).toMatch(/^Bearer /);
  // Asks both again after the second sign-in, as it could have replaced the first account.
  expect([await account(first), await account(second)]).toEqual([own, other]);
  expect(own).not.toBe(other);

  // Removing the server here must not sign the first folder out, although name and address are the
  // same.
  await program.call("DELETE", `${second}/mcp/notes`);
  expect(await account(first)).toBe(own);

  const providerConfig = { npm: "@ai-sdk/openai-compatible", options: { baseURL: modelUrl } };
  // Puts a new key into the cloud's provider and makes the program fetch it at once. The
  // variable's name contains the last five characters of `PROVIDER` in capitals.
  const bring = async (key: string) => {
    const provider = { providerConfig, apiKey: key, apiKeys: { LPR_4T6V8_ANTHROPIC_API_KEY: key } };
    cloud.control("set", { inferenceProviders: null, llmProviders: { [PROVIDER]: provider } });
    await program.call("POST", "/cloud-provider-sync/run", { as: "host", body: {} });
  };
  // The route decides how long this takes: "message" waits for the answer, while "prompt_async"
  // leaves the turn running.
  const prompt = async (base: string | undefined, route: string, text: string) => {
    const { id } = (await program.call("POST", `${base}/opencode/session`, { body: {} })).body;
    const model = { providerID: PROVIDER, modelID: "claude-x" };
    const body = { model, parts: [{ type: "text", text }] };
    await program.call("POST", `${base}/opencode/session/${id}/${route}`, { body });
  };
  // Starts one new conversation in each folder and returns the different keys that the model was
  // sent. A single entry means that both folders used the same one.
  const keysSeen = async () => {
    requests.length = 0;
    for (const base of [first, second]) await prompt(base, "message", "Hello");
    return [...new Set(requests.map(({ authorization }) => authorization))];
  };
  const session = { baseUrl: cloud.origin, token: "dev-session", orgId: "org_dev" };
  await program.call("PUT", "/orvik-session", { as: "host", body: session });
  await bring("one");
  // The file lies beside the two folders, not in them, so reading it needs a person's consent even
  // in the automatic mode. Nobody answers, and the turn stays open.
  await writeFile(join(home, "outside.md"), "Beyond the folders");
  await prompt(first, "prompt_async", `/read ${join(home, "outside.md")}`);
  const waiting = async () => (await program.call("GET", `${first}/opencode/permission`)).body;
  await until("the agent asks", async () => (await waiting()).length === 1);
  // The key changes while the first folder's agent still waits for an answer.
  await bring("two");
  expect(await keysSeen()).toEqual(["Bearer two"]);
  // Keeps the second folder busy beyond the end of the test, so that the third key arrives during
  // both kinds of unfinished work.
  await prompt(second, "prompt_async", "/slow 600000");
  const isBusy = async () =>
    Object.keys((await program.call("GET", `${second}/opencode/session/status`)).body);
  await until("a long task runs", async () => (await isBusy()).length === 1);
  await bring("three");
  expect(await keysSeen()).toEqual(["Bearer three"]);
  // New work got the new key without ending the old: the question is still open, and the long task
  // still runs.
  expect([(await waiting()).length, (await isBusy()).length]).toEqual([1, 1]);
});
