// Tests a week with MCP servers. Their provider is strict, forgetful and sometimes fails, and the computer is
// restarted, even in the middle of a request.
import { expect, test } from "vitest";
import { useTool } from "./support/agent.ts";
import { startCloud } from "./support/cloud.ts";
import { type RunningProgram, startProgram } from "./support/program.ts";
import { until } from "./support/until.ts";

/**
 * Each restart gets the same values, above all the same encryption key, since the sign-ins have to
 * last all week.
 */
const ENV = {
  TIDEWELL_APPROVAL_MODE: "auto",
  TIDEWELL_ALLOW_PRIVATE_MCP_URLS: "1",
  TIDEWELL_ENCRYPTION_KEY: "any text",
};
const MANAGED = ["mail", "notes"];
const ALL = [...MANAGED, "open"];
/** How long a status may be outdated on a busy computer. */
const UNTRUE_MS = 30_000;

// Each day brings one kind of trouble. Afterwards the servers that lost their sign-in have to say
// so and are signed in again, and then all must tell their state truly and work. The days build on
// each other, as the home and the cloud live on.
test("every connection lives through a week, and says how it is", async () => {
  const refusal = { status: 404, type: "text/html", body: "<h1>Gone</h1>" };
  const state = { oauth: { exactRedirects: true, refusal }, troubleEvery: 17 };
  const cloud = await startCloud({ state });
  // The helpers below read this variable at each call, so they reach the new program after a
  // restart without being made again.
  let program = await startProgram({ env: ENV });

  const mcp = (method: string, path = "", body?: unknown) =>
    program.call(method, `/workspace/${program.ids[0]}/mcp${path}`, { body });
  const find = async (name: string) =>
    (await mcp("GET")).body.items.find((item: { name: string }) => item.name === name);
  // The name is part of the text, so an answer meant for another server doesn't count.
  const works = async (name: string) => (await echo(program, name)).includes(`said to ${name}`);
  // "open" has no sign-in, so for it only the engine's status matters.
  const looksWell = async (name: string) => {
    const { managedOAuth, engine } = await find(name);
    return engine?.status === "connected" && (!managedOAuth || managedOAuth.status === "connected");
  };
  // A server that fails and says so is true as well. It is used first and its status read
  // afterwards, because use is what brings a lost sign-in to light.
  const isTrue = async (name: string) => (await works(name)) === (await looksWell(name));
  /**
   * Signs in like a person who sees that a server wants a sign-in, and who tries again after a failure of the provider.
   */
  const signIn = (name: string) =>
    until(`${name} is signed in`, async () => {
      // The first round adds the server, unless the provider fails. Later rounds find the entry
      // and only connect it. Without an authorizeUrl in the answer nothing is visited, and the
      // next round tries again.
      const { body } = (await find(name))
        ? await mcp("POST", `/${name}/managed/connect`)
        : await mcp("POST", "/managed", { name, url: `${cloud.origin}/mcp` });
      if (body.authorizeUrl) await fetch(body.authorizeUrl);
      return (await find(name))?.managedOAuth.status === "connected";
    });
  const restart = async (signal: NodeJS.Signals = "SIGTERM") => {
    program.kill(signal);
    await program.exit;
    program = await startProgram({ env: ENV, home: program.home });
  };

  // A day has a name, what happens, and the servers that lose their sign-in by it. Where the third
  // part is absent, the sign-ins must last without the person.
  const days: [string, () => Promise<unknown>, string[]?][] = [
    [
      "the servers are added",
      async () => {
        await mcp("POST", "", { name: "open", config: { type: "remote", url: `${cloud.origin}/open/mcp` } });
        for (const name of MANAGED) await signIn(name);
      },
    ],
    ["access tokens end", async () => cloud.control("revoke", { access: true })],
    [
      "access tokens end while the computer is off",
      async () => {
        cloud.control("revoke", { access: true });
        await restart();
      },
    ],
    [
      "the provider is away at the start",
      async () => {
        cloud.control("fail", { path: "/mcp", times: 0 });
        cloud.control("fail", { path: "/open/mcp", times: 0 });
        await restart();
        // The provider may return only after each server has been seen as away. Otherwise the day
        // could pass without the failure having had any effect.
        for (const name of ALL) await soon(`${name} is away`, async () => !(await looksWell(name)));
        cloud.control("release");
      },
    ],
    [
      "the provider forgets its clients and their tokens",
      async () => cloud.control("revoke", { access: true, refresh: true, clients: true }),
      MANAGED,
    ],
    [
      "the computer dies during a renewal",
      async () => {
        cloud.control("revoke", { access: true });
        // The refresh token is used up, but the new one never arrives.
        cloud.control("fail", { path: "/token", stallAfter: 0 });
        // Earlier days have called /token too, so only calls after this point count. The tool's
        // call is not awaited yet, and its failure is swallowed, because the program is killed
        // under it.
        const before = cloud.calls.length;
        const call = works("mail").catch(() => {});
        // A status shows that the cloud has taken the request and begun its answer. Killing the
        // program earlier might leave the refresh token unused, and then no sign-in would be lost.
        await until(() => cloud.calls.slice(before).some(({ path, status }) => path === "/token" && status));
        await restart("SIGKILL");
        await call;
      },
      ["mail"],
    ],
    ["nothing happens but another restart", () => restart()],
  ];
  for (const [day, happens, lost = []] of days) {
    await happens();
    for (const name of lost) {
      // The status changes only when the server is used.
      await soon(`${name} wants a sign-in after: ${day}`, async () => {
        await works(name);
        return (await find(name)).managedOAuth.status === "reconnect_required";
      });
      await signIn(name);
    }
    // The statuses have to be true before the server must work, so a wrong status is noticed even
    // if the server recovers soon after.
    for (const name of ALL) {
      await soon(`${name} says how it is after: ${day}`, () => isTrue(name));
      await soon(`${name} works after: ${day}`, () => works(name));
    }
  }
  expect(await Promise.all(ALL.map(looksWell))).toEqual([true, true, true]);
});

/**
 * Besides waiting, this limits how long it may take: a condition that comes true after 31 seconds
 * fails here, as 31000 is not below UNTRUE_MS. The name is compared along with it to show up in
 * the failure.
 */
async function soon(what: string, condition: () => Promise<boolean>): Promise<void> {
  const since = performance.now();
  await until(what, condition);
  expect([what, performance.now() - since < UNTRUE_MS]).toEqual([what, true]);
}

function echo(program: RunningProgram, name: string): Promise<string> {
  return useTool(program, `${name}_echo`, { text: `said to ${name}` });
}
