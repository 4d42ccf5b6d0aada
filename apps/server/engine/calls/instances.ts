// Remembers for which folders an engine has an instance. It builds one for each folder that it is asked about, which
// takes seconds and memory. So a look for running turns or waiting requests leaves out all folders without an instance.

/** The folders with an instance, by the engine's address. */
const instances = new Map<string, Set<string>>();

export function noteInstance(baseUrl: string, directory: string | null | undefined): void {
  if (!directory) return;
  const known = instances.get(baseUrl);
  if (known) known.add(directory);
  else instances.set(baseUrl, new Set([directory]));
}

/** `null` stands for the engine's own folder, whose instance is always there. */
export function hasInstance(baseUrl: string, directory: string | null): boolean {
  return directory === null || (instances.get(baseUrl)?.has(directory) ?? false);
}

/** To be called when the engine has thrown the instance away. */
export function forgetInstance(baseUrl: string, directory: string | null | undefined): void {
  if (directory) instances.get(baseUrl)?.delete(directory);
}

/** To be called when the engine has ended. */
export function forgetInstances(baseUrl: string): void {
  instances.delete(baseUrl);
}
