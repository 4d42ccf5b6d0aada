// Where the engine finds the plugins that ship with the server.
import { basename, dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { nonBlank } from "@tidewell/base/values.ts";

/** The built server's own folder. From the source tree too: an engine loads plugins only as a build makes them. */
const PROGRAM_FOLDER = import.meta.url.endsWith(".ts")
  ? fileURLToPath(new URL("../../../../dist", import.meta.url))
  : dirname(fileURLToPath(import.meta.url));

/** The desktop app's packed program files; the engine is another program and cannot read inside them. */
const APP_ARCHIVE = "app.pack";

export function tidewellPluginPath(name: string, here = PROGRAM_FOLDER): string {
  const override = process.env.TIDEWELL_EXTENSIONS_PLUGIN_DIR;
  if (override) return join(override, `${name}.js`);
  const resources = resourcesFolder(here);
  const isBuilt = resources !== undefined || basename(here) === "dist";
  return join(resources ?? here, "opencode-plugins", `${name}.${isBuilt ? "js" : "ts"}`);
}

/** Where the packaged app keeps what lies outside its archive; undefined if `here` is not inside one. */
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

/** In the order in which the engine lets them add to a prompt: rules, then state, then data. */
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
