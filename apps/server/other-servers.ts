// Everything that servers of one user have in common, and how this one follows what the others do to it.
import { followSettings, followVariables } from "./organisation/other-servers.ts";
import { followRunModes } from "./routes/run-mode-refresh.ts";
import type { ServerServices } from "./routes/services.ts";
import { followWorkspaces } from "./routes/workspaces.ts";

/** Returns what ends it. */
export function followOtherServers(services: ServerServices): () => Promise<void> {
  const ends = [
    followSettings(services),
    followVariables(services),
    followWorkspaces(services),
    followRunModes(services.config, services),
  ];
  return async () => {
    await Promise.all(ends.map((end) => end()));
  };
}
