// Sets the name of the app: the one at its launch, or the organisation's own.
const MAX_LENGTH = 64;

export interface BrandAppNameOptions {
  fallbackName: string;
  platform: NodeJS.Platform;
  /** Whether the system shall know the program by the new name, too. */
  updateDesktopAppName: boolean;
  runtimeProcess: { title: string };
  app: { setName(name: string): void };
  applicationMenu: { setAppName(name: string): unknown };
  window?: { setTitle(title: string): void };
}

/** Shows the name everywhere, and returns it. */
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
