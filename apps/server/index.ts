// For programs that run the server in their own process.

export { resolveServerConfig } from "./core/config.ts";
export { type EmbeddedServerHandle, type EmbeddedServerOptions, startEmbeddedServer } from "./embedded.ts";
export { type ServerHandle, startServer } from "./start-server.ts";
