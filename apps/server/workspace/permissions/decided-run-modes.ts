// Tells other servers of the run mode that a person has chosen. Several servers of one user can have the same
// workspace, each with an engine and perhaps with other settings. They don't trust the workspace's file alone: the
// agent can write that file, and must not put its own permissions into force.
import { dirname, join } from "node:path";
import { jsonFileText } from "@tidewell/base/files.ts";
import { ensurePlainObject, isRecord, parseJsonOrNothing } from "@tidewell/base/values.ts";
import { tidewellEnvStorePath, workspaceOpencodeConfigCandidates } from "@tidewell/paths";
import { perConfigState } from "../../platform/model/per-config.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { SharedFile } from "../../platform/store/shared-file.ts";
import type { RunMode } from "./run-mode.ts";

interface Decision {
  mode: unknown;
  at: number;
}

/** Decisions by the path of the engine configuration file that holds the mode. */
type Decisions = ReadonlyMap<string, Decision>;

const MAX_DECISIONS = 1000;

const files = perConfigState(
  () =>
    new SharedFile<Decisions>({
      path: join(dirname(tidewellEnvStorePath()), "run-modes.json"),
      parse,
      render: (decisions) => jsonFileText(Object.fromEntries(decisions)),
      mode: 0o600,
      unusable: (cause) => new Error("The run modes of other servers can't be read", { cause }),
    }),
);

/**
 * Tells of a decision. Must be called before the mode is written, so that the others know of it even if this server is
 * killed in between.
 */
export async function tellRunMode(config: ServerConfig, path: string, mode: RunMode | null): Promise<void> {
  await files(config).change((decisions) => {
    const others = [...decisions].filter(([known]) => known !== path);
    return new Map([...others, [path, { mode, at: Date.now() }] as const].slice(-MAX_DECISIONS));
  });
}

/**
 * Tells that a workspace's engine file was moved into the global one, or waits there. Engines that still use it must
 * read the folder again. Changes of the global file itself are noticed by the pools.
 */
export async function tellMovedRunMode(config: ServerConfig, workspaceRoot: string): Promise<void> {
  const [gone = ""] = workspaceOpencodeConfigCandidates(workspaceRoot);
  await tellRunMode(config, gone, "default");
}

/** Calls the listener for decisions of other servers. Returns the function that ends this. */
export function onForeignRunMode(
  config: ServerConfig,
  listener: (path: string, mode: unknown) => void,
): () => void {
  const file = files(config);
  const read = (): Decisions => {
    try {
      return file.read();
    } catch {
      return new Map();
    }
  };
  let seen = read();
  return file.onChange((isOwn) => {
    const before = seen;
    seen = read();
    if (isOwn) return;
    for (const [path, { mode, at }] of seen) if (before.get(path)?.at !== at) listener(path, mode);
  });
}

/** Reads the decisions, and drops unreadable ones: a decision is only needed for a moment. */
function parse(text = ""): Decisions {
  const entries = Object.entries(ensurePlainObject(parseJsonOrNothing(text)));
  return new Map(
    entries.flatMap(([path, decision]) => {
      const at = isRecord(decision) ? decision.at : undefined;
      return isRecord(decision) && typeof at === "number" ? [[path, { mode: decision.mode, at }]] : [];
    }),
  );
}
