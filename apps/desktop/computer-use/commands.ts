// What the page may ask of Computer Use.
import { isAskedBy } from "../app/main-window.ts";
import type { CommandHandlers } from "../bridge/command-table.ts";
import type { AppWindow } from "../shell/index.ts";
import type { ComputerUse } from "./computer-use.ts";

/**
 * Passes the page's Computer Use commands to one ComputerUse object, checking the sender before an
 * action and letting both setup commands share openSetup.
 */
type ComputerUseCommand =
  | "getComputerUseState"
  | "computerUseAction"
  | "getComputerUseMcpCommand"
  | "checkComputerUsePermissions"
  | "listRunningApps"
  | "openComputerUsePermissionSetup"
  | "openComputerUsePermissionSettings";

export function computerUseCommands(
  computerUse: ComputerUse,
  getWindow: () => AppWindow | undefined,
): CommandHandlers<ComputerUseCommand> {
  // The permissions are read only after the setup app's opening has settled, so the page gets
  // their state from then; if opening fails, the page gets that error.
  const openSetup = async () => {
    await computerUse.openComputerUseSetupApp();
    return computerUse.checkComputerUsePermissions();
  };
  return {
    getComputerUseState: () => computerUse.getComputerUseState(),
    // Only the person's window may answer what the helper asks: the agent must never approve its own requests.
    async computerUseAction(sender, value) {
      // The window is looked up for each action, because the main window can be replaced. For any
      // other sender, this throws before the value reaches the helper.
      if (!isAskedBy(getWindow(), sender)) {
        throw new Error("Computer Use controls require the main TideWell window.");
      }
      await computerUse.computerUseAction(value);
    },
    getComputerUseMcpCommand: () => computerUse.getComputerUseMcpCommand(),
    checkComputerUsePermissions: () => computerUse.checkComputerUsePermissions(),
    listRunningApps: () => computerUse.listRunningApps(),
    openComputerUsePermissionSetup: openSetup,
    openComputerUsePermissionSettings: openSetup,
  };
}
