// Adds a launcher to a Linux desktop, for an app that is a single file.
import type { DesktopIntegrationResult, DesktopIntegrationStatus } from "@tidewell/types";
import type { DesktopBridge } from "../../host/bridge.ts";
import type { Entry, EntryProps, SettingsNeeds } from "../entry.ts";
import { Confirm, Group, Item, Items, Problem, Read } from "../parts.tsx";
import { useAnswer, useTask } from "../tasks.ts";

function DesktopIntegration({ needs }: EntryProps) {
  return needs.desktop ? <Launcher needs={needs} desktop={needs.desktop} /> : null;
}

function Launcher({ needs: { server, appName }, desktop }: { needs: SettingsNeeds; desktop: DesktopBridge }) {
  const status = useAnswer(() => desktop.invokeDesktop("desktopIntegrationStatus"));
  const task = useTask();
  const run = (act: () => Promise<DesktopIntegrationResult>) =>
    task.run(async () => {
      const result = await act();
      await status.reload();
      if (!result.ok) throw new Error(result.error);
    });
  const install = () =>
    run(() => desktop.invokeDesktop("desktopIntegrationInstall", { useExternalLauncher: true }));
  const remove = () => run(() => desktop.invokeDesktop("desktopIntegrationRemove"));
  return (
    <Group hint="With it, your desktop lists the app, and links that lead back from a sign-in open it.">
      <Read answer={status} server={server}>
        {(found) => {
          const [state, action] = describe(found);
          return (
            <Items empty="">
              <Item
                name={`${appName} among your applications`}
                detail={found.desktopEntryPath ?? undefined}
                state={state}
              >
                {action && (
                  <button type="button" disabled={task.isBusy} onClick={() => void install()}>
                    {action}
                  </button>
                )}
                {found.ownership === "tidewell" && (
                  <Confirm
                    label="Remove"
                    sure="Remove it"
                    isDisabled={task.isBusy}
                    act={() => void remove()}
                  />
                )}
              </Item>
            </Items>
          );
        }}
      </Read>
      <Problem of={task} server={server} />
    </Group>
  );
}

/** Returns the state in words, and the name of what can be done about it. */
function describe({ state, ownership }: DesktopIntegrationStatus): [state: string, action?: string] {
  if (state === "integrated") return ["There"];
  if (state === "managed_externally") return ["Made by another program"];
  if (state === "not_integrated") return ["Not there", "Add it"];
  return ownership === "external"
    ? ["Doesn't open links yet", "Open links with it"]
    : ["Out of date", "Repair it"];
}

export const desktopIntegrationEntry: Entry = {
  id: "desktop-integration",
  title: "AppImage desktop integration",
  isOfApp: true,
  isThere: async ({ desktop }) =>
    (await desktop?.invokeDesktop("desktopIntegrationStatus"))?.supported === true,
  View: DesktopIntegration,
};
