// The model providers that the engine has in every workspace, as the host sets them up.
import { addRoute, type Route } from "../core/route-table.ts";
import { tidewellRuntimeConfigFilePath } from "../engine/configuration/runtime-config-file.ts";
import {
  parseDisabledProvidersPayload,
  parseRuntimeProviderPatchPayload,
  patchRuntimeProviders,
} from "../organisation/providers/provider-changes.ts";
import { ensurePlainObject } from "../platform/base/util.ts";
import { ensureWritable, jsonResponse, readJsonBody } from "../platform/http/http.ts";
import { resolveEngineRuntimeWorkspace } from "../platform/model/workspace-records.ts";
import {
  readGlobalRuntimeOpencodeConfig,
  writeGlobalRuntimeOpencodeConfig,
} from "../platform/store/engine-config.ts";
import { runtimeProviderMap } from "../platform/store/engine-config-merge.ts";
import { buildConfigTrigger, emitReloadEvent } from "../workspace/changes/reload-events.ts";
import type { ServerServices } from "./services.ts";
import { beginWrite } from "./write-pattern.ts";

export function registerRuntimeProviderRoutes(routes: Route[], services: ServerServices): void {
  addRoute(routes, "GET", "/runtime-config/providers", "host-token", async ({ config }) =>
    jsonResponse({ provider: runtimeProviderMap(await readGlobalRuntimeOpencodeConfig(config)) }),
  );

  addRoute(routes, "PATCH", "/runtime-config/providers", "host-token", async ({ config, request }) => {
    ensureWritable(config);
    resolveEngineRuntimeWorkspace(config);
    const patch = parseRuntimeProviderPatchPayload(await readJsonBody(request));
    return jsonResponse(await patchRuntimeProviders(services, services.providerSync, patch));
  });

  const disabledPath = "/workspace/:id/runtime-config/disabled-providers";
  addRoute(routes, "POST", disabledPath, "client", async (context) => {
    const { config, reloadEvents, request } = context;
    const workspace = await beginWrite(context);
    const { providers } = ensurePlainObject(await readJsonBody(request));
    const disabled = parseDisabledProvidersPayload(providers);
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
