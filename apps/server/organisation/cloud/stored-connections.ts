// Where the cloud's entry may be stored, and short-lived answers for each of them. A stale copy (a revoked
// credential, a control plane that is gone) must not hide a working one behind it.
import { hashToken, isRecord } from "../../platform/base/util.ts";
import type { Transport } from "../../platform/http/transports.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { readGlobalRuntimeMcpConfig, readRuntimeMcpConfig } from "../../platform/store/engine-config.ts";
import { readConnectCloudMcp } from "./connect-state.ts";
import { type CloudMcpDesiredConfig, TIDEWELL_CLOUD_MCP_NAME } from "./contracts.ts";

export interface StoredConnection {
  cloud: CloudMcpDesiredConfig;
  source: "server" | "workspace";
}

/** In the order in which they are tried, each configuration once. Workspace rows are the older place. */
export async function storedConnections(config: ServerConfig): Promise<StoredConnection[]> {
  const found = new Map<string, StoredConnection>();
  const add = (cloud: unknown, source: StoredConnection["source"]) => {
    const text = JSON.stringify(cloud);
    if (isRecord(cloud) && !found.has(text)) found.set(text, { cloud, source });
  };
  add(await readGlobalRuntimeMcpConfig(config, TIDEWELL_CLOUD_MCP_NAME), "server");
  add(await readConnectCloudMcp(config), "server");
  for (const { id } of config.workspaces) {
    add(await readRuntimeMcpConfig(config, id, TIDEWELL_CLOUD_MCP_NAME), "workspace");
  }
  return [...found.values()];
}

export type ReadCatalog<T> = (cloud: CloudMcpDesiredConfig, fetcher: Transport) => Promise<T | null>;

/** Remembers for a while what a configuration gave, failures included. Callers at the same time share one read. */
export class CatalogCache<T> {
  readonly #lifetimeMs: number;
  readonly #read: ReadCatalog<T>;
  /** By a digest: the configurations hold credentials. */
  readonly #entries = new Map<string, { expiresAt: number; value: Promise<T | null> }>();

  constructor(lifetimeMs: number, read: ReadCatalog<T>) {
    this.#lifetimeMs = lifetimeMs;
    this.#read = read;
  }

  /** Never fails: whatever goes wrong gives null. */
  get(cloud: CloudMcpDesiredConfig, fetcher: Transport): Promise<T | null> {
    const now = Date.now();
    for (const [key, { expiresAt }] of this.#entries) if (expiresAt <= now) this.#entries.delete(key);
    const key = hashToken(JSON.stringify(cloud));
    const known = this.#entries.get(key);
    if (known) return known.value;
    const value = this.#read(cloud, fetcher).catch(() => null);
    this.#entries.set(key, { expiresAt: now + this.#lifetimeMs, value });
    return value;
  }

  clear(): void {
    this.#entries.clear();
  }
}

/** As the catalogs show texts of the organisation in the agent's prompt: on one line. */
export function collapseWhiteSpace(text: string): string {
  return text.replace(/\s+/g, " ").trim();
}
