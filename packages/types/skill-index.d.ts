/**
 * Gives TypeScript the type of the constant in the JavaScript module.
 */
export const SKILL_INDEX_SCHEMA: string;
