/** Does a write into a project, after which nobody is asked about the file or folder that it has made there. */
export type WithOwnWork = <T>(project: string, path: string, write: () => Promise<T>) => Promise<T>;
