// Stores whether the second-generation engine runs and gets the conversations. An environment variable can override
// this choice at a start.
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { jsonFileText, writeFileAtomic } from "@tidewell/base/files.ts";
import { isRecord, parseJsonOrNothing } from "@tidewell/base/values.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { runtimeStorageDir } from "../../platform/store/runtime-db.ts";

export interface EngineV2PreviewState {
  /** True if the engine runs. */
  enabled: boolean;
  /** True if clients send conversations to this engine. */
  chatRouting: boolean;
}

const ON: EngineV2PreviewState = { enabled: true, chatRouting: true };
const OFF: EngineV2PreviewState = { enabled: false, chatRouting: false };

const OVERRIDES: Partial<Record<string, EngineV2PreviewState>> = {
  1: ON,
  chat: ON,
  sidecar: { enabled: true, chatRouting: false },
  0: OFF,
  off: OFF,
};

/** Returns the state for a start. An override from the environment holds until the next choice, and is not stored. */
export function resolveInitialEngineV2PreviewState(config: ServerConfig): EngineV2PreviewState {
  const value = process.env.TIDEWELL_ENGINE_V2_PREVIEW ?? "";
  const override = Object.hasOwn(OVERRIDES, value) ? OVERRIDES[value] : undefined;
  return override ?? readEngineV2PreviewState(config);
}

/** Reads the stored choice. The engine is on if nobody has ever chosen, and off if the file is unclear. */
export function readEngineV2PreviewState(config: ServerConfig): EngineV2PreviewState {
  let text: string;
  try {
    text = readFileSync(stateFilePath(config), "utf8");
  } catch {
    return ON;
  }
  return parseState(text) ?? OFF;
}

export function writeEngineV2PreviewState(
  config: ServerConfig,
  { enabled, chatRouting }: EngineV2PreviewState,
): Promise<void> {
  return writeFileAtomic(stateFilePath(config), jsonFileText({ enabled, chatRouting }), { dirMode: 0o700 });
}

function stateFilePath(config: ServerConfig): string {
  return join(runtimeStorageDir(config), "engine-v2-preview.json");
}

function parseState(text: string): EngineV2PreviewState | undefined {
  const value = parseJsonOrNothing(text);
  if (!isRecord(value)) return undefined;
  const { enabled, chatRouting = false } = value;
  return typeof enabled === "boolean" && typeof chatRouting === "boolean"
    ? { enabled, chatRouting }
    : undefined;
}
