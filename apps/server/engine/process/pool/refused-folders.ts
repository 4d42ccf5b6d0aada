// Replaces an engine process once refused settings of a folder are mended. Such a process goes on refusing the folder,
// even if its instance is disposed of. So the refused file is watched, and a change of it makes the process outdated.
import { readFile, stat } from "node:fs/promises";
import { isRecord, parseJsonOrNothing } from "@tidewell/base/values.ts";
import type { RefusedSettings } from "@tidewell/types/refused-settings.ts";
import { onFileChange } from "../../../platform/store/file-changes.ts";
import { noteRefusedValues } from "../../configuration/accepted-settings.ts";
import { readRefusedSettings } from "./engine-calls.ts";
import type { Renewal } from "./renewal.ts";
import { type EngineGeneration, log, type PoolState, primaryOf } from "./state.ts";

export class RefusedFolders {
  readonly #pool: PoolState;
  readonly #renewal: Renewal;
  /**
   * The watched folders. Each names the process that is being asked about the folder or has refused it, and how to end
   * the watch.
   */
  readonly #watches = new Map<string, { generation: EngineGeneration; stop?: () => Promise<void> }>();
  /**
   * The last time stamp of each refused file. A file that is missing, or dated in the future, must not cause one new
   * process after another.
   */
  readonly #seen = new Map<string, number>();

  constructor(pool: PoolState, renewal: Renewal) {
    this.#pool = pool;
    this.#renewal = renewal;
  }

  /**
   * Looks whether the engine refuses the folder. Called after a failed request that may have this cause. Never throws.
   */
  async examine(directory: string): Promise<void> {
    const generation = primaryOf(this.#pool);
    if (!generation || this.#watches.get(directory)?.generation === generation) return;
    this.#forget(directory);
    const watch = { generation };
    this.#watches.set(directory, watch);
    const refused = await readRefusedSettings(this.#pool, generation, directory);
    if (this.#watches.get(directory) !== watch) return;
    if (refused === undefined) return this.#forget(directory);
    const { file } = refused;
    if (file === this.#pool.template.runtimeConfigPath) return this.#leaveOut(refused, generation);
    const stop = onFileChange([file], () => this.#look(directory, file, generation));
    this.#watches.set(directory, { generation, stop });
  }

  dispose(): void {
    for (const directory of [...this.#watches.keys()]) this.#forget(directory);
  }

  /**
   * Leaves refused values out of the server's own file. That file holds for every folder, and no person can mend it.
   */
  async #leaveOut({ file, keys }: RefusedSettings, generation: EngineGeneration): Promise<void> {
    const { config, hooks } = this.#pool;
    const settings = parseJsonOrNothing(await readFile(file, "utf8").catch(() => ""));
    if (!isRecord(settings) || !noteRefusedValues(settings, keys)) return;
    log(this.#pool, "error", "The engine refuses settings of the server, which go on without them.", {
      "engine.refused_settings": keys.map((one) => one.join(".")).join(", "),
    });
    await hooks.writeRuntimeConfigFile(config);
    generation.outdated = true;
    void this.#renewal.renew("refused_settings");
  }

  async #look(directory: string, file: string, generation: EngineGeneration): Promise<void> {
    const changedAt = (await stat(file).catch(() => undefined))?.ctimeMs ?? Number.POSITIVE_INFINITY;
    if (this.#watches.get(directory)?.generation !== generation) return;
    if (generation.status !== "primary") return this.#forget(directory);
    const isNews = changedAt !== this.#seen.get(file);
    this.#seen.set(file, changedAt);
    // Compare with the start of the process. It read the file at some later time, which is unknown.
    if (!isNews || changedAt < generation.spawnedAt) return;
    generation.outdated = true;
    void this.#renewal.renew("refused_settings");
  }

  #forget(directory: string): void {
    void this.#watches.get(directory)?.stop?.();
    this.#watches.delete(directory);
  }
}
