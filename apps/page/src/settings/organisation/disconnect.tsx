// Lets the person leave an organisation whose link has set up this app.
import { showBrand } from "../../model/brand.ts";
import type { SettingsNeeds } from "../entry.ts";
import { Confirm, Group, Problem } from "../parts.tsx";
import { useTask } from "../tasks.ts";
import { signOut } from "./membership.ts";
import { requireSignIn } from "./required-sign-in.ts";

/**
 * `done` runs once the sign-out has settled, even if it failed. It may be left out, as the gate
 * does.
 */
export function Disconnect({ needs, done }: { needs: SettingsNeeds; done?: () => Promise<void> }) {
  const { desktop, server, store } = needs;
  const { isLinked, linkedHost } = store.get();
  const task = useTask();
  // A sign-out that succeeds has already called `requireSignIn`; the `finally` repeats it for one
  // that failed before getting there. As `finally` passes a rejection on, the task still learns of
  // the failure.
  const disconnect = () =>
    task.run(async () => {
      if (!desktop) return;
      // If this rejects, the task ends here: the person stays signed in and `done` isn't called.
      await desktop.invokeDesktop("clearDesktopBootstrapConfig");
      await showBrand(desktop);
      // Go on if the sign-out fails, as nobody has to sign in any more.
      await signOut(needs)
        .finally(() => requireSignIn(needs))
        .finally(done);
    });
  // The problem line stands outside the condition, so it can still show a failure when the group
  // is gone.
  return (
    <>
      {isLinked && (
        <Group
          title="This app belongs to an organisation"
          hint={`${linkedHost} has set it up. Disconnected, it has its own name and icon again, and nobody has to sign in. You are signed out with it; workspaces and conversations stay.`}
        >
          <div class="buttons">
            <Confirm
              label="Disconnect"
              sure="Disconnect this app"
              isDisabled={task.isBusy}
              act={() => void disconnect()}
            />
          </div>
        </Group>
      )}
      <Problem of={task} server={server} />
    </>
  );
}
