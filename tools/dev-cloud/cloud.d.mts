// What tests written in TypeScript see of the development cloud.

export interface DevCloudOptions {
  /** Port on which the cloud listens. By default, a free one. */
  port?: number | undefined;
  tls?: { dir: string; port?: number | undefined } | undefined;
  /** Merged into the contents at the start, as `control("set", …)` does it. */
  state?: Record<string, unknown> | undefined;
}

/** A call that has reached the cloud. */
export interface DevCloudCall {
  at: number;
  method: string;
  path: string;
  query: [string, string][];
  headers: Record<string, string>;
  // biome-ignore lint/suspicious/noExplicitAny: whatever was sent
  body: any;
  /** The method of a JSON-RPC call. */
  rpc?: string;
  /** Null while there is no answer. */
  status: number | null;
}

export type DevCloudVerb = "set" | "forget" | "hold" | "fail" | "release" | "revoke";

export interface DevCloud {
  origin: string;
  tlsOrigin: string | undefined;
  /** The live contents; `control("set", …)` changes them in place. */
  // biome-ignore lint/suspicious/noExplicitAny: one JSON document of many kinds
  state: any;
  calls: DevCloudCall[];
  control(verb: DevCloudVerb, body?: Record<string, unknown>): { ok: true };
  close(): Promise<void>;
}

export function startDevCloud(options?: DevCloudOptions): Promise<DevCloud>;
export function openCloud(options: DevCloudOptions & { control?: boolean | undefined }): Promise<DevCloud>;
