/**
 * The message that the server writes for the person, to continue an interrupted task. Engines store only the text of a
 * message. So clients recognise it by exactly this text.
 */
export const RECOVERY_PROMPT =
  "Continue the interrupted task from the current state. First inspect the conversation and workspace to verify " +
  "which actions already completed. Preserve completed work, do not repeat side effects, and finish only what " +
  "remains. Stop and ask if an earlier action's outcome cannot be verified.";
