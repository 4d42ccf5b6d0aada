/**
 * Writes into a project, and notes the new file or folder as the person's own work. Otherwise they would be asked about
 * it, as about all that somebody else puts there.
 */
export type WithOwnWork = <T>(project: string, path: string, write: () => Promise<T>) => Promise<T>;
