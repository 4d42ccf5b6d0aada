// A fresh start: ends the services, deletes what app and engine have stored for this profile, and starts the app again.
// What the running app still has open goes once it has ended.
import { writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { withDeadline } from "@tidewell/base/deadline.ts";
import { jsonFileText } from "@tidewell/base/files.ts";
import type { NukeError, NukeReceipt } from "@tidewell/types";
import type { RuntimeManager } from "../../app/components.ts";
import { sanitizeDesktopBootstrapOnDisk } from "./bootstrap.ts";
import { writePendingNukeFile } from "./pending.ts";
import { type NukePlan, resolveNukePlan } from "./plan.ts";
import { nukeError, removePlace, removePlaces } from "./removal.ts";
import { isWithin, type NukeInput, withAbsolutePaths } from "./surroundings.ts";

export interface NukeServices {
  runtimeManager: Pick<
    RuntimeManager,
    "dispose" | "prepareFreshRuntime" | "sandboxCleanupTidewellContainers"
  >;
  uiControlServer: { stop(): Promise<unknown> };
  /** Removes the app's entry with the organisation's name from the Start Menu. */
  removeWindowsBrandShortcut(): Promise<void>;
  /** Clears the storage of the app's own windows or of the built-in browser, by their names in the manifest. */
  clearPartition(name: string): Promise<void>;
  /** Starts the process that goes on once the app has ended, and then opens the app again. */
  scheduleCleanupWorker(input: NukeInput, plan: NukePlan): Promise<unknown>;
  /** Asks the app to end. With `relaunch`, the app also starts itself again, as no clean-up process will. */
  leave(options: { relaunch: boolean }): void;
}

/** How long the app stays open, so that the page hears the answer first. */
const LEAVE_MS = 100;

export async function executeNukeFreshStart(
  services: NukeServices,
  given: NukeInput,
  remove = removePlace,
): Promise<NukeReceipt> {
  const errors: NukeError[] = [];
  const attempt = async <T>(label: string, step: () => Promise<T>): Promise<T | undefined> => {
    try {
      return await step();
    } catch (error) {
      errors.push(nukeError(label, error));
      return undefined;
    }
  };

  const input = withAbsolutePaths(given);
  const wanted = resolveNukePlan(input);
  for (const [label, limit, step] of quiesceSteps(services, wanted)) {
    const onTimeout = () => new Error(`${label} timed out after ${limit}ms`);
    await attempt(label, () => withDeadline(limit, step, { onTimeout }));
  }
  const preservedBootstrap =
    (await attempt(wanted.manifest.bootstrapPath, () => sanitizeDesktopBootstrapOnDisk(wanted))) ?? false;

  // A set-up that could not be cleaned of its secrets is deleted.
  const plan = resolveNukePlan({ ...input, preserveBootstrap: preservedBootstrap });
  const isInUse = ({ path }: { path: string }) =>
    isWithin(plan.surroundings, path, plan.surroundings.userData);
  // If the app is killed from here on, its next start goes on with this file.
  await writePendingNukeFile(plan).catch(() => {});
  const removal = await removePlaces(
    plan.places.filter((place) => !isInUse(place)),
    (place) => remove(plan, place, { spared: [plan.pendingPath] }),
  );
  errors.push(...removal.errors, ...plan.objections);
  const pendingRetry = [...plan.places.filter(isInUse).map(({ path }) => path), ...removal.pendingRetry];
  // Written anew with the present time, so that whatever is there by now goes as well.
  await attempt(plan.pendingPath, () => writePendingNukeFile(plan));
  const workerScheduled =
    (await attempt("nuke-cleanup-worker", async () => {
      await services.scheduleCleanupWorker(input, plan);
      return true;
    })) ?? false;
  const receipt: NukeReceipt = {
    deleted: removal.deleted,
    pendingRetry,
    errors,
    preservedBootstrap,
    relaunchMode: workerScheduled ? "cleanup_worker" : "direct",
    workerScheduled,
  };
  await attempt("nuke-receipt", () =>
    // Exclusive, as other users may write to this folder as well.
    writeFile(join(tmpdir(), `tidewell-nuke-receipt-${Date.now()}.json`), jsonFileText(receipt), {
      flag: "wx",
      mode: 0o600,
    }),
  );
  setTimeout(() => services.leave({ relaunch: !workerScheduled }), LEAVE_MS);
  return receipt;
}

type QuiesceStep = [label: string, limitMs: number, step: () => Promise<unknown>];

/** The steps that end the services. The next step doesn't wait for one that has passed its limit. */
function quiesceSteps(services: NukeServices, { scopeToProfile, manifest }: NukePlan): QuiesceStep[] {
  const { runtimeManager, uiControlServer, removeWindowsBrandShortcut, clearPartition } = services;
  const clearAll = async () => {
    for (const name of manifest.partitions) await clearPartition(name);
  };
  return [
    ["ui-control-server", 3_000, () => uiControlServer.stop()],
    ["runtime-dispose", 12_000, () => runtimeManager.dispose()],
    ["packaged-sidecar-reaper", 16_000, () => runtimeManager.prepareFreshRuntime()],
    // Containers of all profiles look alike, so a separate profile leaves them alone.
    ...(scopeToProfile
      ? []
      : ([
          ["sandbox-docker-cleanup", 24_000, () => runtimeManager.sandboxCleanupTidewellContainers()],
        ] satisfies QuiesceStep[])),
    ["windows-brand-shortcut", 5_000, removeWindowsBrandShortcut],
    ["chromium-storage", 8_000, clearAll],
  ];
}
