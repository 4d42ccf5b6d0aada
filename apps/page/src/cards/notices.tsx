// Notices above the composer: trouble with the engine, a failure, an organisation's link.
import type { DesktopBridge } from "../host/bridge.ts";
import type { ConnectLinks } from "../model/connect-links.ts";
import type { ConnectOffer, Phase, State, Store } from "../model/state.ts";
import type { Workbench } from "../model/workbench.ts";
import { AutomationProblems } from "./automations.tsx";
import { Card } from "./card.tsx";
import { afterReturn } from "./focus.ts";
import { Icon } from "./icons.tsx";
import { plainText } from "./plain-text.ts";
import { StartRemedies } from "./start-remedies.tsx";
import { NewerVersion } from "./versions.tsx";

interface Props {
  state: State;
  store: Store;
  workbench: Workbench;
  links: ConnectLinks | undefined;
  desktop: DesktopBridge | undefined;
}

export function Notices({ state, store, workbench, links, desktop }: Props) {
  const { phase, notice, offers } = state;
  return (
    <div class="notices" aria-live="polite">
      {links && offers.map((offer) => <OfferCard key={offer.link} offer={offer} links={links} />)}
      <AutomationProblems state={state} store={store} />
      <EngineNotice phase={phase} store={store} workbench={workbench} desktop={desktop} />
      {/* Not while the settings are open: they have a page for versions, and a notice would make it move. */}
      {desktop && state.settings === undefined && (
        <NewerVersion desktop={desktop} state={state} store={store} />
      )}
      {state.isForgetful && (
        <p class="notice notice-error">
          What you write here would be lost if the app closed now. The disk may be full: make room.
        </p>
      )}
      {notice && (
        <p class={`notice notice-${notice.tone}`}>
          <span>{plainText(notice.text)}</span>
          <button
            type="button"
            aria-label="Dismiss"
            // Another notice may have come by then, which nobody has read.
            onClick={afterReturn(() => store.get().notice === notice && store.set({ notice: undefined }))}
          >
            <Icon name="cross" />
          </button>
        </p>
      )}
    </div>
  );
}

type EngineProps = Pick<Props, "store" | "workbench" | "desktop"> & { phase: Phase };

function EngineNotice({ phase, store, workbench, desktop }: EngineProps) {
  if (phase.name === "starting") {
    return (
      <p class="notice">
        <span class="working-dot" aria-hidden="true" />{" "}
        <span>{phase.isEngine ? "The engine is starting" : "Getting ready"}</span>
      </p>
    );
  }
  if (phase.name !== "lost" && phase.name !== "failed") return null;
  const [reason = ""] = phase.reason.split("\n");
  const needsRestart = phase.name === "failed" && phase.needsRestart;
  return (
    <p class="notice notice-error">
      <span>
        {reason.replace(/[^.!?]$/, "$&.")}
        {!needsRestart && " Trying again."}
      </span>
      {/* Put the remedies before the "Restart" button, which is there at once and must stay in its place. */}
      {needsRestart && desktop && <StartRemedies desktop={desktop} store={store} workbench={workbench} />}
      {/* No restart for a workspace on another computer: it would end the work here, and mend nothing there. */}
      {workbench.connection.canRestart && !phase.isElsewhere && (
        <button type="button" onClick={afterReturn(() => workbench.connection.restart())}>
          Restart
        </button>
      )}
    </p>
  );
}

function OfferCard({ offer, links }: { offer: ConnectOffer; links: ConnectLinks }) {
  const { organisation, addresses, requiresSignIn } = offer;
  return (
    <Card
      title={`Connect to ${organisation}?`}
      text="A link asks to set up this app for the organisation at:"
      details={addresses}
      body={requiresSignIn && <p>After that you have to sign in there before you can go on working.</p>}
    >
      <button type="button" class="primary" onClick={afterReturn(() => links.accept(offer))}>
        Connect
      </button>
      <button type="button" onClick={afterReturn(() => links.decline(offer))}>
        Not now
      </button>
    </Card>
  );
}
