// Tells the page how other programs can drive it.
import type { CommandHandlers } from "../bridge/command-table.ts";
import type { App } from "../shell/index.ts";
import { readUiControlBridgeInfo, uiControlDiscoveryPath, uiMcpCommand } from "./ui-control-client.ts";

type ControlCommand = "getUiControlBridgeInfo" | "getTidewellUiMcpCommand" | "getTidewellUiMcpEnvironment";

/**
 * Nothing is looked up until a command is called, so each call sees the present state. The
 * environment holds only the path of the discovery file, whether or not that file exists; the
 * address and token stay inside it.
 */
export function controlCommands(app: Pick<App, "userData" | "appPath">): CommandHandlers<ControlCommand> {
  return {
    getUiControlBridgeInfo: () => readUiControlBridgeInfo(app.userData),
    getTidewellUiMcpCommand: () => uiMcpCommand(app.appPath),
    getTidewellUiMcpEnvironment: () => ({
      TIDEWELL_UI_CONTROL_DISCOVERY: uiControlDiscoveryPath(app.userData),
    }),
  };
}
