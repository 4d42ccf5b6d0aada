// Sign-ins of the person's own browser in the built-in one.
//
//   login-sync.ts       what can be asked for: set up, pause, take back
//   enrolment.ts        the chosen profile and sites, and the order of all work on them
//   read-source.ts      one read of a profile, from a copy (`snapshot.ts`)
//   managed-cookies.ts  the copies in the built-in browser
//   copies.ts           digests of the copied values, which tell what has changed since
import { ensurePlainObject } from "@tidewell/base/values.ts";
import type { Bridge, Desk } from "../../shell/index.ts";
import { askForConsent } from "./consent.ts";
import { LoginEvaluation } from "./evaluation.ts";
import { type BrowserLoginSyncOptions, createBrowserLoginSync } from "./login-sync.ts";
import { removeLeftSnapshots } from "./snapshot.ts";

export interface BrowserLoginNeeds
  extends Pick<BrowserLoginSyncOptions, "statePath" | "initialPolicyAllowed" | "getSession"> {
  desk: Pick<Desk, "messageBox">;
  /** For trials: nobody is asked, and the page can make profiles of its own. */
  isEvaluation: boolean;
}

export interface BrowserLogins {
  /** Prepares the page of a new main window, before that page is loaded. */
  registerIpc(bridge: Pick<Bridge, "handle">): void;
  shutdown(): void;
}

export function createBrowserLogins({ desk, isEvaluation, ...options }: BrowserLoginNeeds): BrowserLogins {
  removeLeftSnapshots().catch((error) =>
    console.warn("[browser-logins] old copies could not be removed", error),
  );
  const sync = createBrowserLoginSync({
    ...options,
    confirmUserAction: async (confirmation) => isEvaluation || askForConsent(desk, confirmation),
  });
  const evaluation = isEvaluation ? new LoginEvaluation(sync.sources) : undefined;
  const requests: Record<string, (argument: unknown) => unknown> = {
    // The page can only withdraw the permission, never give it.
    disableForManagedContext: () => sync.setPolicyAllowed(false),
    sources: () => sync.listSources(),
    preview: (request) => sync.preview(ensurePlainObject(request)),
    configure: (request) => sync.configure(ensurePlainObject(request)),
    state: () => sync.getState(),
    syncNow: () => sync.syncNow(),
    pause: () => sync.pause(),
    resume: () => sync.resume(),
    stopSite: (site) => sync.stopSite(site),
    disconnect: (request) => sync.disconnect(ensurePlainObject(request)),
    signedInSites: () => sync.listSignedInSites(),
    forgetSite: (site) => sync.forgetSite(site),
    forgetAll: () => sync.forgetAll(),
    ...(evaluation && {
      writeTestStore: (request) => evaluation.writeTestStore(ensurePlainObject(request)),
      testWitnessUrl: () => evaluation.testWitnessUrl(),
    }),
  };
  return {
    registerIpc(bridge) {
      for (const [name, answer] of Object.entries(requests)) {
        bridge.handle(`tidewell:browserLogins:${name}`, (_, argument) => answer(argument));
      }
    },
    shutdown() {
      sync.shutdown();
      evaluation?.close();
    },
  };
}
