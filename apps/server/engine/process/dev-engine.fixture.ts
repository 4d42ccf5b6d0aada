// Starts the development engine for tests that need a real process.
import { mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";

export const DEV_ENGINE_BIN = fileURLToPath(
  new URL("../../../../tools/dev-engine/opencode", import.meta.url),
);

export interface DevEngineHome {
  path: string;
  /** Environment variables that make an engine use this home. */
  env: Record<string, string>;
  log<T>(name: "processes" | "signals" | "calls"): Promise<T[]>;
  remove(): Promise<void>;
}

/** Makes a home. `starts` scripts how the next processes behave, in their order. */
export async function createDevEngineHome(starts: unknown[] = []): Promise<DevEngineHome> {
  const path = await mkdtemp(join(tmpdir(), "dev-engine-"));
  await writeFile(join(path, "start.json"), JSON.stringify(starts));
  return {
    path,
    env: { DEV_ENGINE_DIR: path },
    async log(name) {
      const text = await readFile(join(path, `${name}.jsonl`), "utf8").catch(() => "");
      // Ignore the last line, which is empty or still being written.
      const lines = text.split("\n").slice(0, -1);
      return lines.map((line) => JSON.parse(line));
    },
    remove: () => rm(path, { recursive: true, force: true }),
  };
}
