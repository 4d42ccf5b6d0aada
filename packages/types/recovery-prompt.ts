/**
 * What the server writes in the person's place to have an interrupted task go on. Engines keep nothing of a message but
 * its text, so this very text is how clients tell it from what the person wrote.
 */
export const RECOVERY_PROMPT =
  "Continue the interrupted task from the current state. First inspect the conversation and workspace to verify " +
  "which actions already completed. Preserve completed work, do not repeat side effects, and finish only what " +
  "remains. Stop and ask if an earlier action's outcome cannot be verified.";
