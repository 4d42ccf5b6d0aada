// Messages of the desktop to its page about this computer's files, programs and processor.

/** A skill's folder, with the description in its text. */
export interface LocalSkill {
  name: string;
  path: string;
  description?: string;
  trigger?: string;
}

export interface DesktopApplication {
  name: string;
  /** Path or command that starts the program. */
  appPath: string;
  /** Icon as a data address. */
  icon: string | null;
}

/** Result for a workspace's file. A file outside the workspace is only shown in its folder. */
export type OpenedFile = { ok: true; action: "opened" | "revealed" } | { ok: false; error: string };

/** `name` is the name under which the template was, or would have been, stored. */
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
  /** True if the app was built for another processor. The right build lies at `downloadUrl`. */
  mismatch: boolean;
  platform: string;
  version: string;
  downloadUrl: string;
  releaseUrl: string;
}
