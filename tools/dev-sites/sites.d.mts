/**
 * Gives TypeScript callers the promised address and a synchronous `close`.
 */
export function startSites(port?: number): Promise<{ url: string; close(): void }>;
