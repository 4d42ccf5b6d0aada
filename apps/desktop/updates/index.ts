// Keeps an installed copy of the app up to date, and finds the way back from a bad version.
import { KeyedChain } from "@tidewell/base/keyed-chain.ts";
import type { Bridge } from "../shell/index.ts";
import { resolveArchitectureInfo } from "./architecture.ts";
import { Recovery, type RecoveryCommandResult, type RecoveryOptions } from "./recovery.ts";
import { Updater, type UpdaterOptions } from "./updater.ts";

export type { Flavor, UpdatedApp } from "./channels.ts";

export type UpdatesOptions = Omit<UpdaterOptions, "keepCurrentRelease"> &
  Omit<RecoveryOptions, "updater"> & {
    /** Asked before the app ends for another version. */
    mayEnd(): Promise<boolean>;
  };

const STAYS = {
  ok: false,
  reason: "You have stayed, as a page in the browser holds something unsaved.",
} as const;

export function createUpdates(options: UpdatesOptions) {
  const updater: Updater = new Updater({
    ...options,
    keepCurrentRelease: () => recovery.keepCurrentRelease(),
  });
  const recovery = new Recovery({ ...options, updater });
  /** Runs all work on downloaded or installed versions one after another. */
  const operations = new KeyedChain<"update">();
  const queued = <T>(work: () => Promise<T>) => operations.run("update", work);
  const ending = <T>(work: () => Promise<T>) =>
    queued(async () => ((await options.mayEnd()) ? work() : STAYS));
  /**
   * Keeps the running version if an update is ready. The update may have been downloaded before the running version had
   * started well.
   */
  const keepIfReplaced = async () => {
    if (!updater.isReady) return;
    await recovery.keepCurrentRelease().catch((error) => {
      console.warn("[updater] could not cache the current healthy installer", error);
    });
  };
  return {
    ensureUpdateClient: () => updater.ensureClient(),
    /** Returns a function that puts the previous version in place, or undefined when there is none to be had. */
    async findPrevious(): Promise<(() => Promise<RecoveryCommandResult>) | undefined> {
      const { releases } = await recovery.list(undefined);
      const isThere = releases.some(({ marking }) => marking === "previous");
      return isThere ? () => queued(() => recovery.restorePrevious()) : undefined;
    },
    requests(bridge: Pick<Bridge, "handle">): void {
      bridge.handle("tidewell:updater:getChannel", () => queued(() => updater.getChannel()));
      bridge.handle("tidewell:updater:setChannel", (_, channel) => queued(() => updater.setChannel(channel)));
      bridge.handle("tidewell:updater:check", (_, channel, target, choice) =>
        queued(() => updater.check(channel, target, choice)),
      );
      bridge.handle("tidewell:updater:download", () => queued(() => updater.download()));
      bridge.handle("tidewell:updater:installAndRestart", () => ending(() => updater.installAndRestart()));
      bridge.handle("tidewell:recovery:recordHealthy", async () => {
        const recorded = await recovery.recordHealthy();
        void queued(keepIfReplaced);
        return recorded;
      });
      bridge.handle("tidewell:recovery:list", (_, policy) => recovery.list(policy));
      bridge.handle("tidewell:recovery:use", (_, id) => ending(() => recovery.use(id)));
      bridge.handle("tidewell:recovery:restorePrevious", () => ending(() => recovery.restorePrevious()));
      bridge.handle("tidewell:recovery:evalSnapshot", () => recovery.evalSnapshot());
      bridge.handle("tidewell:system:getArchitectureInfo", () =>
        resolveArchitectureInfo(options.app.version),
      );
    },
  };
}
