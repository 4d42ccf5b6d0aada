// Shows the open workspace, and a menu of all of them.
import { useRef, useState } from "preact/hooks";
import { afterMenu, returnFirst } from "../cards/focus.ts";
import { Icon } from "../cards/icons.tsx";
import { SureButton } from "../cards/sure-button.tsx";
import type { State } from "../model/state.ts";
import type { Workbench } from "../model/workbench.ts";
import type { Workspace } from "../server/shapes.ts";
import { Badge } from "./badge.tsx";
import { FolderForm } from "./folder-form.tsx";
import { RemoteForm } from "./remote-form.tsx";

export function WorkspacePicker({ state, workbench }: { state: State; workbench: Workbench }) {
  const menu = useRef<HTMLDivElement>(null);
  const { workspaces, workspaceId, isOwner, elsewhere } = state;
  const current = workspaces.find(({ id }) => id === workspaceId);
  const leave = () => returnFirst(() => menu.current?.hidePopover());
  const isNeeded = [...elsewhere.values()].includes("waiting");
  return (
    <>
      <button type="button" class="workspace" popovertarget="workspaces" title={current && placeOf(current)}>
        <Icon name="folder" />
        <span class="title">{current?.name}</span>
        {isNeeded && <span class="call" role="img" aria-label="The agent needs you in another workspace" />}
        <Icon name="down" />
      </button>
      <div id="workspaces" class="menu" popover="auto" ref={menu}>
        {workspaces.map((workspace) => (
          <div class="menu-row" key={workspace.id}>
            <button
              type="button"
              aria-current={workspace.id === workspaceId ? "true" : undefined}
              // Also select the shown workspace: a folder that was refused then asks again.
              onClick={afterMenu(menu, () => workbench.workspaces.select(workspace.id))}
            >
              <span class="title">{workspace.name}</span>
              <Badge kind={elsewhere.get(workspace.id)} />
              <span class="path">{placeOf(workspace)}</span>
            </button>
            {isOwner && <RemoveButton workspace={workspace} workbench={workbench} />}
          </div>
        ))}
        {isOwner && <RemoteForm workbench={workbench} onDone={leave} />}
        {/* The app offers this even without a server, as the only workspace may be gone. */}
        {(workbench.workspaces.canPickFolder || isOwner) && (
          <FolderForm workbench={workbench} onDone={leave} />
        )}
      </div>
    </>
  );
}

/** Names the computer too, as folders on several computers may have the same path. */
function placeOf({ computer, path }: Workspace): string {
  return [computer, path].filter(Boolean).join(" · ");
}

/** Asks once more in its own place. The folder itself is never touched. */
function RemoveButton({ workspace, workbench }: { workspace: Workspace; workbench: Workbench }) {
  const [isSure, setSure] = useState(false);
  if (isSure) {
    return (
      <SureButton
        label="Take from the list"
        title="The folder stays as it is"
        class="sure"
        act={() => void workbench.workspaces.remove(workspace.id)}
        leave={() => setSure(false)}
      />
    );
  }
  return (
    <button
      type="button"
      class="more"
      aria-label={`Take ${workspace.name} from the list`}
      title="Take from the list"
      onClick={() => setSure(true)}
    >
      <Icon name="cross" />
    </button>
  );
}
