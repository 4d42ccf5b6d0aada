// Tests several servers of one user that share their credentials and issued tokens.
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { openDatabase } from "../apps/server/platform/store/runtime-db.ts";
import { type RunningProgram, startProgram } from "./support/program.ts";
import { temporaryFolder, until } from "./support/server.ts";

/**
 * Has to be a multiple of three, as every third entry is kept: of 60 entries 20 stay and 40 are
 * removed.
 */
const ENTRIES = 60;
/** Start no engine, as a killed server would leave it running. */
const ENGINELESS = { TIDEWELL_MANAGE_OPENCODE: "0", TIDEWELL_ENGINE_V2_PREVIEW: "off" };

test("what three servers store and revoke at the same time, all of them and the files agree on", async () => {
  const home = await temporaryFolder();
  const start = () => startProgram({ home, env: ENGINELESS });
  const [victim, ...servers] = await Promise.all([start(), start(), start(), start()]);
  // Wraps around, so that index, index + 1 and index + 2 are three different servers. Entry 4 is
  // stored by server 1, gets its token from server 2 and is changed by server 0.
  const at = (index: number) => servers[index % servers.length] as RunningProgram;
  const host = { as: "host" } as const;

  // Kill one server while it changes both files.
  const cutShort = Array.from({ length: 20 }, (_, index) => [
    victim.call("PUT", "/env", { ...host, body: { key: `CUT_${index}`, value: "x" } }),
    victim.call("POST", "/tokens", { ...host, body: { scope: "viewer", label: "cut" } }),
  ]).flat();
  // The fourth request is the token of the second pair. Once it is answered, the server is at work
  // on the 40 requests, and the kill can hit it during a write.
  await cutShort[3];
  victim.kill("SIGKILL");
  // Requests that the kill cut off are rejected, which is expected here and must not fail the
  // test.
  await Promise.allSettled(cutShort);

  const kept = new Map<string, string>();
  const tokens: { token: string; isValid: boolean }[] = [];
  await Promise.all(
    Array.from({ length: ENTRIES }, async (_, index) => {
      const key = `KEY_${index}`;
      const put = (server: RunningProgram, value: string) =>
        server.call("PUT", "/env", { ...host, body: { key, value } });
      expect((await put(at(index), "first")).status).toBe(200);
      const { body } = await at(index + 1).call("POST", "/tokens", { ...host, body: { scope: "owner" } });
      const isValid = index % 3 === 0;
      if (isValid) {
        // Another server overwrites the value, so one that still holds "first" from its own write
        // is found out below.
        await put(at(index + 2), "second");
        kept.set(key, "second");
      } else {
        expect((await at(index + 2).call("DELETE", `/env/${key}`, host)).status).toBe(200);
        expect((await at(index + 2).call("DELETE", `/tokens/${body.id}`, host)).status).toBe(200);
      }
      tokens.push({ token: body.token, isValid });
    }),
  );

  const stored = JSON.parse(await readFile(join(home, "tokens.json"), "utf8")).tokens;
  // The killed server's tokens carry the label "cut". How many of them were stored before the kill
  // is open, so they are left out, as are the CUT_ keys below.
  const issued = stored.filter(({ label }: { label?: string }) => label === undefined);
  expect(issued).toHaveLength(ENTRIES / 3);
  for (const server of servers) {
    const { items } = (await server.call("GET", "/env", host)).body;
    const own = items.filter(({ key }: { key: string }) => key.startsWith("KEY_"));
    expect(new Map(own.map(({ key, value }: Record<string, string>) => [key, value]))).toEqual(kept);
    // Each server is asked about all 60 tokens, so a token that one server revoked must be refused
    // by the two others too.
    for (const { token, isValid } of tokens) {
      expect((await server.call("GET", "/tokens", { as: token })).status).toBe(isValid ? 200 : 401);
    }
  }
});

test("workspaces that three servers add at the same time are all saved", async () => {
  const home = await temporaryFolder();
  const start = () => startProgram({ home, env: ENGINELESS });
  const servers = await Promise.all([start(), start(), start()]);
  // Each server adds ten folders. If one saved its own list over that of another, some of the 30
  // would be missing from the file.
  const folders = Array.from({ length: 30 }, (_, index) => join(home, "added", `${index}`));
  await Promise.all(
    folders.map((folderPath, index) =>
      servers[index % servers.length]?.call("POST", "/workspaces/local", {
        as: "host",
        body: { folderPath },
      }),
    ),
  );
  const { workspaces } = JSON.parse(await readFile(join(home, "server.json"), "utf8"));
  const saved = workspaces.map(({ path }: { path: string }) => path);
  // Neither the order nor further workspaces matter, only that no folder was lost.
  expect(saved).toEqual(expect.arrayContaining(folders));
});

test("a server starts although another one was stopped in the midst of a change", async () => {
  const home = await temporaryFolder();
  const lock = openDatabase(join(home, "cloud-entry.lock"), 0);
  // Takes SQLite's write lock at once and holds it until the close below, as a process does that
  // was stopped during a change.
  lock.exec("BEGIN IMMEDIATE");
  const { call, output } = await startProgram({ home, env: ENGINELESS });
  // The lock is still held here, so the server must answer without having got it.
  expect((await call("GET", "/workspaces")).status).toBe(200);
  await until(() => (output.stdout + output.stderr).includes("cloud-entry and does not finish"));
  lock.close();
});
