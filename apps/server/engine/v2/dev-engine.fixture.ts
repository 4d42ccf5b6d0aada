// Prepares a server's storage folder for the development engine of the second generation.
import { mkdir, mkdtemp, readFile, realpath, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { testConfig } from "../../platform/model/config.fixture.ts";

export { processAlive as isRunning } from "@tidewell/base/process-alive.ts";
export { until } from "../../../../tests/support/until.ts";

export const DEV_ENGINE_V2_BIN = fileURLToPath(
  new URL("../../../../tools/dev-engine/opencode2", import.meta.url),
);

export interface EngineV2Call {
  method: string;
  path: string;
  query: [string, string][];
  headers: Record<string, string>;
  body: unknown;
}

export interface EngineV2Process {
  pid: number;
  env: Record<string, string>;
  argv: string[];
}

export type EngineV2Storage = Awaited<ReturnType<typeof createEngineV2Storage>>;

/** Makes the folder. `starts` scripts how the next processes behave, in their order. */
export async function createEngineV2Storage(starts: unknown[] = []) {
  // The temporary folder can be a symbolic link, as on macOS. With the resolved path, paths built
  // here equal those that a process reports after resolving its own.
  const folder = await realpath(await mkdtemp(join(tmpdir(), "engine-v2-")));
  const rootDir = join(folder, "opencode-v2", "state");
  const home = join(rootDir, "dev-engine");
  // Replaces the whole list of entries and adds nothing to the old one, so a test can call it
  // again between two starts.
  const script = (entries: unknown[]) => writeFile(join(home, "start.json"), JSON.stringify(entries));
  // This must come before `script`, as `writeFile` creates no missing folders.
  await mkdir(home, { recursive: true });
  await script(starts);
  const config = testConfig({ configPath: join(folder, "server.json") });
  async function log<T>(name: string): Promise<T[]> {
    // A log that cannot be read, for example because no process has written to it yet, counts as
    // empty and gives `[]`.
    const text = await readFile(join(home, `${name}.jsonl`), "utf8").catch(() => "");
    // Text that ends in a line break leaves an empty last piece, on which `JSON.parse` would
    // throw.
    return text
      .split("\n")
      .filter((line) => line !== "")
      .map((line) => JSON.parse(line));
  }
  return {
    folder,
    rootDir,
    config,
    script,
    calls: () => log<EngineV2Call>("calls"),
    processes: () => log<EngineV2Process>("processes"),
    remove: () => rm(folder, { recursive: true, force: true }),
  };
}
