import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, expect, it, vi } from "vitest";
import { sendJson } from "../../engine/proxy/proxy.fixture.ts";
import { startMcpTestServer, testWorkspace } from "../../engine/sync/mcp/mcp-engine.fixture.ts";
import { syncRuntimeMcpToOpencodeEngine } from "../../engine/sync/mcp/mcp-registration.ts";
import { isSignInOfOthers, readSignInOwners } from "../../engine/sync/mcp/sign-in-owners.ts";
import { writeRuntimeOpencodeConfig } from "../../platform/store/engine-config.ts";
import { forgetWorkspaceFolder, prepareWorkspaceFolder } from "../../workspace/records/folder.ts";
import { claimEngineSignIn, endEngineSignIn } from "./engine-sign-ins.ts";

afterEach(() => vi.unstubAllEnvs());

const ENTRY = { type: "remote", url: "https://notes.example/mcp" };

it("keeps who shares a sign-in, and gives it to nobody else", async () => {
  const { config, workspace, engine, state, setEntries } = await startMcpTestServer();
  const folder = join(workspace.path, "..");
  const [second, third] = ["two", "three"].map((id) => ({
    ...testWorkspace(folder, id),
    baseUrl: engine.url,
  }));
  if (!second || !third) throw new Error("There are three workspaces");
  config.workspaces.push(second, third);
  vi.stubEnv("XDG_DATA_HOME", folder);
  vi.stubEnv("OPENCODE_CONFIG_DIR", folder);
  mkdirSync(join(folder, "opencode"));
  const signIn = { tokens: { accessToken: "a" }, serverUrl: ENTRY.url };
  const keep = (signIns: object) =>
    writeFileSync(join(folder, "opencode/mcp-auth.json"), JSON.stringify(signIns));
  keep({ notes: signIn });
  const signedOut: string[] = [];
  engine.on.set("/mcp/notes/auth", (_request, response) => {
    signedOut.push("notes");
    keep({});
    sendJson(response, true);
  });
  engine.on.set("/mcp/notes/disconnect", (_request, response) => sendJson(response, true));

  await setEntries({ notes: ENTRY });
  await writeRuntimeOpencodeConfig(config, second.id, () => ({ mcp: { notes: ENTRY } }));
  // A first start can have been cut off before it noted them.
  await claimEngineSignIn(config, state, workspace, "other");
  expect([...(await readSignInOwners(config))]).toEqual([
    ["notes", [workspace.id, second.id]],
    ["other", [workspace.id]],
  ]);

  await writeRuntimeOpencodeConfig(config, third.id, () => ({ mcp: { notes: ENTRY } }));
  for (const one of config.workspaces) {
    await syncRuntimeMcpToOpencodeEngine(config, one, { onlyNames: ["notes"] });
  }
  const given = engine.seen("/mcp").filter(({ method }) => method === "POST");
  expect(given.map(({ body }) => JSON.parse(body).config.oauth)).toEqual([undefined, undefined, false]);
  await expect(claimEngineSignIn(config, state, third, "notes")).rejects.toMatchObject({ status: 409 });
  // Here the folder's own file has the server, and the engine has not told of it yet.
  await writeRuntimeOpencodeConfig(config, third.id, () => ({}));
  writeFileSync(join(third.path, "opencode.json"), JSON.stringify({ mcp: { notes: ENTRY } }));
  await expect(claimEngineSignIn(config, state, third, "notes")).rejects.toMatchObject({ status: 409 });
  await writeRuntimeOpencodeConfig(config, third.id, () => ({ mcp: { notes: ENTRY } }));

  expect(await endEngineSignIn(config, state, workspace, "notes", ENTRY)).toBe(false);
  expect(signedOut).toEqual([]);
  expect(await endEngineSignIn(config, state, second, "notes", ENTRY)).toBe(true);
  expect(signedOut).toEqual(["notes"]);
  const replaced = engine.seen("/mcp/notes/disconnect").length;
  await claimEngineSignIn(config, state, third, "notes");
  // The others are connected, and need no sign-in.
  expect(engine.seen("/mcp/notes/disconnect")).toHaveLength(replaced);
  // The third has left its sign-in unfinished.
  await claimEngineSignIn(config, state, second, "notes");

  // Made with a terminal, for a folder that has the server in a file of its own.
  keep({ notes: signIn, law: signIn });
  await writeRuntimeOpencodeConfig(config, third.id, () => ({ mcp: { law: ENTRY } }));
  expect(await isSignInOfOthers(config, third, "law", ENTRY)).toBe(true);
  expect(await isSignInOfOthers(config, second, "law", ENTRY)).toBe(false);
  await expect(claimEngineSignIn(config, state, third, "law")).rejects.toMatchObject({ status: 409 });
  expect(await endEngineSignIn(config, state, third, "law", ENTRY)).toBe(false);
  expect(signedOut).toEqual(["notes"]);
  // In the file for all folders, it is the same server everywhere.
  writeFileSync(join(folder, "opencode.json"), JSON.stringify({ mcp: { law: ENTRY } }));
  expect(await isSignInOfOthers(config, third, "law", ENTRY)).toBe(false);
  writeFileSync(join(folder, "opencode.json"), "{}");
  // Two folders that use it by files of their own leave it one after another.
  for (const { path } of [workspace, second]) {
    writeFileSync(join(path, "opencode.json"), JSON.stringify({ mcp: { law: ENTRY } }));
  }
  expect(await endEngineSignIn(config, state, workspace, "law", ENTRY)).toBe(false);
  expect(await isSignInOfOthers(config, workspace, "law", ENTRY)).toBe(true);
  expect(await isSignInOfOthers(config, second, "law", ENTRY)).toBe(false);

  // The second folder gets another name, and is opened anew as the third.
  await prepareWorkspaceFolder(config, second);
  await writeRuntimeOpencodeConfig(config, third.id, () => ({ mcp: { notes: ENTRY } }));
  config.workspaces.splice(config.workspaces.indexOf(second), 1);
  // Another server of this user may still serve it.
  await expect(claimEngineSignIn(config, state, third, "notes")).rejects.toMatchObject({ status: 409 });
  await forgetWorkspaceFolder(config, second.id);
  await claimEngineSignIn(config, state, third, "notes");
  expect(signedOut).toEqual(["notes", "notes"]);
  expect((await readSignInOwners(config)).get("notes")).toEqual([third.id]);
});
