// Several servers of one user, also with settings of their own, can have the same workspace, and an engine each. The run
// mode that a person chooses at one of them is told to the others here. They don't go by the workspace's file alone: the
// agent can write it, and must not bring its own permissions into force.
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

/** By the engine configuration file that holds the mode. */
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

/** To be called before the mode is written: a server that is killed in between has told of it all the same. */
export async function tellRunMode(config: ServerConfig, path: string, mode: RunMode | null): Promise<void> {
  await files(config).change((decisions) => {
    const others = [...decisions].filter(([known]) => known !== path);
    return new Map([...others, [path, { mode, at: Date.now() }] as const].slice(-MAX_DECISIONS));
  });
}

/**
 * A workspace's engine file has moved into the global one, or waits there: engines that still go by it have to read the
 * folder again. A change of the global file their pools notice by themselves.
 */
export async function tellMovedRunMode(config: ServerConfig, workspaceRoot: string): Promise<void> {
  const [gone = ""] = workspaceOpencodeConfigCandidates(workspaceRoot);
  await tellRunMode(config, gone, "default");
}

/** Calls the listener for what is decided elsewhere; returns what ends that. */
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

/** What can't be understood is forgotten: it is of no use a moment later. */
function parse(text = ""): Decisions {
  const entries = Object.entries(ensurePlainObject(parseJsonOrNothing(text)));
  return new Map(
    entries.flatMap(([path, decision]) => {
      const at = isRecord(decision) ? decision.at : undefined;
      return isRecord(decision) && typeof at === "number" ? [[path, { mode: decision.mode, at }]] : [];
    }),
  );
}
