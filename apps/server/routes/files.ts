// Adds all routes for the files of a workspace. They share one store, so that a change by one route moves the cursor
// that the others report.
import { FileSessionStore } from "../workspace/files/file-sessions.ts";
import { registerArtifactRoutes } from "./artifacts.ts";
import { registerFileContentRoutes } from "./file-content.ts";
import { registerFileSessionRoutes } from "./file-sessions.ts";
import { registerInboxRoutes } from "./inbox.ts";
import type { AddRoute } from "./route.ts";

export function registerFileRoutes(route: AddRoute): void {
  const sessions = new FileSessionStore();
  registerInboxRoutes(route);
  registerArtifactRoutes(route);
  registerFileSessionRoutes(route, sessions);
  registerFileContentRoutes(route, sessions);
}
