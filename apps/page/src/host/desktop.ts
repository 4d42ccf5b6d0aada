// The desktop app as the page's host.
import type { DesktopWorkspaceList } from "@tidewell/types";
import { reason } from "../server/values.ts";
import type { DesktopBridge } from "./bridge.ts";
import { type Host, NotRunning } from "./host.ts";

export function createDesktopHost(desktop: DesktopBridge): Host {
  /** The failure of the latest start. The app itself remembers only that of its first one. */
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
      const server = await desktop.invokeDesktop("tidewellServerInfo");
      const { running, baseUrl, ownerToken, clientToken, hostToken } = server;
      const token = ownerToken ?? clientToken;
      if (running && baseUrl && token) return { baseUrl, token, hostToken: hostToken ?? undefined };
      if (failure) throw new NotRunning(failure);
      if (!boot.ok) throw new NotRunning(boot.error);
      if (boot.skipped) return undefined;
      throw new Error("The local server has stopped.");
    },

    async pickFolder(near) {
      // Begin in the folder around `near`, or in the home. The slash at the end makes the dialog show what is inside.
      const start = near
        ? near.replace(/[^/\\]+[/\\]?$/, "")
        : `${await desktop.invokeDesktop("__homeDir")}/`;
      const options = { title: "Open a folder", defaultPath: start };
      const picked = await desktop.invokeDesktop("pickDirectory", options);
      return (typeof picked === "string" ? picked : picked?.[0]) || undefined;
    },

    async openFolder(folderPath) {
      const folder = { folderPath, mustExist: true, mayBeRefused: true };
      const list = await desktop.invokeDesktop("workspaceCreate", folder);
      if (!list) return undefined;
      const created = list.workspaces.find(({ id }) => id === list.selectedId);
      await start(created?.path ?? folderPath, list);
      return "";
    },

    pathOf: (file) => desktop.fileSystem.getPathForFile(file),

    async select({ path, isRemote }) {
      // Remember only folders of this computer, as the next start needs one.
      if (isRemote) return;
      const { workspaces } = await desktop.invokeDesktop("workspaceBootstrap");
      const chosen = workspaces.find((one) => one.workspaceType !== "remote" && one.path === path);
      if (!chosen) return;
      await desktop.invokeDesktop("workspaceSetSelected", chosen.id);
      await desktop.invokeDesktop("workspaceSetRuntimeActive", chosen.id);
    },

    async openLink(url) {
      const opened = await desktop.shell.openExternal(url);
      if (!opened.ok) throw new Error(opened.error);
    },

    leaveConversation: (id) => desktop.browser.closeSessionTabs(id),

    async notify(title, body) {
      await desktop.invokeDesktop("desktopNotificationShow", { title, body });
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
