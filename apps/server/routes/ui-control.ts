// Serves the mailbox between the agent's UI-control tools and the app window.

import { parseFlag } from "@tidewell/base/env.ts";
import * as z from "zod";
import { jsonResponse } from "../platform/http/http.ts";
import { type AddRoute, anyValue, requiredText } from "./route.ts";

const rule = { writes: false, scope: "collaborator" } as const;
const question = z.object({ kind: requiredText("kind is required"), input: anyValue });
const reply = z.object({ result: anyValue });

export function registerUiControlRoutes(route: AddRoute): void {
  route("POST /ui-control/requests", { ...rule, body: question }, async ({ uiControl, body }) =>
    jsonResponse(await uiControl.request(body.kind, body.input ?? null)),
  );

  route("GET /ui-control/pending", rule, async ({ uiControl, request, url }) => {
    const wait = parseFlag(url.searchParams.get("wait")) ?? false;
    return jsonResponse({ items: await uiControl.pending({ signal: request.signal, wait }) });
  });

  route("POST /ui-control/requests/:id/reply", { ...rule, body: reply }, ({ uiControl, params, body }) => {
    const { result = null } = body;
    return jsonResponse({ ok: uiControl.reply(params.id, result) });
  });
}
