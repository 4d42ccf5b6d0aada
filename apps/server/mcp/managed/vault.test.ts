/*
 * Runs the vault's functions against real files and then looks at what lies in the storage
 * directory. A test gets a config with a fixed key from vaultHome, fills the vault through store,
 * and plays another run of the server with restarted, which copies the config and may swap the key
 * provider. As the key is remembered per config object, a copy asks its provider anew. Backups are
 * recognized by their name, and filesOf shows whether a step has left or made files.
 */
import { randomBytes } from "node:crypto";
import { existsSync, readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import type { ServerConfig } from "../../platform/model/types.ts";
import { readRuntimeOpencodeConfig, writeRuntimeOpencodeConfig } from "../../platform/store/engine-config.ts";
import { testHome } from "../../platform/store/store.fixture.ts";
import { deleteLocalManagedMcp, setLocalManagedMcpEnabled } from "./connections.ts";
import { runtimeConfig } from "./gateway-entry.ts";
import {
  getLocalManagedMcpConnection,
  inspectLocalManagedMcpVault,
  listLocalManagedMcpConnectionsSafe,
  withVaultMutation,
  withVaultRead,
} from "./vault.ts";
import { vaultPath, writeVault } from "./vault-file.ts";
import { connectionKey, type ManagedMcpConnection } from "./vault-records.ts";

/**
 * The name has ten characters, which gives the "10:" at the start of the record keys below.
 */
const WORKSPACE = "ws_managed";
const BACKUP = "local-managed-mcp-vault.json.tidewell-backup-";
/**
 * The error of secureVaultStorageUnavailable, which stands for a key that is missing, refused or
 * of the wrong length.
 */
const LOCKED = { code: "managed_mcp_secure_storage_unavailable", status: 503 };

test("the file holds nothing secret in the clear, and others can't read it", async () => {
  const { config } = vaultHome();
  await store(config, signedIn("notes"));

  const path = vaultPath(config);
  const text = readFileSync(path, "utf8");
  // The dot matches no line break, so this also shows that the file is one line with a break at
  // its end.
  expect(text).toMatch(/^\{"schemaVersion":2,"index":\{"10:ws_managednotes":.*\}\n$/);
  // The secret values in signedIn all contain this word, so one pattern covers the client's
  // secret, the verifier, the token and the discovery. The match minds the case, so a name like
  // clientSecret would not trip it.
  expect(text).not.toMatch(/secret/);
  expect(JSON.parse(text).index["10:ws_managednotes"]).toMatchObject({ name: "notes", hasCredential: true });
  // The mask cuts off the bits for the file type and leaves the permissions.
  expect(statSync(path).mode & 0o777).toBe(0o600);
  const again = restarted(config);
  expect(await withVaultRead(again, (vault) => vault.connections["10:ws_managednotes"])).toEqual(
    signedIn("notes"),
  );
  // The lock file stays after use. Any backup or leftover of an atomic write would show up here.
  expect(filesOf(config)).toEqual(["local-managed-mcp-vault.json", "local-managed-mcp-vault.json.lock"]);
});

test("under another key the connections stay, signed out, and the old bytes lie in one backup", async () => {
  const { config } = vaultHome();
  await store(config, signedIn("notes"), signedIn("calendar"));
  const before = readFileSync(vaultPath(config));

  // The provider makes a new key at each call, but vaultKey asks it once per config, so rekeyed
  // can open what it has sealed itself.
  const rekeyed = restarted(config, async () => randomBytes(32));
  // The watch must begin before the list, because the first access is what replaces the vault.
  const isThere = watchPresence(vaultPath(config));
  const list = await listLocalManagedMcpConnectionsSafe(rekeyed, WORKSPACE);
  expect(isThere()).toBe(true);
  const signedOut = {
    status: "reconnect_required",
    hasCredential: false,
    lastError: expect.stringContaining("saved sign-ins were cleared"),
  };
  // The order counts in this comparison: calendar comes first although notes was stored first.
  expect(list).toMatchObject({
    available: true,
    recovery: { reason: "secure_storage_changed" },
    connections: [
      { name: "calendar", ...signedOut },
      { name: "notes", ...signedOut },
    ],
  });

  // Another change must neither recover again nor lose the note of the recovery, which the
  // inspection below still has to find.
  await withVaultMutation(rekeyed, () => {});
  const backups = filesOf(config).filter((name) => name.startsWith(BACKUP));
  expect(backups).toEqual([list.recovery?.quarantinedTo]);
  // The name ends with the 14 digits of the time. A suffix such as "-2" would mean that there was
  // a second backup.
  expect(backups[0]).toMatch(/-\d{14}$/);
  expect(readFileSync(join(dirname(vaultPath(config)), backups[0] ?? ""))).toEqual(before);
  expect(await inspectLocalManagedMcpVault(rekeyed)).toEqual({
    status: "recovered",
    recovery: list.recovery,
  });
});

test("of two servers with a key each, the later one has the vault, and the other leaves it alone", async () => {
  const { config } = vaultHome();
  await store(config, signedIn("notes"));
  // This server has now opened the vault with its own key. That matters below, where the same key
  // no longer fits.
  await withVaultRead(config, () => {});
  const later = restarted(config, async () => randomBytes(32));
  // The first access with the other key recovers the vault. The sign-in is then stored anew under
  // that key.
  await withVaultRead(later, () => {});
  await store(later, signedIn("notes"));
  const before = filesOf(config);

  // If this server recovered the vault in turn, the two would go on clearing each other's
  // sign-ins. It must report the key as unavailable instead.
  await expect(store(config)).rejects.toMatchObject(LOCKED);
  const { available, connections } = await listLocalManagedMcpConnectionsSafe(config, WORKSPACE);
  // The list now comes from the plain index, hence one connection without an available vault.
  expect([available, connections.length]).toEqual([false, 1]);
  expect(await getLocalManagedMcpConnection(later, WORKSPACE, "notes")).toMatchObject({
    status: "connected",
  });
  expect(filesOf(config)).toEqual(before);
});

test("two changes of the key within a second keep both old vaults", async () => {
  // Only the clock stands still. Timers stay real, so that work on files and locks can go on.
  // Months count from zero, so 7 appears as 08 in the backup's name.
  vi.useFakeTimers({ toFake: ["Date"], now: new Date(2026, 7, 15, 9, 45) });
  onTestFinished(() => void vi.useRealTimers());
  const { config } = vaultHome();
  await store(config, signedIn("notes"));
  // The first round replaces the vault of the original key, the second that of the first round.
  // Both ask for the same backup name, so the later one gets "-2".
  for (let round = 0; round < 2; round++) {
    await listLocalManagedMcpConnectionsSafe(
      restarted(config, async () => randomBytes(32)),
      WORKSPACE,
    );
  }
  expect(filesOf(config).filter((name) => name.startsWith(BACKUP))).toEqual([
    `${BACKUP}20260815094500`,
    `${BACKUP}20260815094500-2`,
  ]);
});

test("while secure storage is locked the index answers, and nothing is written", async () => {
  const { config } = vaultHome();
  await store(config, signedIn("notes"));
  const before = filesOf(config);

  const locked = restarted(config, () => Promise.reject(new Error("locked")));
  // Nothing is lost while the key is away, so the entry keeps its status and its credential flag,
  // unlike after a recovery.
  expect(await listLocalManagedMcpConnectionsSafe(locked, WORKSPACE)).toMatchObject({
    available: false,
    recovery: null,
    connections: [{ name: "notes", status: "connected", hasCredential: true }],
  });
  expect(await inspectLocalManagedMcpVault(locked)).toMatchObject({ status: "secure-storage-unavailable" });
  await expect(withVaultMutation(locked, () => {})).rejects.toMatchObject(LOCKED);
  // A key of 31 bytes is one short of the required 32. It is refused like a missing one, and must
  // not pass for a changed key, which would clear the sign-ins.
  await expect(
    withVaultRead(
      restarted(config, async () => randomBytes(31)),
      () => {},
    ),
  ).rejects.toMatchObject(LOCKED);
  expect(filesOf(config)).toEqual(before);
});

test("who changes a plain server is not asked for the key to managed sign-ins", async () => {
  const { config } = vaultHome();
  await store(config, signedIn("notes"));
  const provider = vi.fn(() => Promise.reject(new Error("locked")));
  const locked = restarted(config, provider);
  // The plain index is enough to see that no managed connection has this name, so the answer is
  // false without the key.
  expect(await setLocalManagedMcpEnabled(locked, WORKSPACE, "plain", false)).toBe(false);
  expect(await deleteLocalManagedMcp(locked, WORKSPACE, "plain")).toBe(false);
  expect(provider).not.toHaveBeenCalled();
  // This name is in the index, so the change has to open the vault and fails without its key.
  await expect(setLocalManagedMcpEnabled(locked, WORKSPACE, "notes", false)).rejects.toMatchObject(LOCKED);
});

test("without a file nothing needs the key, and nothing makes the file", async () => {
  const { config } = vaultHome();
  const provider = vi.fn(() => Promise.reject(new Error("locked")));
  const locked = restarted(config, provider);
  await expect(getLocalManagedMcpConnection(locked, WORKSPACE, "notes")).rejects.toMatchObject({
    code: "managed_mcp_not_found",
    message: "Managed MCP notes was not found",
  });
  // With Boolean as the third argument, a false result means that there is nothing to save, so no
  // key is needed to seal a new file.
  expect(await withVaultMutation(locked, () => false, Boolean)).toBe(false);
  expect(await inspectLocalManagedMcpVault(locked)).toEqual({ status: "absent", recovery: null });
  expect(provider).not.toHaveBeenCalled();
  // Even the directory is missing, so reading it fails.
  expect(() => filesOf(config)).toThrow("ENOENT");
});

test("the environment's key counts without the space around it, and blank is none", async () => {
  const { config } = vaultHome();
  onTestFinished(() => void vi.unstubAllEnvs());
  const withText = (text: string) => {
    vi.stubEnv("TIDEWELL_ENCRYPTION_KEY", text);
    // The provider must go, because resolveVaultKey prefers it to the environment. Each call also
    // returns a new config object, so no key from an earlier text is reused.
    const { localManagedMcpVaultKey: _provider, ...rest } = config;
    return rest;
  };
  await store(withText("  a long passphrase\n"), signedIn("notes"));
  expect(await withVaultRead(withText("a long passphrase"), keys)).toEqual(["10:ws_managednotes"]);
  await expect(withVaultRead(withText("  "), keys)).rejects.toMatchObject(LOCKED);
});

test("an older file without an index is read; under another key its gateway entries go", async () => {
  const { config } = vaultHome();
  await store(config, signedIn("notes"));
  const path = vaultPath(config);
  // The sealed part alone is what the first version wrote: an envelope without a file around it.
  const legacy = JSON.stringify(JSON.parse(readFileSync(path, "utf8")).vault);
  writeFileSync(path, legacy);
  expect(await withVaultRead(restarted(config), keys)).toEqual(["10:ws_managednotes"]);

  const plain = { type: "remote", url: "https://mcp.example/" };
  // One entry leads to the managed gateway, the other straight to a server. Only the first kind
  // may be pruned.
  const entries = { notes: runtimeConfig(config, WORKSPACE, "notes", true), plain };
  await writeRuntimeOpencodeConfig(config, WORKSPACE, () => ({ mcp: entries }));
  const rekeyed = restarted(config, async () => randomBytes(32));
  const list = await listLocalManagedMcpConnectionsSafe(rekeyed, WORKSPACE);
  // Without an index there are no names from which to rebuild, so the list is empty, though the
  // new vault works.
  expect(list).toMatchObject({ connections: [], available: true });
  expect(readFileSync(join(dirname(path), list.recovery?.quarantinedTo ?? ""), "utf8")).toBe(legacy);
  expect((await readRuntimeOpencodeConfig(config, WORKSPACE)).mcp).toEqual({ plain });
});

test("a damaged file is set aside, and its connections go on as far as they can be read", async () => {
  const { config } = vaultHome();
  await store(config, signedIn("notes"));
  const path = vaultPath(config);
  // This envelope lacks most of its members and is rejected, while the index beside it stays
  // whole. So notes can be rebuilt, unlike in the two cases after it.
  const cut = JSON.stringify({ ...JSON.parse(readFileSync(path, "utf8")), vault: { data: "cut" } });
  // No connection belongs to this entry. The first round has an index and leaves it alone; the
  // second has none and prunes it.
  const entries = { gone: runtimeConfig(config, WORKSPACE, "gone", true) };
  await writeRuntimeOpencodeConfig(config, WORKSPACE, () => ({ mcp: entries }));
  for (const [text, names] of [
    [cut, ["notes"]],
    ["{broken", []],
    ["", []],
  ] as const) {
    writeFileSync(path, text);
    // An inspection only reports the damage. The list after it is what repairs the file.
    expect(await inspectLocalManagedMcpVault(config)).toEqual({ status: "unreadable", recovery: null });
    const list = await listLocalManagedMcpConnectionsSafe(restarted(config), WORKSPACE);
    expect(list).toMatchObject({ available: true, recovery: { reason: "vault_damaged" } });
    expect(list.connections.map(({ name, status }) => [name, status])).toEqual(
      names.map((name) => [name, "reconnect_required"]),
    );
    expect(readFileSync(join(dirname(path), list.recovery?.quarantinedTo ?? ""), "utf8")).toBe(text);
  }
  expect((await readRuntimeOpencodeConfig(config, WORKSPACE)).mcp).toEqual({});

  writeFileSync(path, "{broken");
  // Without a key no new vault can be sealed, so the damaged one is set aside and removed. As
  // nothing is left to open, the change below returns its result instead of failing.
  const locked = restarted(config, () => Promise.reject(new Error("locked")));
  expect(await withVaultMutation(locked, () => false, Boolean)).toBe(false);
  expect(existsSync(path)).toBe(false);
  // Three backups come from the rounds above, and one from the vault that was just removed.
  expect(filesOf(config).filter((name) => name.startsWith(BACKUP))).toHaveLength(4);
});

test("a vault of a newer version stays as it is, and its connections are listed", async () => {
  const { config } = vaultHome();
  await store(config, signedIn("notes"));
  const path = vaultPath(config);
  const { index, vault } = JSON.parse(readFileSync(path, "utf8"));
  const key = Buffer.from((await config.localManagedMcpVaultKey?.()) ?? []);
  // Seals records of a higher version with the right key. Nothing outside the envelope shows it,
  // so only decryptVault can notice.
  await writeVault(path, key, JSON.parse('{"schemaVersion":2,"connections":{}}'));
  const newerRecords = JSON.parse(readFileSync(path, "utf8"));
  // The higher version sits in a different place each time: in the file, in the envelope, and in
  // the sealed records. The last file gets the old index back, as its own is empty.
  const files = [
    { schemaVersion: 3, index, vault: "in another form" },
    { schemaVersion: 2, index, vault: { ...vault, schemaVersion: 2 } },
    { ...newerRecords, index },
  ];
  for (const file of files) {
    writeFileSync(path, JSON.stringify(file));
    const again = restarted(config);
    // Each store must fail before it writes. Otherwise the older code would overwrite records that
    // it can't read.
    await expect(store(again, signedIn("other"))).rejects.toMatchObject({ code: "managed_mcp_vault_newer" });
    const { available, connections } = await listLocalManagedMcpConnectionsSafe(again, WORKSPACE);
    expect([available, connections.length]).toEqual([false, 1]);
    expect(JSON.parse(readFileSync(path, "utf8"))).toEqual(file);
  }
  expect(filesOf(config).filter((name) => name.startsWith(BACKUP))).toEqual([]);
});

test("changes run one after another, and a failed one changes nothing", async () => {
  const { config } = vaultHome();
  // The last two names clash with members that plain objects inherit. The length and the workspace
  // in front of them, as in "10:ws_managed__proto__", keep the record keys apart from those.
  const names = ["a", "b", "c", "__proto__", "constructor"];
  // The callback changes the records before it throws, so the test would see a half-done change if
  // it were kept. It isn't awaited here, so that the other changes start while it is still under
  // way.
  const failed = withVaultMutation(config, (vault) => {
    vault.connections.lost = signedIn("lost");
    throw new Error("no");
  });
  await Promise.all([
    expect(failed).rejects.toThrow("no"),
    ...names.map((name) => store(config, signedIn(name))),
  ]);
  const list = await listLocalManagedMcpConnectionsSafe(config, WORKSPACE);
  expect(list.connections.map(({ name }) => name).sort()).toEqual([...names].sort());
});

/**
 * The key is drawn once per home, so each copy made by restarted without a provider of its own can
 * open the same vault. The workspace is listed because pruning walks through config.workspaces.
 */
function vaultHome() {
  const key = randomBytes(32);
  return testHome({
    localManagedMcpVaultKey: async () => key,
    workspaces: [{ id: WORKSPACE, name: "", path: "/", preset: "", workspaceType: "local" }],
  });
}

function restarted(config: ServerConfig, localManagedMcpVaultKey = config.localManagedMcpVaultKey) {
  return { ...config, localManagedMcpVaultKey };
}

function store(config: ServerConfig, ...records: ManagedMcpConnection[]): Promise<void> {
  return withVaultMutation(config, (vault) => {
    for (const record of records) vault.connections[connectionKey(record.workspaceId, record.name)] = record;
  });
}

/** Looks for the file at every turn of the event loop, and so between any two steps that wait for the disk. */
function watchPresence(path: string): () => boolean {
  let wasAlwaysThere = true;
  let isWatching = true;
  // The result can't turn true again once a look has missed the file. Looking goes on until the
  // returned function is called, which also ends the chain of setImmediate calls.
  const look = () => {
    wasAlwaysThere &&= existsSync(path);
    if (isWatching) setImmediate(look);
  };
  // The first look happens at once, so the file must exist before the watch begins.
  look();
  return () => {
    isWatching = false;
    return wasAlwaysThere;
  };
}

const keys = (vault: { connections: object }) => Object.keys(vault.connections);

function filesOf(config: ServerConfig): string[] {
  return readdirSync(dirname(vaultPath(config))).sort();
}

/**
 * A full record with each kind of secret. The first test relies on the word in their values, so a
 * new secret member needs it too.
 */
function signedIn(name: string): ManagedMcpConnection {
  return {
    id: `id-${name}`,
    workspaceId: WORKSPACE,
    name,
    serverUrl: "https://mcp.example/mcp",
    enabled: true,
    oauth: { applicationType: "native", clientId: "client", clientSecret: "secret-of-client" },
    status: "connected",
    createdAt: 1,
    updatedAt: 2,
    authorizations: { hash: { revision: "r", expiresAt: 3, codeVerifier: "secret-verifier" } },
    credential: { tokens: { access_token: "secret-token", token_type: "Bearer" }, revision: "r" },
    discovery: { note: "secret-discovery" },
  };
}
