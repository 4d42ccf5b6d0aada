// Types and constants that the server, the desktop and their clients share.
export {
  isAgentContextDiagnosticTextSafe,
  isCloudMcpPathSafe,
  isDiagnosticOriginSafe,
  REDACTED_DIAGNOSTIC_LABEL,
  sanitizeAgentContextDiagnosticText,
  scrubAgentContextDiagnosticText,
} from "./agent-context-diagnostic-text.ts";
export * from "./agent-context-diagnostics.ts";
export type * from "./browser.ts";
export {
  type BuildSettings,
  buildSettings,
  type CloudOrigins,
  replaceBuildSettings,
} from "./build-settings.ts";
export {
  CLOUD_MODEL_CONFIG_VERSION,
  type ConfigItemSnapshot,
  type MarketplaceSnapshot,
  type PluginSnapshot,
  type ResourceSnapshot,
  type ResourceStamp,
} from "./cloud-resources.ts";
export type * from "./computer-use.ts";
export type * from "./desktop-brand.ts";
export type { DesktopCommand, DesktopCommandMap } from "./desktop-commands.ts";
export {
  DESKTOP_POLICY_ENFORCEMENT_ENABLED,
  type DesktopConfig,
  type DesktopExecutionPolicy,
  type DesktopPolicyControl,
  desktopConfigSchema,
  type ExecutionPolicyControl,
} from "./desktop-config.ts";
export type * from "./desktop-maintenance.ts";
export type * from "./desktop-menus.ts";
export type * from "./desktop-runtime.ts";
export type * from "./desktop-system.ts";
export {
  GATEWAY_QUOTA_MESSAGE,
  GATEWAY_USAGE_LIMIT_ERROR_CODE,
  hasGatewayUsageLimitHttpMarker,
  isGatewayUsageLimitError,
} from "./gateway-usage-limit.ts";
export { ORGANIZATION_LINK_KEY, type OrganizationLink } from "./organization-link.ts";
export { SKILL_INDEX_SCHEMA } from "./skill-index.js";
