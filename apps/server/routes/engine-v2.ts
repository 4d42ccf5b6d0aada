// Shows and switches the second-generation engine.

import { ApiError } from "@tidewell/base/errors.ts";
import * as z from "zod";
import { jsonResponse } from "../platform/http/http.ts";
import type { AddRoute } from "./route.ts";
import type { ServerServices } from "./services.ts";

/**
 * Either key may be left out, and the route checks that one is there. Unknown keys are dropped.
 */
const choice = z.object({
  enabled: z.boolean("enabled must be a boolean").optional(),
  chatRouting: z.boolean("chatRouting must be a boolean").optional(),
});

export function registerEngineV2Routes(
  route: AddRoute,
  { engineV2Preview }: Pick<ServerServices, "engineV2Preview">,
): void {
  route("GET /experimental/engine-v2-preview/status", () => jsonResponse(engineV2Preview.status()));

  route("PUT /experimental/engine-v2-preview", { body: choice }, async ({ body }) => {
    const { enabled, chatRouting } = body;
    // Compares with undefined because false is a real choice: { enabled: false } must switch the
    // engine off.
    if (enabled === undefined && chatRouting === undefined) {
      throw new ApiError(400, "invalid_payload", "enabled or chatRouting must be provided");
    }
    // The switches are applied one after the other, and a key that was left out keeps its setting.
    // If setEnabled fails, chat routing isn't touched.
    if (enabled !== undefined) await engineV2Preview.setEnabled(enabled);
    if (chatRouting !== undefined) await engineV2Preview.setChatRouting(chatRouting);
    return jsonResponse(engineV2Preview.status());
  });
}
