// The model providers that the engine has in every workspace, as the host sets them up.
import { z } from "zod";
import { tidewellRuntimeConfigFilePath } from "../engine/configuration/runtime-config-file.ts";
import {
  parseDisabledProvidersPayload,
  parseRuntimeProviderPatchPayload,
  patchRuntimeProviders,
} from "../organisation/providers/provider-changes.ts";
import { jsonResponse, readJsonBody } from "../platform/http/http.ts";
import { resolveEngineRuntimeWorkspace } from "../platform/model/workspace-records.ts";
import {
  readGlobalRuntimeOpencodeConfig,
  writeGlobalRuntimeOpencodeConfig,
} from "../platform/store/engine-config.ts";
import { runtimeProviderMap } from "../platform/store/engine-config-merge.ts";
import { buildConfigTrigger, emitReloadEvent } from "../workspace/changes/reload-events.ts";
import { type AddRoute, anyValue } from "./route.ts";
import type { ServerServices } from "./services.ts";

export function registerRuntimeProviderRoutes(route: AddRoute, services: ServerServices): void {
  route("GET /runtime-config/providers", { access: "host-token" }, async ({ config }) =>
    jsonResponse({ provider: runtimeProviderMap(await readGlobalRuntimeOpencodeConfig(config)) }),
  );

  route("PATCH /runtime-config/providers", { access: "host-token" }, async ({ config, request }) => {
    resolveEngineRuntimeWorkspace(config);
    const patch = parseRuntimeProviderPatchPayload(await readJsonBody(request));
    return jsonResponse(await patchRuntimeProviders(services, services.providerSync, patch));
  });

  const body = z.object({ providers: anyValue });
  route("POST /workspace/:id/runtime-config/disabled-providers", { body }, async (context) => {
    const { config, workspace, reloadEvents, body } = context;
    const disabled = parseDisabledProvidersPayload(body.providers);
    const { config: row, changed } = await writeGlobalRuntimeOpencodeConfig(config, (current) => ({
      ...current,
      disabled_providers: disabled,
    }));
    if (changed) {
      const trigger = buildConfigTrigger(tidewellRuntimeConfigFilePath(config));
      emitReloadEvent(reloadEvents, workspace, "config", trigger);
    }
    return jsonResponse({ ok: true, disabledProviders: row.disabled_providers });
  });
}
