/*
 * Runs the persistence against a vault in a test home, and checks when registrations, credentials
 * and sign-ins are stored, replaced or refused. Each test calls setUp, which stores one connection
 * without a credential and returns the store, a context that lasts a minute, and a function that
 * edits the record past the store's own checks. Tests then act through the store and look at the
 * outcome through it, through the connection's public view, or at the files beside the vault.
 */
import { randomBytes } from "node:crypto";
import { readdirSync, statSync } from "node:fs";
import { dirname, join } from "node:path";
import { describe, expect, test } from "vitest";
import type { ServerConfig } from "../../platform/model/types.ts";
import { testHome } from "../../platform/store/store.fixture.ts";
import { createPersistence } from "./persistence.ts";
import { getLocalManagedMcpConnection, withVaultMutation } from "./vault.ts";
import { vaultPath } from "./vault-file.ts";
import { connectionKey, type ManagedMcpConnection } from "./vault-records.ts";

const tokens = { access_token: "t", token_type: "Bearer" };
const clientInformation = { client_id: "dynamic" };

test("the first registration stays, unless the connection names a client of its own, which is never stored", async () => {
  const { store, context, change } = await setUp();
  const first = await store.clientRegistrations.save({ context, clientInformation, source: "dynamic" });
  const late = { context, clientInformation: { client_id: "late" }, source: "dynamic" };
  // The late caller gets the first registration back instead of its own, so both go on with the
  // same client.
  expect(await store.clientRegistrations.save(late)).toEqual(first);

  await change((record) => Object.assign(record.oauth, { clientId: "known", clientSecret: "secret" }));
  // This removes the stored registration, so what is loaded next can only come from the
  // connection's settings.
  await store.clientRegistrations.invalidate({ context });
  expect(await store.clientRegistrations.load(context)).toEqual({
    clientInformation: {
      client_id: "known",
      client_secret: "secret",
      token_endpoint_auth_method: "client_secret_post",
    },
    revision: "pre-registered:1",
    source: "pre-registered",
  });
  await change((record) => delete record.oauth.clientSecret);
  expect(await store.clientRegistrations.load(context)).toMatchObject({
    clientInformation: { token_endpoint_auth_method: "none" },
  });
});

describe("a credential", () => {
  test("of a refresh takes the place of the one it began with, and of no other", async () => {
    const { store, context, config } = await setUp();
    // This passes without an expected revision because there is no credential yet: both sides of
    // the comparison are undefined.
    await store.credentials.save({ context, tokens, source: "refresh" });
    const used = (await store.credentials.load(context))?.revision ?? "";
    const refresh = { context, tokens, source: "refresh" as const, expectedCredentialRevision: used };
    await store.credentials.save(refresh);
    // The save before gave the credential a new revision, so the same call now names an outdated
    // one.
    await expect(store.credentials.save(refresh)).rejects.toThrow("credential changed during refresh");

    // An outdated revision leaves the newer credential alone. Without a revision, as below,
    // whatever is stored goes.
    await store.credentials.invalidate({ context, expectedCredentialRevision: used });
    expect(await connection(config)).toMatchObject({ status: "connected", hasCredential: true });
    await store.credentials.invalidate({ context });
    expect(await connection(config)).toMatchObject({ status: "reconnect_required", hasCredential: false });
    // A refresh that ends late must not bring back a credential that was dropped in the meantime.
    await expect(store.credentials.save(refresh)).rejects.toThrow("credential changed during refresh");
  });

  test("from a renewal has its space on the disk before the old one is used up", async () => {
    const { store, context, config } = await setUp();
    const vault = vaultPath(config);
    // Finds the reserved file beside the vault by its ending, or gives an empty text if there is
    // none.
    const room = () => readdirSync(dirname(vault)).find((name) => name.endsWith(".tmp")) ?? "";
    const inode = await store.credentials.inTurn(async () => {
      const { ino, size } = statSync(join(dirname(vault), room()));
      // The reserved file must be larger than the present vault, as the vault grows by the new
      // credential.
      expect(size).toBeGreaterThan(statSync(vault).size);
      await store.credentials.save({ context, tokens, source: "refresh" });
      return ino;
    });
    // The same inode shows that the reserved file itself has become the vault. A save that wrote
    // another file would still need free space at that moment.
    expect([statSync(vault).ino, room()]).toEqual([inode, ""]);
    // A renewal that fails must give its space back too.
    await expect(store.credentials.inTurn(() => Promise.reject(new Error("refused")))).rejects.toThrow();
    expect(room()).toBe("");
  });

  test("of a sign-in needs that sign-in, once, with the same client", async () => {
    const { store, context, config } = await setUp();
    const begin = async (id: string) => {
      const clientRegistrationRevision = "r1";
      const expiresAt = Date.now() + 60_000;
      await store.authorizations.begin({
        context,
        id,
        codeVerifier: id,
        expiresAt,
        clientRegistrationRevision,
      });
      return (await store.authorizations.load({ context, id }))?.handle;
    };
    // The id "one" is begun twice. The second start overwrites the first under a new revision, so
    // the first handle is outdated, while "two" stays beside it.
    const [replaced, other] = [await begin("one"), await begin("two")];
    const authorization = await begin("one");
    if (!replaced || !other || !authorization) throw new Error("nothing was begun");
    const save = { context, tokens, source: "authorization-code" as const };
    // Each call fails for one reason: no sign-in at all, the handle of an overwritten one, or
    // another client than the sign-in began with.
    const refused = [
      [save, "transaction is missing"],
      [{ ...save, authorization: replaced, clientRegistrationRevision: "r1" }, "already consumed"],
      [{ ...save, authorization, clientRegistrationRevision: "r2" }, "OAuth client changed"],
    ] as const;
    for (const [call, message] of refused)
      await expect(store.credentials.save(call)).rejects.toThrow(message);
    expect(await connection(config)).toMatchObject({ hasCredential: false });

    // The refused calls have not used up the sign-in, so the same handle still works here.
    const good = { ...save, authorization, clientRegistrationRevision: "r1" };
    await store.credentials.save(good);
    expect(await connection(config)).toMatchObject({ status: "connected", lastError: null });
    await expect(store.credentials.save(good)).rejects.toThrow("already consumed");
    // The other sign-in has an entry of its own, which the first one's end did not touch.
    await store.credentials.save({ ...good, authorization: other });
  });
});

test("sign-ins that have expired go when the next one begins", async () => {
  const { store, context, change } = await setUp();
  const begin = (id: string, expiresAt: number) =>
    store.authorizations.begin({ context, id, codeVerifier: "v", expiresAt });
  // An expiry equal to the present time already counts as expired. The entry is still stored, as
  // the pruning comes before the entry is added.
  await begin("old", Date.now());
  await begin("new", Date.now() + 60_000);
  expect(await store.authorizations.load({ context, id: "old" })).toBeUndefined();
  expect(await store.authorizations.load({ context, id: "new" })).toMatchObject({ codeVerifier: "v" });
  // One entry is left. Its key has 43 characters, the length of 32 bytes in base64url, and is not
  // the plain id "new".
  await change((record) =>
    expect(Object.keys(record.authorizations)).toEqual([expect.stringMatching(/^.{43}$/)]),
  );
});

test("nothing is read or stored after the operation's end, nor when that comes while it waits", async () => {
  const { store, context, change } = await setUp();
  const over = "The managed MCP persistence deadline expired.";
  const late = { signal: new AbortController().signal, commitExpiresAt: Date.now() };
  await expect(store.discovery.load(late)).rejects.toThrow(over);

  const ending = new AbortController();
  // Begin this change first and don't await it, so that the save has to wait behind it. The signal
  // is still open at the save's first check and aborted by the time of its second.
  const before = change(() => ending.abort());
  const waiting = store.credentials.save({
    context: { ...context, signal: ending.signal },
    tokens,
    source: "refresh",
  });
  await expect(waiting).rejects.toThrow(over);
  await before;
  // Read with the context that has not ended, or the load itself would be refused.
  expect(await store.credentials.load(context)).toBeUndefined();
});

async function setUp() {
  const key = randomBytes(32);
  const { config } = testHome({ localManagedMcpVaultKey: async () => key });
  // The record starts with an old error and without a credential, so that the tests can see a save
  // change both.
  const record: ManagedMcpConnection = {
    ...{ id: "id", workspaceId: "ws", name: "notes", serverUrl: "https://mcp.example/", enabled: true },
    ...{ oauth: { applicationType: "native" }, status: "reconnect_required", lastError: "before" },
    ...{ createdAt: 1, updatedAt: 1, authorizations: {} },
  };
  const path = connectionKey("ws", "notes");
  await withVaultMutation(config, ({ connections }) => {
    connections[path] = record;
  });
  const change = (apply: (record: ManagedMcpConnection) => void) =>
    withVaultMutation(config, ({ connections }) => connections[path] && apply(connections[path]));
  const context = { signal: new AbortController().signal, commitExpiresAt: Date.now() + 60_000 };
  return { config, store: createPersistence(config, "ws", "notes"), context, change };
}

function connection(config: ServerConfig) {
  return getLocalManagedMcpConnection(config, "ws", "notes");
}
