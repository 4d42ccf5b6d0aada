// Serves a few routes behind the real dispatcher, without listener and engine.

import { createDispatcher } from "../core/dispatch.ts";
import type { Route } from "../core/route-table.ts";
import { TokenService } from "../core/tokens.ts";
import { UiControlMailbox } from "../core/ui-control.ts";
import { testConfig } from "../platform/model/config.fixture.ts";
import type { ServerConfig } from "../platform/model/types.ts";
import { ApprovalService } from "../workspace/changes/approvals.ts";
import { ReloadEventStore } from "../workspace/changes/reload-events.ts";
import { type AddRoute, routeAdder } from "./route.ts";

/**
 * Tests send a request through `call` and get back the status and the parsed body. `serveRoutes`
 * first lets `register` fill the route list, then builds the dispatcher over it. Each call of
 * `serveRoutes` has its own config, approvals and reload events. The returned `approvals` and
 * `reloadEvents` are the very objects the routes work with, so a test can act on them while a
 * request is under way.
 */
export interface RouteAnswer {
  status: number;
  body: unknown;
}

export function serveRoutes(overrides: Partial<ServerConfig>, register: (route: AddRoute) => void) {
  const config = testConfig(overrides);
  const routes: Route[] = [];
  register(routeAdder(routes));
  const noEngine = () => Promise.reject(new Error("These tests have no engine"));
  const approvals = new ApprovalService(config.approval);
  const reloadEvents = new ReloadEventStore();
  const dispatch = createDispatcher({
    services: {
      config,
      logger: { log() {} },
      tokens: new TokenService(config),
      approvals,
      uiControl: new UiControlMailbox(),
      reloadEvents,
    },
    routes,
    engineMounts: { workspace: noEngine, workspaceV2: noEngine, unscoped: noEngine },
  });

  async function call(
    method: string,
    path: string,
    options: { body?: unknown; headers?: Record<string, string> } = {},
  ): Promise<RouteAnswer> {
    // Given headers replace the host token instead of joining it: `CLIENT` calls as a client only,
    // and `{}` sends no login.
    const { body, headers = { "X-TideWell-Host-Token": config.hostToken } } = options;
    // Without a body, `JSON.stringify` returns undefined, which a GET needs, as `Request` throws
    // for a GET with a body.
    const init = { method, headers, body: JSON.stringify(body) };
    const response = await dispatch(new Request(`http://127.0.0.1${path}`, init));
    return { status: response.status, body: await response.json() };
  }
  return { approvals, call, config, reloadEvents };
}

export const CLIENT = { Authorization: "Bearer client-token" };
