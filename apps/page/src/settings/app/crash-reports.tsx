// Sends reports of the app's own faults to its makers, while the person is signed in to an organisation.
import { recallJson } from "../../model/memory.ts";
import { isRecord, record, text } from "../../server/values.ts";
import type { Entry, EntryProps, SettingsNeeds } from "../entry.ts";
import { Group, Problem, Read } from "../parts.tsx";
import { useAnswer, useTask } from "../tasks.ts";

const CHOICE = "crash-reports";
const MEMBER = "crash-reports-member";

interface Member {
  userId: string;
  orgId: string;
}

/** Starts the reports, unless the person has said no or this build has none. */
export async function startCrashReports(needs: SettingsNeeds, member: Member): Promise<void> {
  needs.memory.keep(MEMBER, JSON.stringify(member));
  await apply(needs).catch(() => false);
}

export async function endCrashReports(needs: SettingsNeeds): Promise<void> {
  needs.memory.keep(MEMBER, "");
  await apply(needs).catch(() => false);
}

/** Applies the present choice. Returns whether the app can report at all. */
async function apply({ desktop, memory }: SettingsNeeds): Promise<boolean> {
  if (!desktop) return false;
  const { userId, orgId } = record(recallJson(memory, MEMBER));
  const isWanted = memory.recall(CHOICE) !== "off" && Boolean(text(userId) && text(orgId));
  const answer = isWanted
    ? await desktop.invokeDesktop("desktopCrashReportsSetSession", {
        userId: text(userId),
        orgId: text(orgId),
      })
    : await desktop.invokeDesktop("desktopCrashReportsClearSession");
  return isRecord(answer) && answer.enabled;
}

function CrashReports({ needs }: EntryProps) {
  const { memory, server } = needs;
  const isOn = useAnswer(async () => memory.recall(CHOICE) !== "off");
  const task = useTask(isOn.reload);
  const choose = (isWanted: boolean) =>
    task.run(async () => {
      memory.keep(CHOICE, isWanted ? "" : "off");
      await apply(needs);
    });
  return (
    <Group hint="When a part of the app fails, its makers hear what failed and in which version. Nothing of your conversations or files goes with it.">
      <Read answer={isOn} server={server}>
        {(isWanted) => (
          <label class="check">
            <input
              type="checkbox"
              checked={isWanted}
              disabled={task.isBusy}
              onChange={({ currentTarget }) => void choose(currentTarget.checked)}
            />
            Send crash reports
          </label>
        )}
      </Read>
      {!memory.recall(MEMBER) && (
        <p class="hint">They are only sent while you are signed in to an organisation.</p>
      )}
      <Problem of={task} server={server} />
    </Group>
  );
}

export const crashReportsEntry: Entry = {
  id: "crash-reports",
  title: "Crash reports",
  isOfApp: true,
  isThere: apply,
  View: CrashReports,
};
