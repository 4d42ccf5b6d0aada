// Keeps an installed copy of the app up to date, and finds the way back from a bad version.
import { KeyedChain } from "@tidewell/base/keyed-chain.ts";
import type { Bridge } from "../shell/index.ts";
import { Recovery, type RecoveryOptions } from "./recovery.ts";
import { Updater, type UpdaterOptions } from "./updater.ts";

export type { Flavor, UpdatedApp } from "./channels.ts";

export type UpdatesOptions = Omit<UpdaterOptions, "keepCurrentRelease"> & Omit<RecoveryOptions, "updater">;

export function createUpdates(options: UpdatesOptions) {
  const updater: Updater = new Updater({
    ...options,
    keepCurrentRelease: () => recovery.keepCurrentRelease(),
  });
  const recovery = new Recovery({ ...options, updater });
  /** Whatever touches what is downloaded or installed, one after another. */
  const operations = new KeyedChain<"update">();
  const queued = <T>(work: () => Promise<T>) => operations.run("update", work);
  return {
    ensureUpdateClient: () => updater.ensureClient(),
    requests(bridge: Pick<Bridge, "handle">): void {
      bridge.handle("tidewell:updater:getChannel", () => queued(() => updater.getChannel()));
      bridge.handle("tidewell:updater:setChannel", (_, channel) => queued(() => updater.setChannel(channel)));
      bridge.handle("tidewell:updater:check", (_, channel, target, choice) =>
        queued(() => updater.check(channel, target, choice)),
      );
      bridge.handle("tidewell:updater:download", () => queued(() => updater.download()));
      bridge.handle("tidewell:updater:installAndRestart", () => queued(() => updater.installAndRestart()));
      bridge.handle("tidewell:recovery:recordHealthy", () => recovery.recordHealthy());
      bridge.handle("tidewell:recovery:list", (_, policy) => recovery.list(policy));
      bridge.handle("tidewell:recovery:use", (_, id) => queued(() => recovery.use(id)));
      bridge.handle("tidewell:recovery:restorePrevious", () => queued(() => recovery.restorePrevious()));
      bridge.handle("tidewell:recovery:evalSnapshot", () => recovery.evalSnapshot());
    },
  };
}
