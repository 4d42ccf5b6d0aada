// Commands of the page for the local server and its engine.
import { ensurePlainObject } from "@tidewell/base/values.ts";
import type { RuntimeManager } from "../app/components.ts";
import { type CommandHandlers, textOf } from "../bridge/command-table.ts";
import type { RuntimeBoot } from "./boot.ts";

type ServerCommand =
  | "engineStart"
  | "engineStop"
  | "engineRestart"
  | "engineInfo"
  | "engineDoctor"
  | "engineInstall"
  | "damagedFile"
  | "putDamagedFileAside"
  | "prepareFreshRuntime"
  | "runtimeBootstrap"
  | "runtimeStatus"
  | "tidewellServerInfo"
  | "tidewellServerRestart"
  | "opencodeMcpAuth"
  | "sandboxCleanupTidewellContainers"
  | "resetOpencodeCache";

/**
 * Builds the table that passes the page's commands on to the manager. Handlers skip their first
 * argument and bring the others into shape before the manager sees them. They return the manager's
 * result as it is, so a failure reaches whoever called the handler.
 */
export function serverCommands(
  manager: RuntimeManager,
  boot: Pick<RuntimeBoot, "ensureRuntimeBootstrap">,
): CommandHandlers<ServerCommand> {
  return {
    engineStart: (_, projectDir, options) =>
      manager.engineStart(textOf(projectDir), engineStartOptions(options)),
    engineStop: () => manager.engineStop(),
    // Only the outer shape is ensured here; the fields inside go to the manager unchecked.
    engineRestart: (_, options) => manager.engineRestart(ensurePlainObject(options)),
    engineInfo: () => manager.engineInfo(),
    engineDoctor: (_, options) => manager.engineDoctor(ensurePlainObject(options)),
    engineInstall: () => manager.engineInstall(),
    damagedFile: () => manager.damagedFile(),
    // Takes no path from the page, so the page can't choose which file is moved.
    putDamagedFileAside: () => manager.putDamagedFileAside(),
    prepareFreshRuntime: () => manager.prepareFreshRuntime(),
    // Goes through the boot, not the manager, so a repeated call joins the one boot of this
    // process and gets the same result, even a failed one.
    runtimeBootstrap: () => boot.ensureRuntimeBootstrap(),
    runtimeStatus: () => manager.runtimeStatus(),
    tidewellServerInfo: () => manager.tidewellServerInfo(),
    tidewellServerRestart: (_, options) => manager.tidewellServerRestart(ensurePlainObject(options)),
    opencodeMcpAuth: (_, projectDir, serverName) =>
      manager.opencodeMcpAuth(textOf(projectDir), textOf(serverName)),
    sandboxCleanupTidewellContainers: () => manager.sandboxCleanupTidewellContainers(),
    // Removes nothing: the engine looks after its cache itself.
    resetOpencodeCache: () => ({ removed: [], missing: [], errors: [] }),
  };
}

/**
 * Copies two known fields and drops whatever else was sent. `{ runtime: 5, workspacePaths: ["/a",
 * 7] }` becomes an undefined runtime and `["/a"]`. An empty list stays a list, while a value that
 * is no list becomes undefined.
 */
function engineStartOptions(value: unknown): Parameters<RuntimeManager["engineStart"]>[1] {
  const { runtime, workspacePaths } = ensurePlainObject(value);
  return {
    runtime: typeof runtime === "string" ? runtime : undefined,
    workspacePaths: Array.isArray(workspacePaths)
      ? workspacePaths.filter((path) => typeof path === "string")
      : undefined,
  };
}
