// Actions on a file that the agent names. Failures are shown above the composer.
import type { DesktopApplication } from "@tidewell/types";
import type { DesktopBridge } from "../host/bridge.ts";
import type { Store } from "../model/state.ts";
import { reason } from "../server/values.ts";

export class FileActions {
  readonly #desktop: Pick<DesktopBridge, "invokeDesktop">;
  readonly #store: Store;

  constructor(desktop: Pick<DesktopBridge, "invokeDesktop">, store: Store) {
    this.#desktop = desktop;
    this.#store = store;
  }

  /**
   * The desktop reports a refusal in its answer, not by failing, so the error text is handed on as
   * the problem.
   */
  open(name: string): Promise<void> {
    return this.#attempt(async (folder) => {
      const opened = await this.#desktop.invokeDesktop("__openFileInWorkspace", folder, pathOf(folder, name));
      return opened.ok ? undefined : opened.error;
    });
  }

  showInFolder(name: string): Promise<void> {
    return this.#attempt((folder) => this.#desktop.invokeDesktop("__revealItemInDir", pathOf(folder, name)));
  }

  openWith(name: string, { appPath }: DesktopApplication): Promise<void> {
    return this.#attempt((folder) =>
      this.#desktop.invokeDesktop("__openWithApp", pathOf(folder, name), appPath, folder),
    );
  }

  /**
   * Goes past `#attempt`: a failed request gives an empty list, which the menu shows as no
   * programs, and no notice appears.
   */
  applications(name: string): Promise<DesktopApplication[]> {
    return this.#desktop.invokeDesktop("__getApplicationsForFile", name).catch(() => []);
  }

  /** Runs `act`, which returns what went wrong, if anything. */
  async #attempt(act: (folder: string) => Promise<string | undefined>): Promise<void> {
    const { workspaces, workspaceId } = this.#store.get();
    const { path = "", isRemote } = workspaces.find(({ id }) => id === workspaceId) ?? {};
    // For a remote workspace `act` never runs, since its path means nothing on this computer's
    // disk. A rejected call becomes text here, so callers needn't catch it.
    const problem = isRemote ? "This file is on another computer." : await act(path).catch(reason);
    // Success also clears whatever notice stood there before.
    this.#store.set({ notice: problem ? { tone: "error", text: problem } : undefined });
  }
}

/**
 * Leaves names that start from a root or the home as they are, such as "C:\a.md" or "~/a.md". With
 * the folder "/home/me/app", "src/main.ts" becomes "/home/me/app/src/main.ts".
 */
function pathOf(folder: string, name: string): string {
  return /^([a-z]:|~|\$HOME)?[\\/]/i.test(name) ? name : `${folder}/${name}`;
}
