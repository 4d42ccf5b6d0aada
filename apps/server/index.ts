// Exports what other programs need to run the server in their own process.

export { resolveServerConfig } from "./core/config.ts";
export { type EmbeddedServerHandle, type EmbeddedServerOptions, startEmbeddedServer } from "./embedded.ts";
export { type ServerHandle, startServer } from "./start-server.ts";
export { resolveWorkspaceArtifactTargets } from "./workspace/files/artifact-targets.ts";
export { isSupportedWorkspaceTextFilePath } from "./workspace/files/file-types.ts";
export { normalizeWorkspaceRelativePath } from "./workspace/files/paths.ts";
