// Follows changes that other servers of the same user make to common settings.
import { followSettings, followVariables } from "./organisation/other-servers.ts";
import type { ServerServices } from "./routes/services.ts";
import { followWorkspaces } from "./routes/workspaces.ts";

/** Starts following. Returns a function that ends it. */
export function followOtherServers(services: ServerServices): () => Promise<void> {
  const ends = [followSettings(services), followVariables(services), followWorkspaces(services)];
  return async () => {
    await Promise.all(ends.map((end) => end()));
  };
}
