// Shows the state of the organisation's Automations.
import { type ComponentChildren, Fragment } from "preact";
import type { State, Store } from "../model/state.ts";
import type { Workbench } from "../model/workbench.ts";
import { serverText } from "../server/words.ts";
import { afterReturn } from "./focus.ts";
import { Icon } from "./icons.tsx";
import { plainText } from "./plain-text.ts";

/** Stands in the sidebar, whatever workspace the Automation runs in. */
export function RunningAutomation({ state, workbench }: { state: State; workbench: Workbench }) {
  const { running } = state.automations;
  // Draws nothing while no Automation runs. The Stop button vanishes with the run it stops, so its
  // click goes through `afterReturn`, which moves the focus away first when a key pressed it.
  if (!running) return null;
  return (
    <p class="automation" role="status">
      <span class="working-dot" aria-hidden="true" />
      <span class="title" dir="auto" title={running.name}>
        Running: {running.name}
      </span>
      <button type="button" onClick={afterReturn(() => workbench.conversations.stopAutomation())}>
        Stop
      </button>
    </p>
  );
}

/** Tells what keeps Automations from running here. */
export function AutomationProblems({ state, store }: { state: State; store: Store }) {
  const { automations, signIn } = state;
  const { failed, needsSignIn } = automations;
  // Called twice: while drawing, with the fields to reset, and on the click, with nothing. The
  // inner call reads the store again, so an Automation that has started since the drawing stays in
  // `running`. `seen` is spread last to win over the old values, and the other fields must be
  // copied along, as `automations` is set as a whole.
  const dismiss = (seen: Partial<State["automations"]>) => () =>
    store.set({ automations: { ...store.get().automations, ...seen } });
  // The two notices are independent: both can stand here at once, and dismissing one leaves the
  // other.
  return (
    <>
      {/* Not where the page itself asks for a sign-in: no settings can be opened there. */}
      {needsSignIn && signIn !== "needed" && (
        <Problem dismiss={dismiss({ needsSignIn: false })}>
          Automations don't run on this computer any more, because their sign-in isn't accepted or was
          forgotten. Sign in again under "Organisation" in the settings. If this notice stays, ask your
          organisation for a new document.
        </Problem>
      )}
      {failed.length > 0 && (
        <Problem dismiss={dismiss({ failed: [] })}>
          {failed.map(({ runId, name, reason }) => (
            <Fragment key={runId}>
              The Automation "{plainText(name)}" could not be done. {serverText("", reason)}
              <br />
            </Fragment>
          ))}
        </Problem>
      )}
    </>
  );
}

/**
 * The dismissal removes the very button that was pressed. A mouse click dismisses at once. A press
 * by key has `detail` 0, so the focus goes to the composer first and the notice goes 100 ms later,
 * or sooner if Enter is pressed.
 */
function Problem({ dismiss, children }: { dismiss: () => void; children: ComponentChildren }) {
  return (
    <p class="notice notice-error">
      <span>{children}</span>
      <button type="button" aria-label="Dismiss" onClick={afterReturn(dismiss)}>
        <Icon name="cross" />
      </button>
    </p>
  );
}
