// The scoped client tokens that the host issues. Only their digests are kept, in `tokens.json`.
import { timingSafeEqual } from "node:crypto";
import { dirname, join, resolve } from "node:path";
import { tidewellConfigDir } from "@tidewell/paths";
import { jsonFileText, writeFileAtomic } from "../platform/base/files.ts";
import { KeyedChain } from "../platform/base/keyed-chain.ts";
import { hashToken, isRecord, nonBlank, readJsonFile, shortId } from "../platform/base/util.ts";
import { IncomingRequest } from "../platform/http/incoming-request.ts";
import type { Actor, ServerConfig, TokenScope } from "../platform/model/types.ts";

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
  /** The only place where the token's text ever appears. */
  token: string;
}

export function isTokenScope(value: unknown): value is TokenScope {
  return TOKEN_SCOPES.some((scope) => scope === value);
}

export class TokenService {
  readonly path: string;
  readonly #config: ServerConfig;
  readonly #writes = new KeyedChain();
  readonly #byHash = new Map<string, TokenRecord>();
  /** Reads that are being answered, by the digest of their token. */
  readonly #openReads = new Map<string, Set<IncomingRequest>>();
  /** Revoked tokens that the file may still hold. */
  readonly #unstoredRevocations = new Set<string>();
  /** The configured token with its digest. */
  #client?: { token: string; hash: Buffer };
  #tokens: TokenRecord[] = [];
  #loading?: Promise<void>;
  /** Why the file's records are unknown; such a file is never overwritten. */
  #damage?: Error;

  constructor(config: ServerConfig) {
    this.#config = config;
    this.path = resolveTokenStorePath(config);
  }

  /** One read of the file serves everybody who waits for it. */
  ensureLoaded(): Promise<void> {
    this.#loading ??= this.#load();
    return this.#loading;
  }

  async list(): Promise<TokenListing[]> {
    await this.ensureLoaded();
    return this.#tokens.map(({ hash: _hash, ...listing }) => listing);
  }

  async create(scope: TokenScope, options: { label?: string | undefined } = {}): Promise<IssuedToken> {
    await this.ensureLoaded();
    const token = `twk_${shortId().replaceAll("-", "")}`;
    const label = nonBlank(options.label);
    const listing: TokenListing = { id: shortId(), scope, createdAt: Date.now(), ...(label && { label }) };
    const record: TokenRecord = { ...listing, hash: hashToken(token) };
    this.#tokens.unshift(record);
    this.#byHash.set(record.hash, record);
    try {
      await this.#save();
    } catch (error) {
      // Nobody will ever hold this token's text.
      this.#forget(record);
      throw error;
    }
    return { ...listing, token };
  }

  async revoke(id: string): Promise<boolean> {
    await this.ensureLoaded();
    const record = this.#tokens.find((token) => token.id === id);
    if (!record && !this.#unstoredRevocations.has(id)) return false;
    if (record) {
      this.#forget(record);
      this.#unstoredRevocations.add(id);
      for (const read of this.#openReads.get(record.hash) ?? []) read.cutOff();
    }
    await this.#save();
    this.#unstoredRevocations.delete(id);
    return true;
  }

  /** An event stream or download ends when its token is revoked. A write that is under way is finished. */
  endWithToken(request: Request, tokenHash: string): void {
    const isRead = request.method === "GET" || request.method === "HEAD";
    if (!isRead || !(request instanceof IncomingRequest) || !this.#byHash.has(tokenHash)) return;
    const reads = this.#openReads.get(tokenHash) ?? new Set();
    this.#openReads.set(tokenHash, reads.add(request));
    request.onAnswered(() => {
      reads.delete(request);
      if (reads.size === 0) this.#openReads.delete(tokenHash);
    });
  }

  async scopeForToken(text: string): Promise<TokenScope | undefined> {
    return (await this.identify(text))?.scope;
  }

  /** Whose token it is; nothing when it is nobody's. */
  async identify(text: string): Promise<Required<Pick<Actor, "tokenHash" | "scope">> | undefined> {
    const token = text.trim();
    if (token === "") return undefined;
    const tokenHash = hashToken(token);
    if (this.#isClientToken(tokenHash)) return { tokenHash, scope: "collaborator" };
    await this.ensureLoaded();
    const scope = this.#byHash.get(tokenHash)?.scope;
    return scope && { tokenHash, scope };
  }

  /** Takes the same time for every wrong token. */
  #isClientToken(hash: string): boolean {
    const { token } = this.#config;
    if (token === "") return false;
    if (this.#client?.token !== token) this.#client = { token, hash: Buffer.from(hashToken(token)) };
    return timingSafeEqual(Buffer.from(hash), this.#client.hash);
  }

  #forget(record: TokenRecord): void {
    this.#tokens = this.#tokens.filter((token) => token !== record);
    this.#byHash.delete(record.hash);
  }

  async #load(): Promise<void> {
    try {
      this.#tokens = parseTokenRecords(await readJsonFile(this.path));
    } catch (error) {
      this.#damage = new Error(`${this.path} cannot be read and is left as it is`, { cause: error });
    }
    for (const record of this.#tokens) this.#byHash.set(record.hash, record);
  }

  #save(): Promise<void> {
    return this.#writes.run(this.path, async () => {
      if (this.#damage) throw this.#damage;
      const content = { schemaVersion: 1, updatedAt: Date.now(), tokens: this.#tokens };
      await writeFileAtomic(this.path, jsonFileText(content));
    });
  }
}

function resolveTokenStorePath(config: ServerConfig): string {
  const override = nonBlank(process.env.TIDEWELL_TOKEN_STORE);
  if (override) return resolve(override);
  const configPath = nonBlank(config.configPath);
  return join(configPath ? dirname(configPath) : tidewellConfigDir(), "tokens.json");
}

/** Every sound record of the file; the others are passed over. */
function parseTokenRecords(stored: unknown): TokenRecord[] {
  if (!isRecord(stored) || !Array.isArray(stored.tokens)) return [];
  return stored.tokens.flatMap((entry: unknown) => {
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
}
