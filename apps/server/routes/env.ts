// Gives the host access to the user's environment variables. Only the host token opens these routes.

import { ApiError } from "@tidewell/base/errors.ts";
import { ensurePlainObject, isRecord, nonBlank } from "@tidewell/base/values.ts";
import * as z from "zod";
import { jsonResponse, readJsonBody } from "../platform/http/http.ts";
import { type EnvRecord, EnvStoreReadError } from "../platform/store/env-file.ts";
import { InvalidEnvKeyError, isValidEnvKey } from "../platform/store/env-keys.ts";
import type { EnvService } from "../platform/store/env-store.ts";
import { parseOptionalBoolean } from "./query.ts";
import { type AddRoute, anyValue } from "./route.ts";

const HOST = { access: "host-token" } as const;

export interface EnvRouteOptions {
  env: EnvService;
  /** Called before `PUT /env` answers, so that changed credentials are in use by then. A failure is ignored. */
  onVariablesStored?: () => Promise<void>;
  /** Called before `DELETE /env/:key` answers. A failure is ignored. */
  onVariableDeleted?: (key: string) => Promise<void>;
}

export function registerEnvRoutes(
  route: AddRoute,
  { env, onVariablesStored, onVariableDeleted }: EnvRouteOptions,
): void {
  /** Runtimes that still use older variables than the stored ones, as reported by the host. */
  const pendingRuntimes = new Set<string>();

  route("GET /env", HOST, async ({ url }) => {
    const includeValues =
      parseOptionalBoolean(url.searchParams.get("includeValues"), "includeValues") ?? true;
    const records = await readable(env.list());
    return jsonResponse({ items: records.map((record) => envItem(record, includeValues)) });
  });

  route("GET /env/keys", HOST, async () => {
    const records = await readable(env.list());
    return jsonResponse({ keys: records.map(({ key }) => key) });
  });

  route("GET /env/status", HOST, ({ url }) => {
    const runtimeKey = runtimeKeyOf(url.searchParams.get("runtimeKey"));
    return jsonResponse({ runtimeKey, pendingChanges: pendingRuntimes.has(runtimeKey) });
  });

  const status = z.object({ runtimeKey: anyValue, pendingChanges: anyValue });
  route("PUT /env/status", { ...HOST, writes: false, body: status }, ({ body }) => {
    const runtimeKey = runtimeKeyOf(body.runtimeKey);
    const pendingChanges = body.pendingChanges === true;
    if (pendingChanges) pendingRuntimes.add(runtimeKey);
    else pendingRuntimes.delete(runtimeKey);
    return jsonResponse({ runtimeKey, pendingChanges });
  });

  route("GET /env/:key", HOST, async ({ params }) => {
    const key = validKey(params.key);
    const record = (await readable(env.list())).find((candidate) => candidate.key === key);
    if (!record) throw notFound();
    return jsonResponse({ item: envItem(record, true) });
  });

  route("PUT /env", HOST, async ({ request }) => {
    const entries = readEntries(await readJsonBody(request));
    await readable(env.upsertMany(entries));
    try {
      await onVariablesStored?.();
    } catch {
      // Ignore the failure: the variables are stored, and the engine reads them at its next start.
    }
    return jsonResponse({ ok: true, count: entries.length });
  });

  route("DELETE /env/:key", HOST, async ({ params }) => {
    const key = validKey(params.key);
    if (!(await readable(env.delete(key)))) throw notFound();
    // Ignore the failure: the removal from the engine is repeated later.
    await onVariableDeleted?.(key).catch(() => {});
    return jsonResponse({ ok: true });
  });
}

function envItem({ key, value, updatedAt }: EnvRecord, includeValue: boolean) {
  return { key, updatedAt, hasValue: value !== "", ...(includeValue ? { value } : {}) };
}

function runtimeKeyOf(value: unknown): string {
  return nonBlank(value) ?? "default";
}

function readEntries(body: unknown): { key: string; value: string }[] {
  const given = ensurePlainObject(body);
  const items: unknown[] = Array.isArray(given.entries) ? given.entries : [given];
  const entries = items.map((item) => {
    if (!isRecord(item)) throw new ApiError(400, "invalid_entry", "Each entry must be an object");
    const { key, value } = item;
    return {
      key: validKey(typeof key === "string" ? key.trim() : ""),
      value: typeof value === "string" ? value : "",
    };
  });
  if (entries.length === 0) throw new ApiError(400, "no_entries", "No entries provided");
  return entries;
}

/** Checks a variable's name. The error does not repeat it, as people may paste a secret into the wrong field. */
function validKey(key = ""): string {
  if (!isValidEnvKey(key)) throw invalidKey();
  return key;
}

function invalidKey(): ApiError {
  return new ApiError(400, "invalid_env_key", "Invalid environment variable name");
}

function notFound(): ApiError {
  return new ApiError(404, "env_not_found", "Environment variable not found");
}

/** Turns the store's own errors into answers. */
async function readable<T>(operation: Promise<T>): Promise<T> {
  try {
    return await operation;
  } catch (error) {
    if (error instanceof EnvStoreReadError) {
      const advice =
        "Environment variable store is invalid. Fix or remove the local env file before editing.";
      throw new ApiError(409, error.code, advice);
    }
    if (!(error instanceof InvalidEnvKeyError)) throw error;
    if (error.code === "invalid_env_key") throw invalidKey();
    throw new ApiError(400, error.code, "Environment variable name is reserved for TideWell internals");
  }
}
