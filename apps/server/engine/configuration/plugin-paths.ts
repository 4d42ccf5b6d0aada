// Finds the plugins that ship with the server, for the engine to load.
import { existsSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { nonBlank } from "@tidewell/base/values.ts";

/**
 * The folder of the built server. A server that runs from the source tree uses it, too, as an engine loads only built
 * plugins.
 */
const PROGRAM_FOLDER = import.meta.url.endsWith(".ts")
  ? fileURLToPath(new URL("../../../../dist", import.meta.url))
  : dirname(fileURLToPath(import.meta.url));

/** The archive with the desktop app's program files. The engine is another program, and can't read inside it. */
const APP_ARCHIVE = "app.pack";

export function tidewellPluginPath(name: string, here = PROGRAM_FOLDER): string {
  const override = process.env.TIDEWELL_EXTENSIONS_PLUGIN_DIR;
  if (override) return join(override, `${name}.js`);
  const resources = resourcesFolder(here);
  const isBuilt = resources !== undefined || basename(here) === "dist";
  return join(resources ?? here, "opencode-plugins", `${name}.${isBuilt ? "js" : "ts"}`);
}

/**
 * Returns the folder for the packaged app's files outside its archive, or undefined if `here` isn't inside an archive.
 */
function resourcesFolder(here: string): string | undefined {
  const segments = here.split(/([/\\])/);
  const archive = segments.indexOf(APP_ARCHIVE, 1);
  if (archive === -1) return undefined;
  const reported = nonBlank(Reflect.get(process, "resourcesPath"));
  if (reported && !reported.includes(APP_ARCHIVE)) return reported;
  return segments.slice(0, archive).join("");
}

export const tidewellChromeDevtoolsPluginPath = () => tidewellPluginPath("tidewell-chrome-devtools");
export const tidewellCapabilitiesKnowledgePluginPath = () =>
  tidewellPluginPath("tidewell-capabilities-knowledge");
export const tidewellExtensionsPreviewPluginPath = () => tidewellPluginPath("tidewell-extensions-preview");
export const tidewellOfficeAttachmentsPluginPath = () => tidewellPluginPath("tidewell-office-attachments");
export const tidewellSpreadsheetsPluginPath = () => tidewellPluginPath("tidewell-spreadsheets");
export const tidewellPdfAttachmentsPluginPath = () => tidewellPluginPath("tidewell-pdf-attachments");
export const tidewellAnthropicAdaptiveThinkingPluginPath = () =>
  tidewellPluginPath("tidewell-anthropic-adaptive-thinking");
export const tidewellAnthropicToolSchemaPluginPath = () =>
  tidewellPluginPath("tidewell-anthropic-tool-schema");
export const tidewellTitleRecoveryPluginPath = () => tidewellPluginPath("tidewell-title-recovery");
export const tidewellGatewayQuotaPluginPath = () => tidewellPluginPath("tidewell-gateway-quota");
/** For the second-generation engine; never part of the first one's configuration. */
export const tidewellGatewayQuotaV2PluginPath = () => tidewellPluginPath("tidewell-gateway-quota-v2");

/** The variable that names a file to be run in the engine's process before its own program. */
export const RUN_FIRST = "BUN_INSPECT_PRELOAD";

/** Returns that variable, unless the file is missing, without which the engine wouldn't start. */
export function runFirst(): Record<string, string> {
  const path = tidewellPluginPath("before-engine");
  return existsSync(path) ? { [RUN_FIRST]: path } : {};
}

/** Returns the plugins in the order in which they add to a prompt: rules, then state, then data. */
export function builtInPluginPaths(): string[] {
  return [
    tidewellChromeDevtoolsPluginPath(),
    tidewellCapabilitiesKnowledgePluginPath(),
    tidewellExtensionsPreviewPluginPath(),
    tidewellOfficeAttachmentsPluginPath(),
    tidewellSpreadsheetsPluginPath(),
    tidewellPdfAttachmentsPluginPath(),
    tidewellAnthropicAdaptiveThinkingPluginPath(),
    tidewellAnthropicToolSchemaPluginPath(),
    tidewellTitleRecoveryPluginPath(),
    tidewellGatewayQuotaPluginPath(),
  ];
}

export function managedPolicyPluginPath(next = false): string {
  return tidewellPluginPath(next ? "managed-policy-next" : "managed-policy");
}

/** Whether a plugin registration, a path or a `file:` URL, names a policy plugin of this installation. */
export function isManagedPolicyPlugin(registration: string): boolean {
  let path = registration;
  if (registration.startsWith("file:")) {
    try {
      path = fileURLToPath(registration);
    } catch {
      return false;
    }
  }
  return path === managedPolicyPluginPath() || path === managedPolicyPluginPath(true);
}
