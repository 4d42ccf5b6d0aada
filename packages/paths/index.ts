// Tells where the product's files and the engine's files lie on each operating system. Server and desktop app both use
// this, so that they agree. Nothing here creates, reads or writes a file.
export * from "./engine.ts";
export type { PathInputs, PathPlatform } from "./host.ts";
export * from "./product.ts";
export * from "./workspace-root.ts";
