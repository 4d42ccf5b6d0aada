// What the app is called: as at its launch, or as its organisation wants it.
const MAX_LENGTH = 64;

export interface BrandAppNameOptions {
  fallbackName: string;
  platform: NodeJS.Platform;
  /** The name by which the system knows the program changes too. */
  updateDesktopAppName: boolean;
  runtimeProcess: { title: string };
  app: { setName(name: string): void };
  applicationMenu: { setAppName(name: string): unknown };
  window?: { setTitle(title: string): void };
}

/** Answers the name that is shown from now on. */
export function applyBrandAppName(value: unknown, options: BrandAppNameOptions): string {
  const wanted = typeof value === "string" ? value.trim().slice(0, MAX_LENGTH) : "";
  const name = wanted || options.fallbackName;
  if (options.updateDesktopAppName) {
    if (options.platform === "darwin") options.runtimeProcess.title = name;
    options.app.setName(name);
  }
  options.applicationMenu.setAppName(name);
  options.window?.setTitle(name);
  return name;
}
