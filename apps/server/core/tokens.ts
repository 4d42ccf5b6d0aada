// The scoped client tokens that the host issues. Only their digests are kept, in `tokens.json`.
import { timingSafeEqual } from "node:crypto";
import { dirname, join, resolve } from "node:path";
import { hashToken, shortId } from "@tidewell/base/digests.ts";
import { ApiError, errorCode, errorMessage } from "@tidewell/base/errors.ts";
import { jsonFileText } from "@tidewell/base/files.ts";
import { isRecord, nonBlank, parseJsonOrNothing } from "@tidewell/base/values.ts";
import { tidewellConfigDir } from "@tidewell/paths";
import { IncomingRequest } from "../platform/http/incoming-request.ts";
import { createServerLogger } from "../platform/log/logger.ts";
import type { Actor, ServerConfig, TokenScope } from "../platform/model/types.ts";
import { SharedFile } from "../platform/store/shared-file.ts";

const TOKEN_SCOPES = ["owner", "collaborator", "viewer"] as const;

export interface TokenListing {
  id: string;
  scope: TokenScope;
  createdAt: number;
  label?: string;
}

interface TokenRecord extends TokenListing {
  hash: string;
}

export interface IssuedToken extends TokenListing {
  /** The token's text, which appears nowhere else. */
  token: string;
}

export function isTokenScope(value: unknown): value is TokenScope {
  return TOKEN_SCOPES.some((scope) => scope === value);
}

interface TokenStore {
  /** The records, newest first. */
  tokens: TokenRecord[];
  byHash: Map<string, TokenRecord>;
}

const EMPTY: TokenStore = { tokens: [], byHash: new Map() };

/** Keeps the tokens. Several servers may share the file: a token that one server issues or revokes changes for all. */
export class TokenService {
  readonly path: string;
  readonly #config: ServerConfig;
  readonly #file: SharedFile<TokenStore>;
  /** Reads that are still being answered, by the digest of their token. */
  readonly #openReads = new Map<string, Set<IncomingRequest>>();
  /** Ids of revoked tokens that the file may still hold. */
  readonly #unstoredRevocations = new Set<string>();
  #stopWatching?: () => void;
  /** The configured token with its digest. */
  #client?: { token: string; hash: Buffer };

  constructor(config: ServerConfig) {
    this.#config = config;
    this.path = resolveTokenStorePath(config);
    this.#file = new SharedFile({
      path: this.path,
      parse: parseTokenStore,
      render: renderTokenStore,
      mode: 0o600,
      unusable: (cause) => unusable(this.path, cause),
      onDamage: ({ message }) => createServerLogger(config).log("warn", message),
    });
  }

  /** Checks the file early. Never throws: an unusable file holds no tokens, and causes a warning. */
  async ensureLoaded(): Promise<void> {
    this.#stored();
  }

  async list(): Promise<TokenListing[]> {
    const { tokens } = this.#stored();
    return tokens.filter((record) => this.#isValid(record)).map(({ hash: _hash, ...listing }) => listing);
  }

  async create(scope: TokenScope, options: { label?: string | undefined } = {}): Promise<IssuedToken> {
    const token = `twk_${shortId().replaceAll("-", "")}`;
    const label = nonBlank(options.label);
    const listing: TokenListing = { id: shortId(), scope, createdAt: Date.now(), ...(label && { label }) };
    const record: TokenRecord = { ...listing, hash: hashToken(token) };
    await this.#file.change(({ tokens }) => storeOf([record, ...tokens]));
    return { ...listing, token };
  }

  async revoke(id: string): Promise<boolean> {
    const record = this.#stored().tokens.find((token) => token.id === id);
    if (!record && !this.#unstoredRevocations.has(id)) return false;
    this.#unstoredRevocations.add(id);
    this.#endInvalidReads();
    await this.#file.change(({ tokens }) => {
      const kept = tokens.filter((token) => token.id !== id);
      return kept.length < tokens.length ? storeOf(kept) : undefined;
    });
    this.#unstoredRevocations.delete(id);
    return true;
  }

  /** Ends an event stream or a download when its token is revoked. Writes are finished. */
  endWithToken(request: Request, tokenHash: string): void {
    const isRead = request.method === "GET" || request.method === "HEAD";
    if (!isRead || !(request instanceof IncomingRequest)) return;
    // Nobody revokes the configured token, so the file isn't read for it.
    if (this.#isClientToken(tokenHash) || !this.#issued(tokenHash)) return;
    const reads = this.#openReads.get(tokenHash) ?? new Set();
    this.#openReads.set(tokenHash, reads.add(request));
    // Watch the file, as another server that shares it may revoke the token.
    this.#stopWatching ??= this.#file.onChange(() => this.#endInvalidReads());
    request.onAnswered(() => {
      reads.delete(request);
      if (reads.size === 0) this.#openReads.delete(tokenHash);
      if (this.#openReads.size > 0) return;
      this.#stopWatching?.();
      this.#stopWatching = undefined;
    });
  }

  async scopeForToken(text: string): Promise<TokenScope | undefined> {
    return (await this.identify(text))?.scope;
  }

  /** Returns the token's digest and scope, or undefined for an unknown token. */
  async identify(text: string): Promise<Required<Pick<Actor, "tokenHash" | "scope">> | undefined> {
    const token = text.trim();
    if (token === "") return undefined;
    const tokenHash = hashToken(token);
    if (this.#isClientToken(tokenHash)) return { tokenHash, scope: "collaborator" };
    const scope = this.#issued(tokenHash)?.scope;
    return scope && { tokenHash, scope };
  }

  /** Compares in constant time, so that the duration tells nothing about the token. */
  #isClientToken(hash: string): boolean {
    const { token } = this.#config;
    if (token === "") return false;
    if (this.#client?.token !== token) this.#client = { token, hash: Buffer.from(hashToken(token)) };
    return timingSafeEqual(Buffer.from(hash), this.#client.hash);
  }

  #stored(): TokenStore {
    try {
      return this.#file.read();
    } catch {
      return EMPTY;
    }
  }

  #issued(tokenHash: string): TokenRecord | undefined {
    const record = this.#stored().byHash.get(tokenHash);
    return record && this.#isValid(record) ? record : undefined;
  }

  #isValid({ id }: TokenRecord): boolean {
    return !this.#unstoredRevocations.has(id);
  }

  #endInvalidReads(): void {
    for (const [hash, reads] of this.#openReads) {
      if (!this.#issued(hash)) for (const read of [...reads]) read.cutOff();
    }
  }
}

export function resolveTokenStorePath(config: Pick<ServerConfig, "configPath">): string {
  const override = nonBlank(process.env.TIDEWELL_TOKEN_STORE);
  if (override) return resolve(override);
  const configPath = nonBlank(config.configPath);
  return join(configPath ? dirname(configPath) : tidewellConfigDir(), "tokens.json");
}

function unusable(path: string, cause: unknown): ApiError {
  const fault = errorCode(cause) === undefined ? errorMessage(cause) : `can't be read (${errorCode(cause)})`;
  const advice =
    "correct the file or move it away. Until then issued tokens may be refused, and none can be issued";
  return new ApiError(409, "invalid_token_store", `${path} ${fault}; ${advice}.`);
}

function storeOf(tokens: TokenRecord[]): TokenStore {
  return { tokens, byHash: new Map(tokens.map((record) => [record.hash, record])) };
}

function renderTokenStore({ tokens }: TokenStore): string {
  return jsonFileText({ schemaVersion: 1, updatedAt: Date.now(), tokens });
}

/** Reads the sound records of the file, and ignores the others. */
function parseTokenStore(text: string | undefined): TokenStore {
  if (text === undefined) return EMPTY;
  const stored = parseJsonOrNothing(text);
  if (stored === undefined) throw new Error("is not valid JSON");
  if (!isRecord(stored) || !Array.isArray(stored.tokens)) throw new Error("holds no list of tokens");
  const records = stored.tokens.flatMap((entry: unknown) => {
    if (!isRecord(entry) || !isTokenScope(entry.scope)) return [];
    const { id, hash, scope, createdAt, label } = entry;
    if (typeof id !== "string" || !id || typeof hash !== "string" || !hash) return [];
    return [
      {
        id,
        hash,
        scope,
        createdAt: typeof createdAt === "number" ? createdAt : Date.now(),
        ...(typeof label === "string" && label && { label }),
      },
    ];
  });
  return storeOf(records);
}
