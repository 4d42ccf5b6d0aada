// All routes on the files of a workspace. What one of them changes moves the cursor that the others tell.
import type { Route } from "../core/route-table.ts";
import { FileSessionStore } from "../workspace/files/file-sessions.ts";
import { registerArtifactRoutes } from "./artifacts.ts";
import { registerFileContentRoutes } from "./file-content.ts";
import { registerFileSessionRoutes } from "./file-sessions.ts";
import { registerInboxRoutes } from "./inbox.ts";

export function registerFileRoutes(routes: Route[]): void {
  const sessions = new FileSessionStore();
  registerInboxRoutes(routes);
  registerArtifactRoutes(routes);
  registerFileSessionRoutes(routes, sessions);
  registerFileContentRoutes(routes, sessions);
}
