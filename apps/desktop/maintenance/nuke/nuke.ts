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
  /** Of what carries the organisation's name in the Start Menu. */
  removeWindowsBrandShortcut(): Promise<void>;
  /** Of the app's own windows and of the built-in browser, by the names in the manifest. */
  clearPartition(name: string): Promise<void>;
  /** Starts what goes on once the app has ended, and then opens it again. */
  scheduleCleanupWorker(input: NukeInput, plan: NukePlan): Promise<unknown>;
  /** Asks the app to end, and to start again by itself when nobody else will do that. */
  leave(options: { relaunch: boolean }): void;
}

/** So that the page hears the answer first. */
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

  // A set-up that could not be cleaned of its secrets doesn't stay.
  const plan = resolveNukePlan({ ...input, preserveBootstrap: preservedBootstrap });
  const isInUse = ({ path }: { path: string }) =>
    isWithin(plan.surroundings, path, plan.surroundings.userData);
  // Should the app be killed from here on, its next start goes on with this.
  await writePendingNukeFile(plan).catch(() => {});
  const removal = await removePlaces(
    plan.places.filter((place) => !isInUse(place)),
    (place) => remove(plan, place, { spared: [plan.pendingPath] }),
  );
  errors.push(...removal.errors, ...plan.objections);
  const pendingRetry = [...plan.places.filter(isInUse).map(({ path }) => path), ...removal.pendingRetry];
  // With the present time: whatever is there by now goes as well.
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
    // Others may write to this folder as well.
    writeFile(join(tmpdir(), `tidewell-nuke-receipt-${Date.now()}.json`), jsonFileText(receipt), {
      flag: "wx",
      mode: 0o600,
    }),
  );
  setTimeout(() => services.leave({ relaunch: !workerScheduled }), LEAVE_MS);
  return receipt;
}

type QuiesceStep = [label: string, limitMs: number, step: () => Promise<unknown>];

/** A step past its limit goes on; the next one doesn't wait for it. */
function quiesceSteps(services: NukeServices, { scopeToProfile, manifest }: NukePlan): QuiesceStep[] {
  const { runtimeManager, uiControlServer, removeWindowsBrandShortcut, clearPartition } = services;
  const clearAll = async () => {
    for (const name of manifest.partitions) await clearPartition(name);
  };
  return [
    ["ui-control-server", 3_000, () => uiControlServer.stop()],
    ["runtime-dispose", 12_000, () => runtimeManager.dispose()],
    ["packaged-sidecar-reaper", 16_000, () => runtimeManager.prepareFreshRuntime()],
    // Containers of all profiles look alike.
    ...(scopeToProfile
      ? []
      : ([
          ["sandbox-docker-cleanup", 24_000, () => runtimeManager.sandboxCleanupTidewellContainers()],
        ] satisfies QuiesceStep[])),
    ["windows-brand-shortcut", 5_000, removeWindowsBrandShortcut],
    ["chromium-storage", 8_000, clearAll],
  ];
}
