// Fills the page while there is no workspace to show: offers the way to get one, or tells why there is none.
import type { ComponentChildren } from "preact";
import { useState } from "preact/hooks";
import { StartRemedies } from "../cards/start-remedies.tsx";
import type { DesktopBridge } from "../host/bridge.ts";
import type { State, Store } from "../model/state.ts";
import type { Workbench } from "../model/workbench.ts";
import { FolderForm } from "./folder-form.tsx";

interface Props {
  appName: string;
  state: State;
  store: Store;
  workbench: Workbench;
  desktop: DesktopBridge | undefined;
}

/**
 * Chooses the panel by `phase.name` alone. Only the failure panel uses `store` and `desktop`;
 * without a desktop bridge it offers no remedies.
 */
export function Welcome({ appName, state: { phase, isOwner }, store, workbench, desktop }: Props) {
  switch (phase.name) {
    case "no-folder":
      return (
        <Panel title={`Welcome to ${appName}`}>
          <p>
            Choose a folder, and the agent works in it with you. It changes files and runs commands there
            without asking, unless you tell it to ask.
          </p>
          {workbench.workspaces.canPickFolder || isOwner ? (
            <FolderForm workbench={workbench} />
          ) : (
            <p class="quiet-text">This server has no workspace yet. Its owner can add one.</p>
          )}
        </Panel>
      );
    case "needs-token":
      return (
        <Panel title="Sign in">
          {phase.wasRefused ? (
            <p class="failure" role="alert">
              The server doesn't accept this token. Reload the page, or enter another one.
            </p>
          ) : (
            <p>Enter an access token of this server.</p>
          )}
          <TokenForm workbench={workbench} />
        </Panel>
      );
    // Both phases carry a `reason`, so they share this panel. The result of `restart` is not
    // awaited: the panel changes only when a new phase arrives in the state.
    case "failed":
    case "lost":
      return (
        <Panel title={`${appName} could not start`}>
          <StartFailure reason={phase.reason} />
          <div class="buttons">
            <button type="button" class="primary" onClick={() => void workbench.connection.restart()}>
              Try again
            </button>
            {workbench.workspaces.canPickFolder && <FolderForm workbench={workbench} />}
            {desktop && <StartRemedies desktop={desktop} store={store} workbench={workbench} />}
          </div>
        </Panel>
      );
    // Every phase without a case of its own lands here, so a newly added phase shows as starting
    // until it gets one.
    default:
      return (
        <div class="welcome starting" role="status">
          <span class="working-dot" aria-hidden="true" /> Starting
        </div>
      );
  }
}

/** Shows why the start has failed. The engine's own output stands below the first line. */
function StartFailure({ reason }: { reason: string }) {
  // "Port in use\nline 2\nline 3" gives the first line as the alert and two lines of output. A
  // reason of one line leaves `output` empty, and the details disappear. `split` returns at least
  // one part here, even for an empty reason, so the default only satisfies the type checker.
  const [first = "", ...output] = reason.split("\n");
  return (
    <>
      <p class="failure" role="alert">
        {first}
      </p>
      {output.length > 0 && (
        <details class="checks">
          <summary>What it wrote</summary>
          <pre>{output.join("\n")}</pre>
        </details>
      )}
    </>
  );
}

function Panel({ title, children }: { title: string; children: ComponentChildren }) {
  return (
    <main class="welcome">
      <h1>{title}</h1>
      {children}
    </main>
  );
}

/**
 * The typed token lives only in this component's state until it is submitted, so unmounting the
 * form drops it.
 */
function TokenForm({ workbench }: { workbench: Workbench }) {
  const [token, setToken] = useState("");
  return (
    <form
      class="line-form"
      onSubmit={(event) => {
        // Without this, the browser would submit the form itself and load the page anew.
        event.preventDefault();
        // Surrounding spaces are cut off, so " abc " signs in as "abc". A token of spaces only
        // does nothing, by the same condition that disables the button.
        if (token.trim()) workbench.connection.signIn(token.trim());
      }}
    >
      <input
        type="password"
        value={token}
        onInput={(event) => setToken(event.currentTarget.value)}
        aria-label="Access token"
        autocomplete="off"
      />
      <button type="submit" class="primary" disabled={!token.trim()}>
        Sign in
      </button>
    </form>
  );
}
