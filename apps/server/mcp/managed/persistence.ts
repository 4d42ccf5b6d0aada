// Stores the OAuth client's data in the vault, in the record of each connection.
import { randomUUID } from "node:crypto";
import { hashToken } from "@tidewell/base/digests.ts";
import {
  createEnterpriseMcpClient,
  type EnterpriseMcpClient,
  type EnterpriseMcpClientRegistration,
  type EnterpriseMcpConnection,
  type EnterpriseMcpDiagnosticEvent,
  type EnterpriseMcpPersistence,
  type EnterpriseMcpPersistenceContext,
} from "@tidewell/enterprise-mcp-client";
import type { ServerConfig } from "../../platform/model/types.ts";
import { withFileLock } from "../../platform/store/file-lock.ts";
import { assertLocalManagedMcpUrl, createLocalManagedMcpGuardedFetch } from "./egress-guard.ts";
import { tokenExchanges } from "./token-exchanges.ts";
import { requireConnection, withRoomInVault, withVaultMutation, withVaultRead } from "./vault.ts";
import { vaultPath } from "./vault-file.ts";
import { vaultHmac, vaultKey } from "./vault-key.ts";
import { connectionKey, type ManagedMcpConnection, type ManagedMcpVault } from "./vault-records.ts";

/**
 * Taken from the library's interface, so that the helpers below follow its signature.
 */
type CredentialSave = Parameters<EnterpriseMcpPersistence["credentials"]["save"]>[0];

const OPERATION_MS = 45_000;
/** A second less than the engine waits for a tool, so that the agent reads our words about the time-out. */
const TOOL_MS = 59_000;
const guardedFetch = createLocalManagedMcpGuardedFetch();

/** Makes a client for a call of a tool, which may take longer than other operations. */
export function enterpriseToolClient(): EnterpriseMcpClient {
  return enterpriseClient(undefined, TOOL_MS);
}

/** Makes a client, one for each operation. Its reports are added to `diagnostics`. */
export function enterpriseClient(
  diagnostics?: EnterpriseMcpDiagnosticEvent[],
  operationTimeoutMs = OPERATION_MS,
): EnterpriseMcpClient {
  return createEnterpriseMcpClient({
    fetch: guardedFetch,
    assertUrl: assertLocalManagedMcpUrl,
    clientName: "TideWell Local MCP Gateway",
    clientVersion: "1.0.0",
    operationTimeoutMs,
    ...(diagnostics && { diagnosticSink: (event) => void diagnostics.push(event) }),
  });
}

/** Returns the connection in the client's form, with its present settings. */
export async function enterpriseConnection(
  config: ServerConfig,
  workspaceId: string,
  name: string,
): Promise<EnterpriseMcpConnection> {
  // Read the settings for each operation, so that a change applies from the next one on. The id
  // found here goes into the persistence, whose later lookups pass it along with the name.
  const { id, serverUrl, oauth } = await withVaultRead(config, (vault) =>
    requireConnection(vault, workspaceId, name),
  );
  const { applicationType, requestedScopes, authorizationServerIssuer } = oauth;
  return {
    id,
    serverUrl,
    authorization: {
      type: "oauth",
      persistence: createPersistence(config, workspaceId, name, id),
      configuration: {
        applicationType,
        requestedScopes,
        authorizationServerIssuer,
      },
    },
  };
}

/**
 * Builds the store for one connection. Each method opens the vault anew and keeps no copy of the
 * record; the reserved space of a renewal is the only state held between calls.
 */
export function createPersistence(
  config: ServerConfig,
  workspaceId: string,
  name: string,
  connectionId?: string,
): EnterpriseMcpPersistence {
  async function read<T>(
    context: EnterpriseMcpPersistenceContext,
    from: (record: ManagedMcpConnection) => T,
  ): Promise<T> {
    ensurePersistenceContext(context);
    return withVaultRead(config, (vault) => from(requireConnection(vault, workspaceId, name, connectionId)));
  }

  // Runs a check and the write that depends on it as one mutation of the vault. Comparisons with
  // the stored record therefore belong inside `apply`, which must be synchronous, as the time of
  // the update is set as soon as it returns.
  async function change<T>(
    context: EnterpriseMcpPersistenceContext,
    apply: (record: ManagedMcpConnection) => T,
    room?: string,
  ): Promise<T> {
    ensurePersistenceContext(context);
    const mutate = (vault: ManagedMcpVault) => {
      // Check the limit again, as the wait for the vault may have been longer than the operation.
      ensurePersistenceContext(context);
      const record = requireConnection(vault, workspaceId, name, connectionId);
      const result = apply(record);
      record.updatedAt = Date.now();
      return result;
    };
    return withVaultMutation(config, mutate, () => true, room);
  }

  // Turns the id of a sign-in into its key in the record. The same id gives the same key under the
  // same vault key, so an entry can be found again although the plain id is not stored with it.
  async function storageKey(context: EnterpriseMcpPersistenceContext, id: string): Promise<string> {
    ensurePersistenceContext(context);
    return vaultHmac(await vaultKey(config), id);
  }

  /** The reserved space on the disk for the credential that a running renewal brings. */
  let renewalRoom: string | undefined;

  return {
    clientRegistrations: {
      // A client named in the settings goes before a registered one.
      load: (context) => read(context, (record) => preRegistered(record) ?? record.clientRegistration),
      save: ({ context, clientInformation, source, expiresAt }) =>
        change(context, (record) => {
          // If two operations register at the same time, the second gets the first one's client.
          // Replacing it would break a sign-in that has begun with it.
          record.clientRegistration ??= { clientInformation, revision: randomUUID(), source, expiresAt };
          return record.clientRegistration;
        }),
      invalidate: ({ context }) => change(context, (record) => void delete record.clientRegistration),
    },
    credentials: {
      load: (context) => read(context, (record) => record.credential),
      async save(call) {
        const id = call.authorization?.id;
        // Compute the key before the change, as it has to be awaited and the change can't wait.
        const pendingKey = id === undefined ? "" : await storageKey(call.context, id);
        await change(call.context, (record) => saveCredential(record, call, pendingKey), renewalRoom);
      },
      invalidate: ({ context, expectedCredentialRevision: revision }) =>
        change(context, (record) => {
          // Suppose the provider rejects A after a refresh has stored B: the revision no longer
          // matches, and B stays. Without a revision the credential goes in any case.
          if (revision !== undefined && record.credential?.revision !== revision) return;
          delete record.credential;
          record.status = "reconnect_required";
        }),
      // The order matters. The connection's lock comes first, so that a renewal waiting for
      // another of the same connection doesn't take a turn among the token exchanges. The space is
      // reserved last but before the renewal runs, since a provider may void the old refresh token
      // with its answer, and a full disk would then lose the new one.
      inTurn: (renewal) =>
        withFileLock(renewalPlace(config, workspaceId, name), () =>
          tokenExchanges(config).run(() =>
            withRoomInVault(config, (room) => {
              // The save within the renewal finds the space here. Clear it after a failure too, or
              // a later save would count on space that was only held for this renewal.
              renewalRoom = room;
              return renewal().finally(() => {
                renewalRoom = undefined;
              });
            }),
          ),
        ),
    },
    authorizations: {
      async begin({ context, id, ...pending }) {
        const key = await storageKey(context, id);
        await change(context, (record) => {
          // Prune before adding, in the same change, so that abandoned sign-ins don't pile up.
          // Beginning again with the same id overwrites the entry, and its new revision makes the
          // older handle useless.
          pruneExpired(record);
          record.authorizations[key] = { revision: randomUUID(), ...pending };
        });
      },
      async load({ context, id }) {
        const key = await storageKey(context, id);
        const pending = await read(context, (record) => record.authorizations[key]);
        if (!pending) return undefined;
        // The verifier and the client's data are returned beside the handle and not in it, as the
        // handle comes back later to save the credential.
        const { codeVerifier, clientInformation, ...handle } = pending;
        return { handle: { id, ...handle }, codeVerifier, clientInformation };
      },
      // Tells whether a stored sign-in began with this registration. Its end is refused if the
      // client has another revision by then.
      isAwaited: ({ context, clientRegistrationRevision: revision }) =>
        read(context, ({ authorizations }) =>
          Object.values(authorizations).some((one) => one.clientRegistrationRevision === revision),
        ),
      async invalidate({ context, id }) {
        const key = await storageKey(context, id);
        await change(context, (record) => void delete record.authorizations[key]);
      },
    },
    discovery: {
      load: (context) => read(context, (record) => record.discovery),
      save: ({ context, state }) =>
        change(context, (record) => {
          record.discovery = state;
        }),
      invalidate: ({ context }) => change(context, (record) => void delete record.discovery),
    },
  };
}

/**
 * Returns the place of a connection's own lock. With the vault's lock, a slow provider would delay all other
 * connections.
 */
function renewalPlace(config: ServerConfig, workspaceId: string, name: string): string {
  // The hash gives a file name of fixed form, whatever characters the workspace or the
  // connection's name contains.
  return `${vaultPath(config)}.${hashToken(connectionKey(workspaceId, name))}`;
}

function ensurePersistenceContext({ signal, commitExpiresAt }: EnterpriseMcpPersistenceContext): void {
  // The deadline itself is already too late: with a limit of 60,000 ms, 59,999 passes and 60,000
  // is refused.
  if (signal.aborted || Date.now() >= commitExpiresAt) {
    throw new Error("The managed MCP persistence deadline expired.");
  }
}

function preRegistered({ oauth }: ManagedMcpConnection): EnterpriseMcpClientRegistration | undefined {
  const { clientId, clientSecret } = oauth;
  // An empty client id counts as none, and the stored registration is used.
  if (!clientId) return undefined;
  const clientInformation = {
    client_id: clientId,
    ...(clientSecret && { client_secret: clientSecret }),
    token_endpoint_auth_method: clientSecret ? "client_secret_post" : "none",
  };
  // This client is built anew at each load, so its revision must be constant. A random one would
  // make every sign-in look as if the client had changed midway.
  return { clientInformation, revision: "pre-registered:1", source: "pre-registered" };
}

/** Saves a credential. All checks come first, so that a refused credential changes nothing. */
function saveCredential(record: ManagedMcpConnection, call: CredentialSave, pendingKey: string): void {
  const { tokens, expiresAt, source, expectedCredentialRevision } = call;
  // If a refresh began with A and the record now holds B or nothing, its result is out of date and
  // is refused.
  if (source === "refresh" && record.credential?.revision !== expectedCredentialRevision) {
    throw new Error("The managed MCP credential changed during refresh.");
  }
  // This may throw, so it has to run before the credential is touched.
  if (source === "authorization-code") consumeAuthorization(record, call, pendingKey);
  // Each save gets a fresh revision, even for equal tokens, so that a repeated refresh is noticed.
  record.credential = { tokens, revision: randomUUID(), expiresAt };
  record.status = "connected";
  delete record.lastError;
}

function consumeAuthorization(
  record: ManagedMcpConnection,
  { authorization, clientRegistrationRevision }: CredentialSave,
  pendingKey: string,
): void {
  if (!authorization) throw new Error("The managed MCP authorization transaction is missing.");
  const pending = record.authorizations[pendingKey];
  // An entry that is gone gives undefined here, so a sign-in already used and one overwritten by a
  // new start are refused alike.
  if (pending?.revision !== authorization.revision) {
    throw new Error("The managed MCP authorization transaction was already consumed.");
  }
  if (pending.clientRegistrationRevision !== clientRegistrationRevision) {
    throw new Error("The managed MCP OAuth client changed during authorization.");
  }
  // Removed in the same change that stores the credential, so that a sign-in yields one credential
  // at most.
  delete record.authorizations[pendingKey];
}

function pruneExpired({ authorizations }: ManagedMcpConnection): void {
  // Object.entries makes a list beforehand, so deleting within the loop skips no entry.
  for (const [key, { expiresAt }] of Object.entries(authorizations)) {
    if (expiresAt <= Date.now()) delete authorizations[key];
  }
}
