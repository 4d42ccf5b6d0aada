// Commands of the page for the person's workspaces.
import { errorCode } from "@tidewell/base/errors.ts";
import { ensurePlainObject, isRecord, type JsonRecord, nonBlank } from "@tidewell/base/values.ts";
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

/** Makes the commands. `assertMayAdd` fails with the reason if the organisation allows no further workspace. */
export function workspaceCommands(
  store: WorkspaceStore,
  assertMayAdd: () => Promise<void> = async () => {},
): CommandHandlers<WorkspaceCommand> {
  const adding =
    <T>(add: (input: JsonRecord) => Promise<T>) =>
    async (_: unknown, input: unknown) => {
      await assertMayAdd();
      return add(ensurePlainObject(input));
    };
  return {
    workspaceBootstrap: () => store.readWorkspaceState(),
    workspaceSetSelected: (_, id) => store.setSelectedWorkspace(typeof id === "string" ? id : ""),
    workspaceSetRuntimeActive: (_, id) =>
      store.setRuntimeActiveWorkspace(typeof id === "string" && nonBlank(id) ? id : null),
    workspaceCreate: adding((input) =>
      store.createWorkspace(input).catch((error) => {
        if (input.mayBeRefused === true && errorCode(error) === "folder_refused") return null;
        throw error;
      }),
    ),
    workspaceCreateRemote: adding(store.createRemoteWorkspace),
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
    workspaceImportConfig: adding(store.importConfig),
    resetTidewellState: () => store.resetTidewellState(),
  };
}
