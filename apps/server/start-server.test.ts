/*
 * Starts a real server whose vault key is held back, and reads the engine's stored MCP entries
 * before and after the key arrives. The vault is first filled under a config that has the key at
 * hand; the server then gets a copy of that config with a pending promise in its place.
 */
import { randomBytes } from "node:crypto";
import { expect, it, onTestFinished } from "vitest";
import { withVaultMutation } from "./mcp/managed/vault.ts";
import { connectionKey } from "./mcp/managed/vault-records.ts";
import { readRuntimeOpencodeConfig } from "./platform/store/engine-config.ts";
import { testHome } from "./platform/store/store.fixture.ts";
import { startServer } from "./start-server.ts";

it("doesn't wait for a person to open the password store, and takes up the sign-ins once it is open", async () => {
  const key = randomBytes(32);
  const { config } = testHome({
    port: 0,
    localManagedMcpVaultKey: async () => key,
    workspaces: [{ id: "ws", name: "", path: "/", preset: "", workspaceType: "local" }],
  });
  await withVaultMutation(config, ({ connections }) => {
    connections[connectionKey("ws", "notes")] = {
      ...{ id: "id", workspaceId: "ws", name: "notes", serverUrl: "https://mcp.example/", enabled: true },
      ...{ oauth: { applicationType: "native" }, status: "connected", createdAt: 1, updatedAt: 1 },
      authorizations: {},
    };
  });
  let open = (_key: Buffer) => {};
  const opened = new Promise<Buffer>((resolve) => {
    open = resolve;
  });
  const next = { ...config, localManagedMcpVaultKey: () => opened };
  const server = await startServer(next);
  onTestFinished(() => server.stop());
  const url = async () => (await readRuntimeOpencodeConfig(next, "ws")).mcp;
  // startServer has stopped waiting after its two seconds, so the server runs while no entry is
  // written yet.
  expect(await url()).toBeUndefined();
  open(key);
  // Polls, as the renewal goes on in the background.
  await expect.poll(url).toMatchObject({ notes: { url: expect.stringContaining(`:${server.port}/`) } });
});
