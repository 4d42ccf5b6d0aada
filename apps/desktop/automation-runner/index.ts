// Automations of the organisation that run on this computer.

import { envNumber } from "@tidewell/base/env.ts";
import { withoutTrailingSlashes } from "@tidewell/base/values.ts";
import { buildSettings } from "@tidewell/types";
import type { RuntimeManager, WorkspaceStore } from "../app/components.ts";
import type { CommandHandlers } from "../bridge/command-table.ts";
import type { RuntimeBoot } from "../server/boot.ts";
import type { Desk } from "../shell/index.ts";
import { renewModels } from "./coming-models.ts";
import { createDesktopAutomationRunner, type DesktopAutomationRunner } from "./runner.ts";

export interface AutomationNeeds {
  workspaceStore: Pick<WorkspaceStore, "readDesktopBootstrapConfigSync">;
  runtimeManager: Pick<RuntimeManager, "tidewellServerInfo">;
  runtimeBoot: Pick<RuntimeBoot, "ensureRuntimeBootstrap">;
  desk: Pick<Desk, "on">;
  /** Tells the page of an event. Without a page, the event is dropped. */
  tellPage(name: string): void;
}

export interface Automations extends Pick<DesktopAutomationRunner, "stop"> {
  commands: CommandHandlers<"automationRunnerConfigure" | "automationRunnerActivity">;
}

export function createAutomations(needs: AutomationNeeds): Automations {
  const { workspaceStore, runtimeManager, runtimeBoot, desk, tellPage } = needs;
  const log = (line: string) => console.log(`[automation-runner] ${line}`);
  // Asked anew on each call, since both uses below need the server's present address and tokens.
  // The owner's token steps in only if the client token is null or undefined. If both are missing,
  // `renewModels` returns false without asking anything.
  const findServer = async () => {
    const { baseUrl, clientToken, ownerToken, hostToken } = await runtimeManager.tidewellServerInfo();
    return { baseUrl, token: clientToken ?? ownerToken, hostToken };
  };
  const runner = createDesktopAutomationRunner({
    legacyBaseUrls: legacyBaseUrls(workspaceStore),
    async getLocalRuntime() {
      // Work may come while the app is still starting.
      await runtimeBoot.ensureRuntimeBootstrap();
      const runtime = await findServer();
      // The result is not needed: false only says that there is nothing to wait for, and the work
      // goes on either way. The wait can hold back the runtime for up to a minute while models are
      // still arriving.
      await renewModels(runtime);
      return runtime;
    },
    // `wasRefused` repeats the sync even if the last one is under 15 seconds old, as that one may
    // have brought the refused key. The boolean is passed on, because a run tries again only after
    // true.
    renewKeys: async () => renewModels(await findServer(), { wasRefused: true }),
    heartbeatIntervalMs: envNumber("TIDEWELL_AUTOMATION_HEARTBEAT_MS", 10_000),
    log,
    onCredentialRejected: () => tellPage("tidewell:automation-runner:credential-rejected"),
    onActivity: () => tellPage("tidewell:automation-runner:activity"),
  });
  for (const event of ["resume", "unlock-screen"] as const) {
    desk.on(event, () => {
      if (runner.wake().polled) log(`polling for work after ${event}`);
    });
  }
  return {
    stop: () => runner.stop(),
    commands: {
      // A missing configuration becomes null, so the runner never has to tell undefined from null.
      automationRunnerConfigure: (_, configuration) => runner.configure(configuration ?? null),
      automationRunnerActivity: () => runner.activity(),
    },
  };
}

/** Addresses that older credentials may be sent to: this computer's organisation, and the hosted service. */
function legacyBaseUrls(store: AutomationNeeds["workspaceStore"]): (string | undefined)[] {
  // Read once, while the runner is being created, so a bootstrap configuration that changes later
  // has no effect on this list. It matters only for version 1 credentials, which name no address
  // themselves.
  const { apiBaseUrl, baseUrl } = store.readDesktopBootstrapConfigSync();
  const belowWebApp = [baseUrl, buildSettings().cloud.webApp].map(
    (address) => `${withoutTrailingSlashes(address)}/api/orvik`,
  );
  return [apiBaseUrl, baseUrl, ...belowWebApp];
}
