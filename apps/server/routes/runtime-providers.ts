// Lets the host set up the model providers that the engine has in every workspace.
import { plainLine } from "@tidewell/base/plain-line.ts";
import * as z from "zod";
import { acceptedSettings } from "../engine/configuration/accepted-settings.ts";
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
import { readDisabledProviders, switchProviderOn } from "../workspace/records/disabled-providers.ts";
import { opencodeConfigPath } from "../workspace/records/files.ts";
import { clientWrite } from "./client-write.ts";
import { type AddRoute, anyValue } from "./route.ts";
import type { ServerServices } from "./services.ts";

export function registerRuntimeProviderRoutes(route: AddRoute, services: ServerServices): void {
  route("GET /runtime-config/providers", { access: "host-token" }, async ({ config }) => {
    const provider = runtimeProviderMap(await readGlobalRuntimeOpencodeConfig(config));
    // List refused settings. They may have been stored before settings were checked, or come from the organisation.
    const { refused } = acceptedSettings({ provider });
    return jsonResponse({ provider, ...(refused.length > 0 && { refused }) });
  });

  route("PATCH /runtime-config/providers", { access: "host-token" }, async ({ config, request }) => {
    resolveEngineRuntimeWorkspace(config);
    const patch = parseRuntimeProviderPatchPayload(await readJsonBody(request));
    return jsonResponse(await patchRuntimeProviders(services, services.providerSync, patch));
  });

  route("GET /workspace/:id/disabled-providers", async ({ config, workspace }) =>
    jsonResponse({ providers: await readDisabledProviders(config, workspace) }),
  );

  route("DELETE /workspace/:id/disabled-providers/:providerId", async (context) => {
    const { config, workspace, params } = context;
    const target = await opencodeConfigPath(workspace.path);
    return clientWrite(context, {
      action: "config.write",
      target,
      ask: { summary: "Switch a provider on in all workspaces", details: params.providerId },
      async act() {
        await switchProviderOn(config, workspace, params.providerId);
        return {
          summary: `Switched on the provider ${plainLine(params.providerId)}`,
          reload: { reason: "config", trigger: buildConfigTrigger(target) },
        };
      },
    });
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
