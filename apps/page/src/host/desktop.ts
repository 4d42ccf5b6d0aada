// The desktop app as the page's host.
import type { DesktopWorkspaceList } from "@tidewell/types";
import { reason } from "../server/values.ts";
import type { DesktopBridge } from "./bridge.ts";
import type { Host } from "./host.ts";

export function createDesktopHost(desktop: DesktopBridge): Host {
  /** Why the last start by hand failed; the app itself remembers only its own first one. */
  let failure: string | undefined;
  const start = async (path: string, { workspaces }: DesktopWorkspaceList) => {
    const others = workspaces.filter((one) => one.workspaceType !== "remote").map((one) => one.path);
    const workspacePaths = [...new Set([path, ...others])].filter(Boolean);
    failure = undefined;
    try {
      await desktop.invokeDesktop("engineStart", path, { runtime: "direct", workspacePaths });
    } catch (error) {
      failure = reason(error);
      throw error;
    }
  };
  return {
    appName: desktop.meta.distribution?.appName ?? "Velmora",

    async connect() {
      // Waits for the start that the app began before it opened this window.
      const boot = await desktop.invokeDesktop("runtimeBootstrap");
      const { running, baseUrl, ownerToken, clientToken } = await desktop.invokeDesktop("tidewellServerInfo");
      const token = ownerToken ?? clientToken;
      if (running && baseUrl && token) return { baseUrl, token };
      if (failure) throw new Error(failure);
      if (!boot.ok) throw new Error(boot.error);
      if (boot.skipped) return undefined;
      throw new Error("The local server has stopped.");
    },

    async pickFolder() {
      const picked = await desktop.invokeDesktop("pickDirectory", { title: "Open a folder" });
      return (typeof picked === "string" ? picked : picked?.[0]) || undefined;
    },

    async openFolder(folderPath) {
      const list = await desktop.invokeDesktop("workspaceCreate", { folderPath });
      const created = list.workspaces.find(({ id }) => id === list.selectedId);
      await start(created?.path ?? folderPath, list);
      return undefined;
    },

    async select({ path }) {
      const { workspaces } = await desktop.invokeDesktop("workspaceBootstrap");
      const chosen = workspaces.find((one) => one.path === path);
      if (!chosen) return;
      await desktop.invokeDesktop("workspaceSetSelected", chosen.id);
      await desktop.invokeDesktop("workspaceSetRuntimeActive", chosen.id);
    },

    async restart() {
      const { running } = await desktop.invokeDesktop("tidewellServerInfo");
      if (running) return void (await desktop.invokeDesktop("engineRestart"));
      const list = await desktop.invokeDesktop("workspaceBootstrap");
      const selected = list.workspaces.find(({ id }) => id === list.selectedId) ?? list.workspaces[0];
      if (selected) await start(selected.path, list);
    },
  };
}
