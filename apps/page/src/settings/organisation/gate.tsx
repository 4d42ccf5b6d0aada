// Takes the place of the page while the organisation requires a sign-in.

import { Notices } from "../../cards/notices.tsx";
import type { State } from "../../model/state.ts";
import type { SettingsNeeds } from "../entry.ts";
import { Disconnect } from "./disconnect.tsx";
import { type HandOver, recallOrganisation } from "./hand-over.ts";
import { signIn } from "./membership.ts";
import { SignInForms } from "./sign-in.tsx";
import { SignOut } from "./sign-out.tsx";

export function SignInGate({ state, needs }: { state: State; needs: SettingsNeeds }) {
  const { appName, store, workbench, links, memory } = needs;
  // If the sign-in itself fails, the rejection goes on to the form that called this. Only what
  // couldn't be set up afterwards comes back as a list.
  const enter = async (handOver: HandOver) => {
    // Clear the notice of an earlier attempt, or it would still stand there during this one.
    store.set({ notice: undefined });
    const problems = await signIn(needs, handOver);
    // `signIn` marks the sign-in as fine in the store before the tools have arrived, so the
    // problems go to the store, which doesn't depend on this component still being shown. Two
    // problems become one text with a space between them.
    if (problems.length > 0) store.set({ notice: { tone: "error", text: problems.join(" ") } });
  };
  return (
    <main class="gate">
      <div class="settings-column">
        <header>
          <h1>Sign in to your organisation</h1>
        </header>
        <p class="hint">It wants everybody to sign in before they work with {appName}.</p>
        <Notices state={state} store={store} workbench={workbench} links={links} desktop={needs.desktop} />
        <SignInForms needs={needs} enter={enter} />
        {recallOrganisation(memory) && <SignOut needs={needs} done={async () => {}} />}
        <Disconnect needs={needs} />
      </div>
    </main>
  );
}
