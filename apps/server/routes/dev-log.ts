// Stores log entries of clients, for development. It needs no login, since a client may send entries before it has a
// token. It is off unless TIDEWELL_DEV_LOG_FILE names its file.
import { appendFile } from "node:fs/promises";
import { dirname } from "node:path";
import { envText } from "@tidewell/base/env.ts";
import { ApiError, errorMessage } from "@tidewell/base/errors.ts";
import { ensureDir } from "@tidewell/base/own-files.ts";
import { isRecord } from "@tidewell/base/values.ts";
import { jsonResponse, readJsonBody } from "../platform/http/http.ts";
import type { AddRoute } from "./route.ts";

const DISABLED = { ok: false, reason: "dev_log_disabled" };

export function registerDevLogRoutes(route: AddRoute): void {
  route("POST /dev/log", { access: "none" }, async ({ request }) => {
    const path = resolveDevLogPath();
    if (!path) return jsonResponse(DISABLED, 404);
    let body: unknown;
    try {
      body = await readJsonBody(request);
    } catch (error) {
      if (!(error instanceof ApiError) || error.status !== 400) throw error;
      return jsonResponse({ ok: false, reason: error.code }, 400);
    }
    const entries = Array.isArray(body) ? body : [body];
    try {
      await appendEntries(path, entries);
    } catch (error) {
      return jsonResponse({ ok: false, reason: errorMessage(error) }, 500);
    }
    return jsonResponse({ ok: true, count: entries.length });
  });

  // Answer 200 even if it is off, so that a client can ask without a failed request.
  route("GET /dev/log", { access: "none" }, () => {
    const path = resolveDevLogPath();
    return jsonResponse(path ? { ok: true, path } : DISABLED);
  });
}

function resolveDevLogPath(): string | undefined {
  return envText("TIDEWELL_DEV_LOG_FILE");
}

async function appendEntries(path: string, entries: unknown[]): Promise<void> {
  await ensureDir(dirname(path));
  const lines = entries.map((entry) => {
    const at = new Date().toISOString();
    return `${JSON.stringify(isRecord(entry) ? { at, ...entry } : { at, raw: String(entry) })}\n`;
  });
  if (lines.length > 0) await appendFile(path, lines.join(""));
}
