/**
 * Types the lookups in `node_modules`, which give a path or undefined.
 */
export function pinnedEngine(): string | undefined;
export function pinnedSearchProgram(): string | undefined;
