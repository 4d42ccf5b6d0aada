// The organisation's skills as the second-generation engine gets them: files in a folder of its own. What brings
// them there is handed in, since it reads them from the cloud.
import { join } from "node:path";
import type { ServerConfig } from "../../platform/model/types.ts";
import { runtimeStorageDir } from "../../platform/store/runtime-db.ts";

/** Begins the id of every skill that belongs to the organisation and not to the workspace. */
export const CLOUD_NATIVE_SKILL_ID_PREFIX = "tidewell-cloud-";

export interface CloudNativeSkill {
  id: string;
  uri: string;
  /** Its file. */
  location: string;
  content: string;
}

export interface CloudNativeSkillState {
  /** The folder that the engine reads; null when there is none. */
  root: string | null;
  skills: CloudNativeSkill[];
}

/** What a turn works with. */
export interface CloudSkillSyncResult {
  /** Holds the skills of every engine and account; what is not in `state` must be gone from the catalog. */
  root: string;
  state: CloudNativeSkillState;
  /** Why there are none in this turn. */
  failure?: string;
}

export interface CloudNativeSkillSync {
  /** Brings the skills up to date with the cloud. A failure leaves none. */
  sync(): Promise<CloudNativeSkillState>;
  /** Removes the skills when the account or its credential has changed. */
  reconcileScope(): Promise<void>;
  /** Before an engine starts: it knows of no folder yet, and gets one that no other server's engine reads. */
  reset(engineId: string): Promise<void>;
}

export type CreateCloudNativeSkillSync = (options: {
  /** Holds a folder for each engine. */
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
