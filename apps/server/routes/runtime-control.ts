// Forwards requests to the service that manages the worker on which this server runs, if there is one.

import { readBoundedBody } from "@tidewell/base/bounded-body.ts";
import { deadlineSignal } from "@tidewell/base/deadline.ts";
import { envText } from "@tidewell/base/env.ts";
import { ApiError } from "@tidewell/base/errors.ts";
import { externalFetch } from "@tidewell/base/transports.ts";
import { withoutTrailingSlashes } from "@tidewell/base/values.ts";
import type { RouteHandler } from "../core/route-table.ts";
import { jsonResponse, readJsonBody } from "../platform/http/http.ts";
import type { AddRoute } from "./route.ts";

/**
 * Both routes relay through `fetchRuntimeControl`, which reads the service's address and token
 * from the environment at each call and sends that token instead of the caller's login. A
 * successful answer comes back as parsed JSON. A failed one becomes an `ApiError` that keeps the
 * service's status and carries its answer along.
 */
const RELAY_LIMIT_MS = 30_000;
const MAX_ANSWER_BYTES = 4 * 1024 * 1024;

export function registerRuntimeControlRoutes(route: AddRoute): void {
  const versions: RouteHandler = async ({ request }) =>
    jsonResponse(await fetchRuntimeControl("/runtime/versions", { signal: request.signal }));
  const upgrade: RouteHandler = async ({ request }) => {
    const body = await readJsonBody(request);
    const { signal } = request;
    return jsonResponse(await fetchRuntimeControl("/runtime/upgrade", { method: "POST", body, signal }), 202);
  };
  // The empty mount gives "GET /runtime/versions", the other one "GET /w/:id/runtime/versions".
  // The handlers ignore the id, so both reach the same service.
  for (const mount of ["", "/w/:id"] as const) {
    route(`GET ${mount}/runtime/versions`, versions);
    // Without `writes: false`, a POST counts as a write, and a read-only server would refuse the
    // upgrade.
    route(`POST ${mount}/runtime/upgrade`, { access: "host", writes: false }, upgrade);
  }
}

async function fetchRuntimeControl(
  path: string,
  init: { method?: string; body?: unknown; signal: AbortSignal },
): Promise<unknown> {
  // `path` begins with a slash, so a base that ends in one would give "//runtime/versions".
  const baseUrl = withoutTrailingSlashes(envText("TIDEWELL_CONTROL_BASE_URL") ?? "");
  const token = envText("TIDEWELL_CONTROL_TOKEN");
  if (!baseUrl || !token) {
    throw new ApiError(
      501,
      "runtime_upgrade_unavailable",
      "Worker runtime control is not configured on this host",
    );
  }
  const response = await externalFetch(`${baseUrl}${path}`, {
    method: init.method ?? "GET",
    headers: { "Content-Type": "application/json", Authorization: `Bearer ${token}` },
    body: JSON.stringify(init.body),
    signal: deadlineSignal(RELAY_LIMIT_MS, init.signal),
  });
  const body = await readBoundedBody(response.body, MAX_ANSWER_BYTES);
  // An empty answer passes this check, since a buffer of length 0 is still truthy.
  if (!body) throw new Error("The answer of the worker runtime control is too large");
  // `JSON.parse` throws on an empty text, so an empty answer becomes null. Parsing comes before
  // the status check because the error below carries the answer, too.
  const answer: unknown = body.length === 0 ? null : JSON.parse(body.toString("utf8"));
  if (!response.ok) {
    throw new ApiError(
      response.status,
      "runtime_upgrade_failed",
      "Worker runtime control request failed",
      answer,
    );
  }
  return answer;
}
