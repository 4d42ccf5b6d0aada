// An engine keeps an instance for each folder that it was asked about, and builds it first, which takes seconds and
// memory. Who only looks for what runs or waits asks about no other folder.

/** Folders, by the engine's address. */
const instances = new Map<string, Set<string>>();

export function noteInstance(baseUrl: string, directory: string | null | undefined): void {
  if (!directory) return;
  const known = instances.get(baseUrl);
  if (known) known.add(directory);
  else instances.set(baseUrl, new Set([directory]));
}

/** Without a folder the engine's own is meant. */
export function hasInstance(baseUrl: string, directory: string | null): boolean {
  return directory === null || (instances.get(baseUrl)?.has(directory) ?? false);
}

/** For one that nobody uses any more. */
export function forgetInstance(baseUrl: string, directory: string | null | undefined): void {
  if (directory) instances.get(baseUrl)?.delete(directory);
}

/** The engine at this address has ended. */
export function forgetInstances(baseUrl: string): void {
  instances.delete(baseUrl);
}
