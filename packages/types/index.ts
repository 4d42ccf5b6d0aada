// Contracts that the server and its clients share.
export {
  DESKTOP_POLICY_ENFORCEMENT_ENABLED,
  type DesktopConfig,
  type DesktopExecutionPolicy,
  desktopConfigSchema,
} from "./desktop-config.ts";
