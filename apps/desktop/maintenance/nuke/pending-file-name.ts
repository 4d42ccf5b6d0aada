/** Lies in the profile or in the product's folder until everything is gone that a fresh start takes away. */
export const PENDING_NUKE_FILENAME = ".nuke-pending.json";
