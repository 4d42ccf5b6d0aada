// What the page shows of the organisation's Automations.
import type { State, Store } from "../model/state.ts";
import type { Workbench } from "../model/workbench.ts";
import { Icon } from "./icons.tsx";

/** In the sidebar, whatever workspace it runs in. */
export function RunningAutomation({ state, workbench }: { state: State; workbench: Workbench }) {
  const { running } = state.automations;
  if (!running) return null;
  return (
    <p class="automation" role="status">
      <span class="working-dot" aria-hidden="true" />
      <span class="title" dir="auto" title={running.name}>
        Running: {running.name}
      </span>
      <button type="button" onClick={() => void workbench.conversations.stopAutomation()}>
        Stop
      </button>
    </p>
  );
}

export function AutomationSignIn({ state: { automations }, store }: { state: State; store: Store }) {
  if (!automations.needsSignIn) return null;
  const dismiss = () => store.set({ automations: { ...automations, needsSignIn: false } });
  return (
    <p class="notice notice-error">
      <span>
        Automations don't run on this computer any more, because their sign-in isn't accepted. Ask your
        organisation for a new document, and sign in with that.
      </span>
      <button type="button" aria-label="Dismiss" onClick={dismiss}>
        <Icon name="cross" />
      </button>
    </p>
  );
}
