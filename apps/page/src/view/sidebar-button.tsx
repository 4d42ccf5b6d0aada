// Shows and hides the sidebar. While the sidebar is hidden, the button tells of conversations that wait for the person.
import { Icon } from "../cards/icons.tsx";
import { needingElsewhere } from "../model/requests.ts";
import type { State } from "../model/state.ts";
import { Badge } from "./badge.tsx";

interface Props {
  state: State;
  isHidden: boolean;
  toggle: () => void;
}

export function SidebarButton({ state, isHidden, toggle }: Props) {
  const isNeeded = isHidden && needingElsewhere(state).length > 0;
  return (
    <button
      type="button"
      class="plain"
      aria-label={isNeeded ? "Another conversation needs you. Show the sidebar" : "Show or hide the sidebar"}
      onClick={toggle}
    >
      <Icon name="sidebar" />
      <Badge kind={isNeeded ? "waiting" : undefined} />
    </button>
  );
}
