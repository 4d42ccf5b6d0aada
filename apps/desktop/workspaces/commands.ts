// What the page may ask of the person's workspaces.
import { ensurePlainObject, isRecord, nonBlank } from "../../server/platform/base/util.ts";
import type { WorkspaceStore } from "../app/components.ts";
import { type CommandHandlers, textOf } from "../bridge/command-table.ts";

type WorkspaceCommand =
  | "workspaceBootstrap"
  | "workspaceSetSelected"
  | "workspaceSetRuntimeActive"
  | "workspaceCreate"
  | "workspaceCreateRemote"
  | "workspaceUpdateRemote"
  | "workspaceUpdateDisplayName"
  | "workspaceForget"
  | "workspaceAddAuthorizedRoot"
  | "workspaceTidewellRead"
  | "workspaceTidewellWrite"
  | "workspaceExportConfig"
  | "workspaceImportConfig"
  | "resetTidewellState";

export function workspaceCommands(store: WorkspaceStore): CommandHandlers<WorkspaceCommand> {
  return {
    workspaceBootstrap: () => store.readWorkspaceState(),
    workspaceSetSelected: (_, id) => store.setSelectedWorkspace(typeof id === "string" ? id : ""),
    workspaceSetRuntimeActive: (_, id) =>
      store.setRuntimeActiveWorkspace(typeof id === "string" && nonBlank(id) ? id : null),
    workspaceCreate: (_, input) => store.createWorkspace(ensurePlainObject(input)),
    workspaceCreateRemote: (_, input) => store.createRemoteWorkspace(ensurePlainObject(input)),
    workspaceUpdateRemote: (_, input) => store.updateRemoteWorkspace(ensurePlainObject(input)),
    workspaceUpdateDisplayName: (_, input) => store.updateWorkspaceDisplayName(ensurePlainObject(input)),
    workspaceForget: (_, id) => store.forgetWorkspace(textOf(id)),
    workspaceAddAuthorizedRoot: (_, input) => store.addAuthorizedRoot(ensurePlainObject(input)),
    workspaceTidewellRead: (_, input) =>
      store.readWorkspaceTidewellConfig(textOf(ensurePlainObject(input).workspacePath)),
    workspaceTidewellWrite(_, input) {
      const { workspacePath, config } = ensurePlainObject(input);
      return store.writeWorkspaceTidewellConfig(
        textOf(workspacePath),
        isRecord(config) ? config : store.defaultWorkspaceTidewellConfig(""),
      );
    },
    workspaceExportConfig: (_, input) => store.exportConfig(ensurePlainObject(input)),
    workspaceImportConfig: (_, input) => store.importConfig(ensurePlainObject(input)),
    resetTidewellState: () => store.resetTidewellState(),
  };
}
