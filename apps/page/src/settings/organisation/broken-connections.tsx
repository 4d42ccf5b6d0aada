// Lists connections of the organisation that the agent should have and can't use now.
import type { SettingsNeeds } from "../entry.ts";
import { Group, Item, Items, Problem } from "../parts.tsx";
import { useTask } from "../tasks.ts";
import type { BrokenConnection } from "./agent-side.ts";
import { recallOrganisation } from "./hand-over.ts";
import { openPeoplePage } from "./people-page.ts";

const HINT = "Connect it again at your organisation's page, or tell its administrator.";

/**
 * Rows stay listed even when no organisation is remembered; only their button is missing then, as
 * there is no address to open.
 */
export function BrokenConnections({ broken, needs }: { broken: BrokenConnection[]; needs: SettingsNeeds }) {
  // One task serves all rows: while a page is being opened, every button is disabled, and one line
  // under the list reports for all.
  const task = useTask();
  const organisation = recallOrganisation(needs.memory);
  // This return has to stay below the hook, which must run in every render, whether or not the
  // list is empty.
  if (broken.length === 0) return null;
  return (
    <Group title="Connections that don't work">
      <Items empty="">
        {broken.map(({ name, title, error }) => (
          <Item key={name} name={title} detail={`${error} ${HINT}`.trim()} state="Not connected" isBad>
            {organisation && (
              <button
                type="button"
                disabled={task.isBusy}
                onClick={() => void task.run(() => openPeoplePage(needs, organisation))}
              >
                Open the page
              </button>
            )}
          </Item>
        ))}
      </Items>
      <Problem of={task} server={needs.server} />
    </Group>
  );
}
