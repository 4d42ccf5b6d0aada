// A workspace's configuration: the product's own document, the engine's files, and what the server adds to them.
import {
  normalizeOpencodeScope,
  type OpencodeConfigScope,
  resolveOpencodeConfigFilePath,
} from "@tidewell/paths";
import { addRoute, type Route, type RouteContext } from "../core/route-table.ts";
import {
  readManagedRuntimeConfigDebug,
  runtimeConfigKeys,
} from "../engine/configuration/runtime-config-debug.ts";
import { buildTidewellRuntimeConfigObject } from "../engine/configuration/runtime-config-file.ts";
import { managedDesktopPolicy } from "../organisation/policy/service.ts";
import { ApiError } from "../platform/base/errors.ts";
import { assertSettingDepth } from "../platform/base/json-depth.ts";
import { ensurePlainObject, isRecord, type JsonRecord } from "../platform/base/util.ts";
import { jsonResponse, readJsonBody } from "../platform/http/http.ts";
import type { ServerConfig, WorkspaceInfo } from "../platform/model/types.ts";
import { redactManagedRuntimeValue } from "../platform/redaction/redaction.ts";
import {
  readRuntimeOpencodeConfig,
  writeGlobalRuntimeOpencodeConfig,
  writeRuntimeOpencodeConfig,
} from "../platform/store/engine-config.ts";
import { mergeRuntimeProviderUpdate } from "../platform/store/engine-config-merge.ts";
import { writeTidewellWorkspaceConfig } from "../platform/store/workspace-config.ts";
import { readLastAudit } from "../workspace/changes/audit.ts";
import { buildConfigTrigger } from "../workspace/changes/reload-events.ts";
import { readEffectiveOpencodeConfig, readOpencodeConfig } from "../workspace/records/engine-config-view.ts";
import {
  readRawOpencodeConfig,
  replaceRawOpencodeConfig,
  tidewellConfigPath,
} from "../workspace/records/files.ts";
import { readTidewellConfigForWorkspace } from "../workspace/records/tidewell-document.ts";
import { resolveWorkspace } from "./resolve.ts";
import { shownTo, textShownTo } from "./viewer-redaction.ts";
import { beginWrite, recordWrite, requireApproval, requireFileApproval } from "./write-pattern.ts";

export function registerConfigRoutes(routes: Route[]): void {
  addRoute(routes, "GET", "/workspace/:id/config", "client", async (context) => {
    const { config, params } = context;
    const workspace = await resolveWorkspace(config, params.id ?? "");
    const [opencode, tidewell, lastAudit] = await Promise.all([
      readEffectiveOpencodeConfig(config, workspace),
      readTidewellConfigForWorkspace(config, workspace),
      readLastAudit(workspace.path, workspace.id),
    ]);
    return jsonResponse({
      opencode: shownTo(context, opencode),
      tidewell: shownTo(context, tidewell),
      updatedAt: lastAudit?.timestamp ?? null,
    });
  });

  addRoute(routes, "PATCH", "/workspace/:id/config", "client", patchConfig);

  addRoute(routes, "GET", "/workspace/:id/runtime-config", "client", async ({ config, params }) => {
    const workspace = await resolveWorkspace(config, params.id ?? "");
    return jsonResponse(await inspectRuntimeConfig(config, workspace));
  });

  addRoute(routes, "GET", "/workspace/:id/opencode-config", "client", async (context) => {
    const { config, params, url } = context;
    const workspace = await resolveWorkspace(config, params.id ?? "");
    const scope = normalizeOpencodeScope(url.searchParams.get("scope"));
    const path = resolveOpencodeConfigFilePath(scope, workspace.path);
    const { exists, content } = await readRawOpencodeConfig(path);
    return jsonResponse({ path, exists, content: textShownTo(context, content) });
  });

  addRoute(routes, "POST", "/workspace/:id/opencode-config", "client", writeOpencodeConfig);
}

async function patchConfig(context: RouteContext): Promise<Response> {
  const { config } = context;
  const workspace = await beginWrite(context);
  const { opencode, tidewell } = ensurePlainObject(await readJsonBody(context.request));
  if (!opencode && !tidewell) {
    throw new ApiError(400, "invalid_payload", "opencode or tidewell updates required");
  }
  assertSettingDepth(opencode);
  assertSettingDepth(tidewell);
  const { provider } = ensurePlainObject(opencode);
  if (Object.keys(ensurePlainObject(provider)).length > 0) {
    await managedDesktopPolicy(config).assert("provider");
  }
  const target = tidewellConfigPath(workspace.path);
  const action = "config.patch";
  const summary = "Patch workspace config";
  await requireApproval(context, { workspaceId: workspace.id, action, summary, paths: [target] });

  const changed =
    Boolean(opencode) && (await patchRuntimeConfig(config, workspace, ensurePlainObject(opencode)));
  if (tidewell) {
    const updates = ensurePlainObject(tidewell);
    // Seeds the document: once there is one, nobody looks at the legacy file any more.
    await readTidewellConfigForWorkspace(config, workspace);
    await writeTidewellWorkspaceConfig(config, workspace.id, (current) => ({ ...current, ...updates }));
  }
  await recordWrite(context, workspace, {
    action,
    target,
    summary: "Patched workspace config",
    ...(changed && { reload: { reason: "config", trigger: buildConfigTrigger(target) } }),
  });
  return jsonResponse({ updatedAt: Date.now() });
}

/** Providers and folders are engine-wide; the rest belongs to the workspace. True when a row changed. */
async function patchRuntimeConfig(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  { provider, permission, ...rest }: JsonRecord,
): Promise<boolean> {
  let changed = false;
  if (isRecord(provider) && Object.keys(provider).length > 0) {
    const result = await writeGlobalRuntimeOpencodeConfig(config, (current) => ({
      ...current,
      provider: mergeRuntimeProviderUpdate(current.provider, provider),
    }));
    changed ||= result.changed;
  }
  if (isRecord(permission) && "external_directory" in permission) {
    const folders = ensurePlainObject(permission.external_directory);
    const result = await writeGlobalRuntimeOpencodeConfig(config, (current) => ({
      ...current,
      permission: { ...current.permission, external_directory: folders },
    }));
    changed ||= result.changed;
  }
  if (Object.keys(rest).length > 0) {
    const result = await writeRuntimeOpencodeConfig(config, workspace.id, (current) => ({
      ...current,
      ...rest,
    }));
    changed ||= result.changed;
  }
  return changed;
}

async function inspectRuntimeConfig(config: ServerConfig, workspace: WorkspaceInfo) {
  const projectPath = resolveOpencodeConfigFilePath("project", workspace.path);
  const globalPath = resolveOpencodeConfigFilePath("global", workspace.path);
  const [runtime, effectiveRuntime, managedFile, project, global] = await Promise.all([
    readRuntimeOpencodeConfig(config, workspace.id),
    buildTidewellRuntimeConfigObject(config),
    readManagedRuntimeConfigDebug(config),
    describeConfigFile(projectPath),
    describeConfigFile(globalPath),
  ]);
  const shownRuntime = redactManagedRuntimeValue(runtime);
  const shownEffective = redactManagedRuntimeValue(effectiveRuntime);
  const { config: _projectConfig, ...userOpencode } = project;
  return {
    runtime: shownRuntime,
    runtimeKeys: runtimeConfigKeys(runtime),
    effectiveRuntime: shownEffective,
    ...managedFile,
    sources: {
      projectOpencode: project,
      globalOpencode: global,
      runtimeDatabase: { keys: runtimeConfigKeys(runtime), config: shownRuntime },
      injected: { keys: runtimeConfigKeys(effectiveRuntime), config: shownEffective },
    },
    userOpencode,
  };
}

async function describeConfigFile(path: string) {
  const [{ exists }, content] = await Promise.all([readRawOpencodeConfig(path), readOpencodeConfig(path)]);
  const keys = Object.keys(content)
    .filter((key) => key !== "$schema")
    .sort();
  return { path, exists, keys, config: redactManagedRuntimeValue(content) };
}

const SCOPE_ACTIONS: Record<OpencodeConfigScope, string> = {
  global: "config.global.write",
  project: "config.write",
};

async function writeOpencodeConfig(context: RouteContext): Promise<Response> {
  const workspace = await beginWrite(context);
  const body = ensurePlainObject(await readJsonBody(context.request));
  const scope = normalizeOpencodeScope(body.scope);
  if (typeof body.content !== "string") {
    throw new ApiError(400, "invalid_payload", "content must be a string");
  }
  const path = resolveOpencodeConfigFilePath(scope, workspace.path);
  const seen = await readRawOpencodeConfig(path);
  const action = SCOPE_ACTIONS[scope];
  const summary = `Write ${scope} OpenCode config`;
  await requireFileApproval(context, workspace, { action, summary, path });

  const content = body.content.endsWith("\n") ? body.content : `${body.content}\n`;
  const changed = await replaceRawOpencodeConfig(path, seen, content);
  await recordWrite(context, workspace, {
    action,
    target: path,
    summary: `Updated ${scope} OpenCode config`,
    ...(changed &&
      scope === "project" && { reload: { reason: "config", trigger: buildConfigTrigger(path) } }),
  });
  return jsonResponse({ ok: true, status: 0, stdout: `Wrote ${path}`, stderr: "" });
}
