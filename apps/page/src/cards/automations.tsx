// Shows the state of the organisation's Automations.
import type { ComponentChildren } from "preact";
import type { State, Store } from "../model/state.ts";
import type { Workbench } from "../model/workbench.ts";
import { serverText } from "../server/words.ts";
import { Icon } from "./icons.tsx";
import { plainText } from "./plain-text.ts";

/** Stands in the sidebar, whatever workspace the Automation runs in. */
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

/** Tells what keeps Automations from running here. */
export function AutomationProblems({ state: { automations }, store }: { state: State; store: Store }) {
  const { unbegun, needsSignIn } = automations;
  const dismiss = (seen: Partial<State["automations"]>) => () =>
    store.set({ automations: { ...automations, ...seen } });
  return (
    <>
      {needsSignIn && (
        <Problem dismiss={dismiss({ needsSignIn: false })}>
          Automations don't run on this computer any more, because their sign-in isn't accepted. Ask your
          organisation for a new document, and sign in with that.
        </Problem>
      )}
      {unbegun && (
        <Problem dismiss={dismiss({ unbegun: null })}>
          The Automation "{plainText(unbegun.name)}" could not begin. {serverText("", unbegun.reason)}
        </Problem>
      )}
    </>
  );
}

function Problem({ dismiss, children }: { dismiss: () => void; children: ComponentChildren }) {
  return (
    <p class="notice notice-error">
      <span>{children}</span>
      <button type="button" aria-label="Dismiss" onClick={dismiss}>
        <Icon name="cross" />
      </button>
    </p>
  );
}
