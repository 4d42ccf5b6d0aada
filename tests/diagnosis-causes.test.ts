// Tests "Why can't the agent …?". One fault shows in many checks, and the person must read the one that has caused the
// others.
import { mkdir, rename, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, it } from "vitest";
import { ask } from "../apps/page/src/server/request.ts";
import type { SettingsClient } from "../apps/page/src/server/settings-client.ts";
import { diagnose } from "../apps/page/src/settings/diagnosis/look.ts";
import { explainRefusal } from "../apps/page/src/settings/refusal-words.ts";
import { APP_HOST_AUTHORIZATION, cloudEntry } from "../apps/server/organisation/cloud/cloud.fixture.ts";
import { startCloud } from "./support/cloud.ts";
import { type RunningProgram, startProgram } from "./support/program.ts";
import { until } from "./support/server.ts";

/**
 * Gives diagnose() the client it expects, talking straight to the running program. Reading and
 * changing share one way in; asHost adds the host token. useHostToken does nothing because that
 * token is fixed here.
 */
function settingsClient({ url }: RunningProgram): SettingsClient {
  const address = { baseUrl: url, token: "client-token" };
  // Takes the headers first and returns the function that asks, so both clients share one address
  // and token and differ only in the host header.
  const askWith = (headers: Record<string, string>) => (method: string, path: string, body?: unknown) =>
    ask(address, method, path, { body, headers });
  const [client, host] = [askWith({}), askWith({ "X-TideWell-Host-Token": "host-token" })];
  const read = (path: string) => client("GET", path);
  return { read, ask: client, change: client, asHost: host, useHostToken() {} };
}

it("names the true cause of each fault, and nothing once it is mended", async () => {
  const cloud = await startCloud();
  // The same diagnosis is asked for again and again below, so no pause between two runs may hold
  // it back.
  const env = { TIDEWELL_APPROVAL_MODE: "auto", TIDEWELL_AGENT_DIAGNOSTICS_COOLDOWN_MS: "0" };
  const program = await startProgram({ env });
  const [id = ""] = program.ids;
  const base = `/workspace/${id}`;
  const body = { config: cloudEntry(cloud.origin), appHostAuthorization: APP_HOST_AUTHORIZATION };
  const connect = async () =>
    (await program.call("POST", `${base}/mcp/tidewell-cloud/reconcile`, { body })).body;
  // Reconciling is repeated until the phase is "ready". The faults below need a working connection
  // to start from, or the first cause found would not be theirs.
  await until("the agent has the cloud", async () => (await connect()).phase === "ready");
  const session = { baseUrl: cloud.origin, token: "dev-session", orgId: "org_dev" };
  await program.call("PUT", "/orvik-session", { as: "host", body: session });

  const folder = join(program.home, "work");
  const file = join(folder, "opencode.jsonc");
  const reload = () => program.call("POST", `${base}/engine/reload`);
  // The engine takes up the file on a reload, so both directions end with one. Mending deletes the
  // file, which relies on the workspace having no opencode.jsonc of its own at the start.
  const settings = (text: string) => ({
    spoil: () => writeFile(file, text).then(reload),
    mend: () => rm(file).then(reload),
  });
  // Changes how the cloud judges the agent's token while the program's stored entry stays the
  // same, so the fault is seen only from the cloud's answer.
  const token = (word: string) => ({
    spoil: () => cloud.control("set", { tokens: { tw_mcp_at_member: word } }),
    mend: () => cloud.control("set", { tokens: { tw_mcp_at_member: "active" } }),
  });
  // With times: 0 the fault lasts until the release, which the polling needs: a fault that struck
  // once would be gone by the second look.
  const answer = (status: number) => ({
    spoil: () => cloud.control("fail", { path: "/mcp/agent", times: 0, status }),
    mend: () => cloud.control("release"),
  });
  // Every row uses the name "notes", so mending must remove the entry before the next row can add
  // its own.
  const server = (config: object) => ({
    spoil: () => program.call("POST", `${base}/mcp`, { body: { name: "notes", config } }),
    mend: () => program.call("DELETE", `${base}/mcp/notes`),
  });
  const controlPlane = {
    async spoil() {
      // The fault must be in place before the sync runs, because that run is what meets the 503.
      // Mending just lifts the fault and leaves the program to find its way back.
      cloud.control("fail", { path: "/v1/llm-providers", times: 0, status: 503 });
      await program.call("POST", "/cloud-provider-sync/run", { as: "host", body: {} });
    },
    mend: () => cloud.control("release"),
  };
  // Each row pairs a fault with the words a person must read. A pattern that begins with ^ also
  // fixes how the title starts, so a symptom named in its place fails the row. The last row moves
  // away the folder that the settings rows write to.
  const faults: [{ spoil: () => unknown; mend: () => unknown }, RegExp][] = [
    [token("expired"), /doesn't accept your sign-in/],
    [token("member"), /has ended your membership/],
    [answer(451), /^The network doesn't let/],
    [answer(503), /has a fault/],
    [controlPlane, /^Your organisation's cloud can't be reached/],
    [settings("{ no json"), /^The engine's settings have a mistake.*work\/opencode\.jsonc/],
    [settings('{"default_agent": "build"}'), /replace the app's agent/],
    [settings('{"permission": {"tidewell-cloud_*": "deny"}}'), /forbid the agent your organisation's tools/],
    [
      server({ type: "local", command: ["no-such-program"] }),
      /^The MCP server "notes" doesn't work. There is no such program/,
    ],
    [
      server({ type: "local", command: ["node", "-e", "throw new Error('no notes')"] }),
      /^The MCP server "notes" .* This program has ended at once\. Try its command/,
    ],
    [
      server({ type: "remote", url: `${cloud.origin}/nothing` }),
      /^The MCP server "notes" .* There is no MCP server at this address/,
    ],
    [
      { spoil: () => rename(folder, `${folder}-away`), mend: () => rename(`${folder}-away`, folder) },
      /^The folder of this workspace is gone/,
    ],
  ];
  const client = settingsClient(program);
  // Title and action are joined, so one pattern can reach from one into the other, as with "This
  // program has ended at once. Try its command". A diagnosis that is refused is put into words
  // too, and the same patterns can match it.
  const look = () =>
    diagnose(client, base).then(
      ({ cause }) => (cause ? `${cause.title} ${cause.action}` : "Nothing is wrong."),
      explainRefusal,
    );
  // A change takes a while to show, so the look is repeated every half second. The message carries
  // the pattern, which tells on a timeout which row has failed.
  const isSaid = (what: RegExp) => expect.poll(look, { interval: 500, message: String(what) }).toMatch(what);
  // All rows share one program and one cloud. Waiting for "Nothing is wrong" after each mend keeps
  // a leftover of one fault from being taken for the next.
  for (const [{ spoil, mend }, title] of faults) {
    await spoil();
    await isSaid(title);
    await mend();
    await isSaid(/^Nothing is wrong/);
  }
});

it("misses the organisation's tools only where it has handed some out, and they are gone", async () => {
  const cloud = await startCloud();
  const env = { TIDEWELL_APPROVAL_MODE: "auto", TIDEWELL_AGENT_DIAGNOSTICS_COOLDOWN_MS: "0" };
  const program = await startProgram({ env });
  const session = { baseUrl: cloud.origin, token: "dev-session", orgId: "org_dev" };
  await program.call("PUT", "/orvik-session", { as: "host", body: session });
  const base = `/workspace/${program.ids[0]}`;
  // hasTools tells the diagnosis whether the organisation has handed out tools. Without that,
  // their absence is no fault.
  const look = async (hasTools: boolean) =>
    (await diagnose(settingsClient(program), base, { hasTools })).cause?.title;
  // Polled because a program that has just started may still have something to report. Once this
  // is quiet, the next look differs from it in hasTools alone.
  await expect.poll(() => look(false)).toBeUndefined();
  expect(await look(true)).toBe("The agent doesn't know the way to your organisation's tools.");

  // This entry holds for all workspaces, and nothing is stored for this one alone.
  await program.call("POST", `${base}/mcp/tidewell-cloud/reconcile`, {
    body: { config: cloudEntry(cloud.origin), appHostAuthorization: APP_HOST_AUTHORIZATION },
  });
  await expect.poll(() => look(true)).toBeUndefined();
  // Takes the organisation's entry away again, so that the last step looks at a workspace without
  // it.
  await program.call("DELETE", `${base}/mcp/tidewell-cloud`);

  const config = { type: "local", command: ["no-such-program"] };
  await program.call("POST", `${base}/mcp`, { body: { name: "notes", config } });
  // A broken server that the person added is still named when hasTools is false; the flag bears on
  // the organisation's tools only.
  await expect.poll(() => look(false)).toMatch(/^The MCP server "notes" doesn't work/);
});

it("names the file for all folders while no new engine starts on it, but not to viewers", async () => {
  const program = await startProgram({ env: { TIDEWELL_AGENT_DIAGNOSTICS_COOLDOWN_MS: "0" } });
  const base = `/workspace/${program.ids[0]}`;
  const file = join(program.home, "config/opencode/opencode.json");
  // Replaces the list that decides how the next engine processes behave; an empty list lets them
  // start normally.
  const nextStarts = (starts: unknown[]) =>
    writeFile(join(program.home, "engine/start.json"), JSON.stringify(starts));
  const look = async () => (await diagnose(settingsClient(program), base)).cause?.action;
  // The answer before the fault, kept so that the end can ask for exactly this state again,
  // whatever it was.
  const before = await look();

  // The second line ends with the setting's name, "share", and quotes its value, "secret". The
  // sentence expected below repeats the name and not the value.
  const output = `Configuration is invalid at ${file}\n↳ Expected "manual", got "secret" share\n`;
  // Nine failing starts leave room for repeated attempts while the test polls. They are written
  // before the settings file, so a start that follows the change already meets the failure.
  await nextStarts(Array(9).fill({ exit: 1, print: [["err", output]] }));
  await mkdir(join(file, ".."), { recursive: true });
  await writeFile(file, '{"share":"secret"}');
  const told = `The engine doesn't accept the settings in ${file} (share). Mend that file, or take it away.`;
  await until("the mistake is named", async () => (await look()) === told);
  const { token } = (await program.call("POST", "/tokens", { as: "host", body: { scope: "viewer" } })).body;
  const seen = await program.call("GET", `${base}/permissions/mode`, { as: token });
  // A viewer may read the mode, hence 200, but the answer must lack refusedSettings.
  expect([seen.status, seen.body.refusedSettings]).toEqual([200, undefined]);

  // The failing starts are cleared before the file goes, otherwise an engine started after the
  // removal could still fail.
  await nextStarts([]);
  await rm(file);
  await until("it is named no more", async () => (await look()) === before);
});
