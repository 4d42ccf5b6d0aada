// Reads and changes a workspace's configuration: the product's own document, the engine's files, and the server's
// additions to them.

import { dirname } from "node:path";
import { ApiError } from "@tidewell/base/errors.ts";
import { assertSettingDepth } from "@tidewell/base/json-depth.ts";
import { MAX_CONFIG_BYTES } from "@tidewell/base/jsonc.ts";
import { fileTooLarge } from "@tidewell/base/read-file.ts";
import { ensurePlainObject, isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import {
  normalizeOpencodeScope,
  type OpencodeConfigScope,
  resolveGlobalOpencodeConfigPath,
} from "@tidewell/paths";
import * as z from "zod";
import type { RouteContext } from "../core/route-table.ts";
import { requireAcceptedSettings, requireAcceptedText } from "../engine/configuration/accepted-settings.ts";
import { forgetLeftOutSettings, readLeftOutSettings } from "../engine/configuration/left-out-settings.ts";
import {
  readManagedRuntimeConfigDebug,
  runtimeConfigKeys,
} from "../engine/configuration/runtime-config-debug.ts";
import { buildTidewellRuntimeConfigObject } from "../engine/configuration/runtime-config-file.ts";
import { configLayerPaths } from "../mcp/entries/config-layers.ts";
import { replacedMcp } from "../mcp/entries/workspace-mcp.ts";
import { managedDesktopPolicy } from "../organisation/policy/service.ts";
import { requireAcceptedProviders } from "../organisation/providers/provider-changes.ts";
import { patchProviders } from "../organisation/providers/provider-writes.ts";
import { jsonResponse } from "../platform/http/http.ts";
import type { ServerConfig, WorkspaceInfo } from "../platform/model/types.ts";
import { redactManagedRuntimeValue } from "../platform/redaction/redaction.ts";
import {
  readRuntimeOpencodeConfig,
  writeGlobalRuntimeOpencodeConfig,
  writeRuntimeOpencodeConfig,
} from "../platform/store/engine-config.ts";
import { runtimeMcpMap } from "../platform/store/engine-config-merge.ts";
import { writeTidewellWorkspaceConfig } from "../platform/store/workspace-config.ts";
import { configChange } from "../workspace/changes/approval-details.ts";
import { readLastAudit } from "../workspace/changes/audit.ts";
import { buildConfigTrigger } from "../workspace/changes/reload-events.ts";
import {
  readRawOpencodeConfig,
  replaceRawOpencodeConfig,
  requireEngineConfigFile,
} from "../workspace/records/engine-config-file.ts";
import { readEffectiveOpencodeConfig, readOpencodeConfig } from "../workspace/records/engine-config-view.ts";
import { opencodeConfigPath, tidewellConfigPath } from "../workspace/records/files.ts";
import { readTidewellConfigForWorkspace } from "../workspace/records/tidewell-document.ts";
import { readUnusableNames } from "../workspace/resources/engine-files.ts";
import { clientWrite } from "./client-write.ts";
import { type AddRoute, anyValue } from "./route.ts";
import { shownTo, textShownTo } from "./viewer-redaction.ts";

/**
 * Serves reads and writes of a workspace's configuration, which lives in three places: the
 * product's document, the settings stored by the server, and the engine's own files. PATCH splits
 * its body between the first two, while POST to opencode-config replaces the text of one engine
 * file. Both refuse bad input before clientWrite asks the host, and store only in its act. Reads
 * of configuration pass through shownTo or textShownTo, which get the caller's context. This map
 * gives the action under which a file of each scope is written.
 */
const SCOPE_ACTIONS: Record<OpencodeConfigScope, string> = {
  global: "config.global.write",
  project: "config.write",
};

/**
 * Both halves are optional and of any type here. The handler turns them into plain objects.
 */
const patch = z.object({ opencode: anyValue, tidewell: anyValue });
const rawFile = z.object({ scope: anyValue, content: z.string("content must be a string") });

export function registerConfigRoutes(route: AddRoute): void {
  route("GET /workspace/:id/config", async (context) => {
    const { config, workspace } = context;
    // The three reads don't depend on each other, so they run together. If one fails, the request
    // fails.
    const [opencode, tidewell, lastAudit] = await Promise.all([
      readEffectiveOpencodeConfig(config, workspace),
      readTidewellConfigForWorkspace(config, workspace),
      readLastAudit(workspace.path, workspace.id),
    ]);
    // The time is that of the last audit entry, and null while there is none.
    return jsonResponse({
      opencode: shownTo(context, opencode),
      tidewell: shownTo(context, tidewell),
      updatedAt: lastAudit?.timestamp ?? null,
    });
  });

  route("PATCH /workspace/:id/config", { body: patch }, async (context) => {
    const { config, workspace, body } = context;
    const { opencode, tidewell } = body;
    // An empty object is truthy and passes, and then changes nothing. A body with only a null
    // opencode gets the 400.
    if (!opencode && !tidewell) {
      throw new ApiError(400, "invalid_payload", "opencode or tidewell updates required");
    }
    // Check the depth first, before the steps below go through the values.
    assertSettingDepth(opencode);
    assertSettingDepth(tidewell);
    const engine = ensurePlainObject(opencode);
    // The policy matters only when the patch names a provider, so an empty provider object isn't
    // held against it.
    if (Object.keys(ensurePlainObject(engine.provider)).length > 0) {
      await managedDesktopPolicy(config).assert("provider");
    }
    requireAcceptedProviders(ensurePlainObject(engine.provider));
    requireStorable(engine);
    // Check this before the host is asked, as the change may be refused.
    if ("mcp" in engine)
      replacedMcp(runtimeMcpMap(await readRuntimeOpencodeConfig(config, workspace.id)), engine.mcp);
    // Both halves go under the path of the product's document, even if only stored engine settings
    // change. The reload trigger names the same path.
    const target = tidewellConfigPath(workspace.path);
    return clientWrite(context, {
      action: "config.patch",
      target,
      ask: { summary: "Patch workspace config", details: tidewell ? { opencode: engine, tidewell } : engine },
      async act() {
        // Only the engine's half decides about the reload. A patch with tidewell alone passes an
        // empty object here, gets false, and sends no notice.
        const changed = await patchRuntimeConfig(config, workspace, engine);
        if (tidewell) await patchDocument(config, workspace, ensurePlainObject(tidewell));
        return {
          summary: "Patched workspace config",
          reload: changed && { reason: "config", trigger: buildConfigTrigger(target) },
          answer: (updatedAt) => ({ updatedAt }),
        };
      },
    });
  });

  route("GET /workspace/:id/runtime-config", async (context) =>
    jsonResponse(await inspectRuntimeConfig(context)),
  );

  route("GET /workspace/:id/opencode-config", async (context) => {
    const { workspace, url } = context;
    const scope = normalizeOpencodeScope(url.searchParams.get("scope"));
    const path = await configFileOf(scope, workspace);
    const { exists, content } = await readRawOpencodeConfig(path);
    return jsonResponse({ path, exists, content: textShownTo(context, content) });
  });

  route("GET /workspace/:id/left-out-settings", { scope: "collaborator" }, async ({ config, workspace }) => {
    // The answer is one list: the settings that were left out, then the unusable names found in
    // the workspace.
    const items = await Promise.all([
      readLeftOutSettings(config, workspace.id),
      readUnusableNames(workspace.path),
    ]);
    return jsonResponse({ items: items.flat() });
  });

  route("DELETE /workspace/:id/left-out-settings", async ({ config, workspace }) => {
    // This clears the stored list only. The unusable names are read from the workspace each time,
    // so they stay until their files change.
    await forgetLeftOutSettings(config, workspace.id);
    return jsonResponse({ ok: true });
  });

  route("POST /workspace/:id/opencode-config", { body: rawFile }, async (context) => {
    const { workspace, body } = context;
    const scope = normalizeOpencodeScope(body.scope);
    const path = await configFileOf(scope, workspace);
    // Comes before the read, so that a path this refuses is never opened.
    await requireEngineConfigFile(path);
    // Keep this reading. It is the old side of the change that the host is shown, and the
    // replacement gets it too, so both start from the same text. Reading again in act would
    // separate them.
    const seen = await readRawOpencodeConfig(path);
    // Ends the text with a line break: "{}" gains one, and a text that has one stays as it is. The
    // limit below counts the added character.
    const content = body.content.endsWith("\n") ? body.content : `${body.content}\n`;
    // Limit the text, as parsing takes a thousand times its size in memory.
    if (content.length > MAX_CONFIG_BYTES) throw fileTooLarge(path, MAX_CONFIG_BYTES);
    requireAcceptedText(content, dirname(path));
    return clientWrite(context, {
      action: SCOPE_ACTIONS[scope],
      target: path,
      ask: {
        summary: `Write ${scope} OpenCode config`,
        details: configChange(seen.content ?? "", content),
      },
      async act() {
        const changed = await replaceRawOpencodeConfig(path, seen, content);
        // Only a real change to the project's file asks for a reload. Writing the global file, or
        // the same text again, gives no notice.
        const isRead = changed && scope === "project";
        return {
          summary: `Updated ${scope} OpenCode config`,
          reload: isRead && { reason: "config", trigger: buildConfigTrigger(path) },
          // The answer has the form of a finished command, with a status and output, though no
          // process runs here.
          answer: () => ({ ok: true, status: 0, stdout: `Wrote ${path}`, stderr: "" }),
        };
      },
    });
  });
}

/** The engine's settings that the server stores. All others belong into one of the engine's own files. */
const KEPT = ["$schema", "default_agent", "disabled_providers", "plugin"];

/**
 * Refuses settings that have no place in the store. A patch with model and the rules
 * permission.edit and permission.external_directory fails with the names "model" and
 * "permission.edit", as only the folder rule is kept.
 */
function requireStorable(engine: JsonRecord): void {
  // Provider and mcp are set aside because the route checks them on its own, with
  // requireAcceptedProviders and replacedMcp.
  const { provider: _provider, mcp: _mcp, permission, ...others } = engine;
  // The prefix lets the filter below spare exactly one rule, and the error name the others in
  // full.
  const rules = Object.keys(ensurePlainObject(permission)).map((name) => `permission.${name}`);
  const names = [...Object.keys(others).filter((name) => !KEPT.includes(name)), ...rules].filter(
    (name) => name !== "permission.external_directory",
  );
  // All refused names are gathered first, so the caller learns of them in one answer.
  if (names.length > 0) {
    const message = `These settings aren't kept here: ${names.join(", ")}. Write them with POST …/opencode-config`;
    throw new ApiError(400, "invalid_payload", message, { names });
  }
  // Skip null, which removes a setting.
  const given = Object.entries(others).filter(([, value]) => value !== null);
  // The permission is cut down to the folders, the form in which it will be stored. It's added
  // even if the patch has none, then with no folders.
  requireAcceptedSettings({ ...Object.fromEntries(given), permission: engineWideFolders(permission) });
}

async function patchDocument(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  updates: JsonRecord,
): Promise<void> {
  // Create the document first, as the legacy file is ignored once there is one.
  await readTidewellConfigForWorkspace(config, workspace);
  // Merges at the top level only. With { a: { x: 1, y: 2 } } stored, an update of { a: { x: 3 } }
  // leaves { a: { x: 3 } }, so a caller must send the whole value of a key.
  await writeTidewellWorkspaceConfig(config, workspace.id, (current) => ({ ...current, ...updates }));
}

/**
 * Stores the engine's settings. Providers and folders hold for the whole engine, the others for the workspace. Returns
 * true when a row has changed.
 */
async function patchRuntimeConfig(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  { provider, permission, ...rest }: JsonRecord,
): Promise<boolean> {
  // Each part below writes first and then adds its outcome, so an earlier true never keeps a later
  // part from being stored.
  let changed = false;
  if (isRecord(provider) && Object.keys(provider).length > 0) {
    const result = await patchProviders(config, provider);
    changed ||= result.changed;
  }
  // Tests for the key and not its value, so that a null gets through and clears the folders.
  if (isRecord(permission) && "external_directory" in permission) {
    // The other stored rules are kept, while the folders are replaced as a whole and not merged.
    const result = await writeGlobalRuntimeOpencodeConfig(config, (current) => ({
      ...current,
      permission: { ...current.permission, ...engineWideFolders(permission) },
    }));
    changed ||= result.changed;
  }
  if (Object.keys(rest).length > 0) {
    // The servers are worked out again from the current row, as it may have changed while the host
    // was being asked. They must come after the spread of rest, or the raw mcp of the patch would
    // replace them.
    const result = await writeRuntimeOpencodeConfig(config, workspace.id, (current) => ({
      ...current,
      ...rest,
      ...("mcp" in rest && { mcp: replacedMcp(runtimeMcpMap(current), rest.mcp) }),
    }));
    changed ||= result.changed;
  }
  return changed;
}

/**
 * Returns the folders in a patch, the only rules that hold for the whole engine. A value that is no object removes
 * them.
 */
function engineWideFolders(permission: unknown): { external_directory: JsonRecord } {
  return { external_directory: ensurePlainObject(ensurePlainObject(permission).external_directory) };
}

/**
 * The global file doesn't depend on the workspace, so all workspaces read and write the same one.
 */
async function configFileOf(scope: OpencodeConfigScope, { path }: WorkspaceInfo): Promise<string> {
  return scope === "global" ? resolveGlobalOpencodeConfigPath() : opencodeConfigPath(path);
}

/**
 * Gathers the configuration from each layer for inspection. The lists of keys come from the values
 * before redaction, but hold names only.
 */
async function inspectRuntimeConfig(context: RouteContext & { workspace: WorkspaceInfo }) {
  const { config, workspace } = context;
  // Redacts twice: first what the server manages, then whatever this caller may not see. Every
  // configuration object in the answer must go through it.
  const shown = (value: unknown) => shownTo(context, redactManagedRuntimeValue(value));
  // Without a project file the global path stands in, so both sources then describe the same file.
  const { global: globalPath, project: projectPath = globalPath } = await configLayerPaths(workspace.path);
  const [runtime, effectiveRuntime, managedFile, project, global] = await Promise.all([
    readRuntimeOpencodeConfig(config, workspace.id),
    buildTidewellRuntimeConfigObject(config),
    readManagedRuntimeConfigDebug(config),
    describeConfigFile(projectPath),
    describeConfigFile(globalPath),
  ]);
  const shownRuntime = shown(runtime);
  const shownEffective = shown(effectiveRuntime);
  // Takes the configuration out, as userOpencode is returned without redaction. It keeps only the
  // path, whether the file exists, and the keys.
  const { config: projectConfig, ...userOpencode } = project;
  // The file's redacted text is set again after the spread of managedFile. In the other order, the
  // spread would undo what textShownTo did for this caller.
  return {
    runtime: shownRuntime,
    runtimeKeys: runtimeConfigKeys(runtime),
    effectiveRuntime: shownEffective,
    ...managedFile,
    managedFileContentRedacted: textShownTo(context, managedFile.managedFileContentRedacted),
    sources: {
      projectOpencode: { ...userOpencode, config: shown(projectConfig) },
      globalOpencode: { ...global, config: shown(global.config) },
      runtimeDatabase: { keys: runtimeConfigKeys(runtime), config: shownRuntime },
      injected: { keys: runtimeConfigKeys(effectiveRuntime), config: shownEffective },
    },
    userOpencode,
  };
}

/**
 * Reads the file in two ways: raw to learn whether it exists, and parsed for its settings.
 */
async function describeConfigFile(path: string) {
  const [{ exists }, content] = await Promise.all([readRawOpencodeConfig(path), readOpencodeConfig(path)]);
  // A file with $schema, plugin and model gives the keys "model" and "plugin", sorted. The schema
  // is left out here but stays in config.
  const keys = Object.keys(content)
    .filter((key) => key !== "$schema")
    .sort();
  return { path, exists, keys, config: content };
}
