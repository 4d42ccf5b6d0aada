// Writes the configuration file that the managed engine reads at its start, and whenever it rebuilds an instance. The
// content comes from the engine-global row alone, so it doesn't depend on the active workspace.
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { errorMessage } from "@tidewell/base/errors.ts";
import { writeFileAtomic } from "@tidewell/base/files.ts";
import { KeyedChain } from "@tidewell/base/keyed-chain.ts";
import { isRecord, type JsonRecord, parseJsonOrNothing } from "@tidewell/base/values.ts";
import { createServerLogger } from "../../platform/log/logger.ts";
import { CONNECT_MCP_SERVER_NAME_PREFIX } from "../../platform/model/cloud-names.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import {
  isEngineGlobalRuntimeConfigId,
  onRuntimeOpencodeConfigWrite,
  readGlobalRuntimeOpencodeConfig,
} from "../../platform/store/engine-config.ts";
import {
  type RuntimeOpencodeConfig,
  runtimeDisabledProviderList,
  runtimeMcpMap,
  runtimePluginList,
  runtimeProviderMap,
} from "../../platform/store/engine-config-merge.ts";
import { runtimeStorageDir } from "../../platform/store/runtime-db.ts";
import { acceptedSettings } from "./accepted-settings.ts";
import { TIDEWELL_AGENT_PROMPT } from "./agent-prompt.ts";
import { legacyExecutionPermissions, policyEnabledProviders } from "./execution-rules.ts";
import { materializeLegacyFastProviders } from "./fast-variants.ts";
import { builtInPluginPaths, isManagedPolicyPlugin } from "./plugin-paths.ts";

export const TIDEWELL_PLAN_MODE_PROMPT = `${TIDEWELL_AGENT_PROMPT.trimEnd()}

## Plan mode

In this mode you research first, propose a plan and change nothing.

- Do not edit, create, delete, move or rename files, and run no command that changes state. The engine blocks the edit tools in this mode.
- Research in the legal corpus and in the workspace, then give a concise plan: numbered steps, the files or documents involved, and the legal sources to be relied on (act, article, date and the link to its official publication).
- Do not carry out the work. Ask the user to switch back to Build mode to do it.
`;

const writes = new KeyedChain();

export function tidewellRuntimeConfigFilePath(config: ServerConfig): string {
  return join(runtimeStorageDir(config), "runtime-opencode-config.json");
}

/** Brings the file up to date. Writes it only if its content differs. */
export function writeTidewellRuntimeConfigFile(
  config: ServerConfig,
): Promise<{ path: string; changed: boolean }> {
  const path = tidewellRuntimeConfigFilePath(config);
  return writes.run(path, async () => {
    const text = await buildTidewellRuntimeConfig(config);
    if ((await readRuntimeConfigText(path)) === text) return { path, changed: false };
    // Keep others from reading the file, as MCP entries and providers contain credentials.
    await writeFileAtomic(path, text, { mode: 0o600, dirMode: 0o700 });
    return { path, changed: true };
  });
}

/**
 * Reads the file as it was written, without the "$schema" that the engine adds. Otherwise the file would count as
 * changed, which means a new engine.
 */
export async function readRuntimeConfigText(path: string): Promise<string | undefined> {
  const text = await readFile(path, "utf8").catch(() => undefined);
  const value = text?.includes('"$schema"') ? parseJsonOrNothing(text) : undefined;
  if (!isRecord(value)) return text;
  const { $schema: _, ...written } = value;
  return JSON.stringify(written);
}

/** Rewrites the file after every change of the engine-global row, until the returned function is called. */
export function keepTidewellRuntimeConfigFileFresh(_config: ServerConfig): () => void {
  // Write the file for the configuration that made the change, as several can share one database.
  return onRuntimeOpencodeConfigWrite((writer, rowId) => {
    if (!isEngineGlobalRuntimeConfigId(rowId)) return;
    writeTidewellRuntimeConfigFile(writer).catch((error) => {
      createServerLogger(writer).log("error", "Engine configuration file could not be brought up to date", {
        "file.path": tidewellRuntimeConfigFilePath(writer),
        "error.message": errorMessage(error),
      });
    });
  });
}

export async function buildTidewellRuntimeConfig(config: ServerConfig): Promise<string> {
  return JSON.stringify(sortKeys(await buildTidewellRuntimeConfigObject(config)));
}

export async function buildTidewellRuntimeConfigObject(config?: ServerConfig): Promise<JsonRecord> {
  return buildTidewellRuntimeConfigObjectFromSnapshot(
    config ? await readGlobalRuntimeOpencodeConfig(config) : {},
  );
}

export function buildTidewellRuntimeConfigObjectFromSnapshot(snapshot: RuntimeOpencodeConfig): JsonRecord {
  // The engine never gets the organisation's policy itself, only the settings that follow from it where it is enforced.
  const { managedPolicy, ...base } = snapshot;
  const limits = legacyExecutionPermissions(managedPolicy?.execution);
  const disabledProviders = runtimeDisabledProviderList(snapshot);
  const providers = runtimeProviderMap(snapshot);
  const enabledProviders = policyEnabledProviders(managedPolicy, Object.keys(providers));
  const { settings } = acceptedSettings({
    ...base,
    default_agent: snapshot.default_agent ?? "tidewell",
    agent: withLimits(limits),
    plugin: [
      ...builtInPluginPaths(),
      ...runtimePluginList(snapshot).filter((plugin) => !isManagedPolicyPlugin(plugin)),
    ],
    mcp: engineMcpEntries(snapshot),
    permission: { ...snapshot.permission, ...limits },
    ...(disabledProviders.length > 0 && { disabled_providers: disabledProviders }),
    ...(enabledProviders && { enabled_providers: enabledProviders }),
    ...(Object.keys(providers).length > 0 && { provider: materializeLegacyFastProviders(providers) }),
  });
  return settings;
}

const AGENTS = {
  tidewell: {
    description: "Velmora default agent",
    mode: "primary",
    temperature: 0.2,
    prompt: TIDEWELL_AGENT_PROMPT,
    permission: {
      // Hide skills of the engine and of older workspaces. The product has its own ways for these tasks.
      skill: {
        "customize-opencode": "deny",
        "get-started": "deny",
        "command-creator": "deny",
        "agent-creator": "deny",
        "plugin-creator": "deny",
      },
    },
  },
  // Set no permissions here, so that the engine's read-only rules for this agent stay in force.
  plan: {
    description: "Plan mode: read-only research and a written plan",
    mode: "primary",
    temperature: 0.2,
    prompt: TIDEWELL_PLAN_MODE_PROMPT,
  },
};

/** Repeats the limits for the agent, whose own permissions would win over the general ones. */
function withLimits(limits: JsonRecord): JsonRecord {
  const { tidewell } = AGENTS;
  return { ...AGENTS, tidewell: { ...tidewell, permission: { ...tidewell.permission, ...limits } } };
}

/** Leaves out connections that only the server itself uses. */
function engineMcpEntries(snapshot: RuntimeOpencodeConfig): JsonRecord {
  return Object.fromEntries(
    Object.entries(runtimeMcpMap(snapshot)).filter(
      ([name]) => !name.startsWith(CONNECT_MCP_SERVER_NAME_PREFIX),
    ),
  );
}

/** Sorts all keys, so that equal content gives equal bytes. A changed file means an engine reload. */
function sortKeys(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(sortKeys);
  if (!isRecord(value)) return value;
  return Object.fromEntries(
    Object.keys(value)
      .sort()
      .map((key) => [key, sortKeys(value[key])]),
  );
}
