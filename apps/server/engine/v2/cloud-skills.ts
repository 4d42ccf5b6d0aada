// Types for the organisation's skills in the second-generation engine, which gets them as files in a folder of its own.
// The code that writes these files is handed in, since it reads from the cloud.
import { join } from "node:path";
import type { ServerConfig } from "../../platform/model/types.ts";
import { runtimeStorageDir } from "../../platform/store/runtime-db.ts";

/** The beginning of every skill's id that belongs to the organisation, not to the workspace. */
export const CLOUD_NATIVE_SKILL_ID_PREFIX = "tidewell-cloud-";

export interface CloudNativeSkill {
  id: string;
  uri: string;
  /** The path of the skill's file. */
  location: string;
  content: string;
}

export interface CloudNativeSkillState {
  /** The folder that the engine reads; null when it reads none. */
  root: string | null;
  skills: CloudNativeSkill[];
}

/** The skills that a turn can use. */
export interface CloudSkillSyncResult {
  /**
   * The folder with the skills of every engine and account. Skills that are missing in `state` must be removed from the
   * catalog.
   */
  root: string;
  state: CloudNativeSkillState;
  /** The reason why this turn has no skills. */
  failure?: string;
}

export interface CloudNativeSkillSync {
  /** Updates the skills from the cloud. After a failure there are none. */
  sync(): Promise<CloudNativeSkillState>;
  /** Removes the skills when the account or its credential has changed. */
  reconcileScope(): Promise<void>;
  /** Prepares a new engine, which knows no folder yet. It gets a folder that no other server's engine reads. */
  reset(engineId: string): Promise<void>;
}

export type CreateCloudNativeSkillSync = (options: {
  /** The folder with a subfolder for each engine. */
  root: string;
  /** Tells the engine which folder to read, or that there is none. */
  register: (directory: string | null) => Promise<void>;
}) => CloudNativeSkillSync;

export class CloudNativeSkillSyncError extends Error {
  readonly code: string;

  constructor(code: string, message: string) {
    super(message);
    this.name = "CloudNativeSkillSyncError";
    this.code = code;
  }
}

export function emptyCloudNativeSkillState(): CloudNativeSkillState {
  return { root: null, skills: [] };
}

export function engineV2StateFolder(config: ServerConfig): string {
  return join(runtimeStorageDir(config), "opencode-v2", "state");
}

export function cloudSkillsFolder(config: ServerConfig): string {
  return join(engineV2StateFolder(config), "cloud-skills");
}
