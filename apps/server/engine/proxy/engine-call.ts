// Short calls to the engine of a workspace. They do not count as a use of the workspace, and each has a limit.
import { withDeadline } from "../../platform/base/deadline.ts";
import { loopbackFetch } from "../../platform/http/transports.ts";
import { resolveOpencodeDirectory } from "../../platform/model/engine-directory.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import { resolveWorkspaceOpencodeConnection, type WorkspaceEngineConnection } from "./connection.ts";
import { buildOpencodeProxyUrl } from "./engine-url.ts";

export interface EngineTarget extends WorkspaceEngineConnection {
  baseUrl: string;
  directory: string | null;
}

export interface EngineCall {
  method?: "GET" | "POST";
  /** Sent as JSON. */
  body?: unknown;
  timeoutMs: number;
  signal?: AbortSignal | undefined;
  /** The failure in place of the general one when the time is up. */
  onTimeout?: () => Error;
  /** A longer answer counts as unreadable. */
  maxBytes?: number;
}

export interface EngineAnswer {
  ok: boolean;
  status: number;
  /** Null when the body broke off, did not end in time or is too long. */
  text: string | null;
}

const DEFAULT_MAX_BYTES = 64 * 1024;

/** Null for a workspace without an engine. */
export function engineTarget(config: ServerConfig, workspace: WorkspaceInfo): EngineTarget | null {
  // Callers hold copies, which still name the engine of the time when they were made.
  const current = config.workspaces.find(({ id }) => id === workspace.id) ?? workspace;
  const connection = resolveWorkspaceOpencodeConnection(config, current);
  const baseUrl = connection.baseUrl?.trim();
  return baseUrl ? { ...connection, baseUrl, directory: resolveOpencodeDirectory(current) } : null;
}

export function engineCallUrl(target: EngineTarget, path: string): string {
  const search = target.directory === null ? "" : `?${new URLSearchParams({ directory: target.directory })}`;
  return buildOpencodeProxyUrl(target.baseUrl, path, search, target.mount);
}

/** Fails only when the engine has not answered at all. */
export async function callEngine(
  target: EngineTarget,
  path: string,
  call: EngineCall,
): Promise<EngineAnswer> {
  const { method = "GET", body, timeoutMs, signal, onTimeout, maxBytes = DEFAULT_MAX_BYTES } = call;
  const headers = {
    ...(target.authHeader && { Authorization: target.authHeader }),
    ...(body !== undefined && { "Content-Type": "application/json" }),
  };
  const received: { answer?: EngineAnswer } = {};
  const exchange = async (limit: AbortSignal) => {
    const response = await loopbackFetch(engineCallUrl(target, path), {
      method,
      headers,
      signal: limit,
      ...(body !== undefined && { body: JSON.stringify(body) }),
    });
    const answer: EngineAnswer = { ok: response.ok, status: response.status, text: null };
    received.answer = answer;
    answer.text = await readBoundedText(response, maxBytes);
    return answer;
  };
  try {
    return await withDeadline(timeoutMs, exchange, { signal, ...(onTimeout && { onTimeout }) });
  } catch (error) {
    if (received.answer) return received.answer;
    throw error;
  }
}

/** The JSON value of a successful answer; anything else is a failure. */
export async function readEngineJson(target: EngineTarget, path: string, call: EngineCall): Promise<unknown> {
  const { ok, status, text } = await callEngine(target, path, call);
  if (!ok) throw new Error(`The engine answered ${path} with status ${status}`);
  if (text === null) throw new Error(`The engine's answer to ${path} cannot be read`);
  return JSON.parse(text);
}

async function readBoundedText(response: Response, maxBytes: number): Promise<string | null> {
  if (Number(response.headers.get("content-length")) > maxBytes) {
    await response.body?.cancel();
    return null;
  }
  const chunks: Uint8Array[] = [];
  let bytes = 0;
  // Leaving the loop early cancels the body.
  for await (const chunk of response.body ?? []) {
    bytes += chunk.byteLength;
    if (bytes > maxBytes) return null;
    chunks.push(chunk);
  }
  return Buffer.concat(chunks).toString("utf8");
}
