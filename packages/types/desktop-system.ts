// What the desktop tells its page of this computer's files, programs and processor.

/** A skill's folder, with what its text says of it. */
export interface LocalSkill {
  name: string;
  path: string;
  description?: string;
  trigger?: string;
}

export interface DesktopApplication {
  name: string;
  /** What starts it. */
  appPath: string;
  /** A picture as a data address. */
  icon: string | null;
}

/** A file outside the workspace is shown in its folder, never opened. */
export type OpenedFile = { ok: true; action: "opened" | "revealed" } | { ok: false; error: string };

/** `name` is the one under which it was or would have been kept. */
export type TemplateSave = { ok: true; name: string } | { ok: false; name: string; error: string };

export type TemplateCopy = { ok: true; targetPath: string } | { ok: false; error: string };

export interface DesktopFetchAnswer {
  status: number;
  statusText: string;
  headers: [name: string, value: string][];
  body: string;
}

export interface UpdaterEnvironment {
  supported: true;
  reason: null;
  executablePath: string;
  appBundlePath: string;
}

export interface ArchitectureInfo {
  appArch: string;
  appArchLabel: string;
  systemArch: string;
  systemArchLabel: string;
  /** The build for this processor can be had at `downloadUrl`. */
  mismatch: boolean;
  platform: string;
  version: string;
  downloadUrl: string;
  releaseUrl: string;
}
