/*
 * Offers the sign-out behind a confirmation. `done` runs whether signOut succeeds or fails, and
 * the task ends only after it, so the button stays disabled until then.
 */
import type { SettingsNeeds } from "../entry.ts";
import { Confirm, Problem } from "../parts.tsx";
import { useTask } from "../tasks.ts";
import { signOut } from "./membership.ts";

export function SignOut({ needs, done }: { needs: SettingsNeeds; done: () => Promise<void> }) {
  const task = useTask();
  const act = () => task.run(() => signOut(needs).finally(done));
  return (
    <>
      <div class="buttons">
        <Confirm
          label="Sign out"
          sure="Sign out everywhere here"
          isDisabled={task.isBusy}
          act={() => void act()}
        />
      </div>
      <Problem of={task} server={needs.server} />
    </>
  );
}
