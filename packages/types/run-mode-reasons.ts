/** Reasons why a workspace's run mode can't be shown or changed. Clients recognise them by exactly these words. */
export const RUN_MODE_REASONS = {
  file: "The workspace config must be valid JSONC with an object root and no duplicate permission or top-level keys.",
  link: "The workspace config is a link to a file of another name, which is not followed. Put the file itself there.",
  block: "The workspace permission block is not an action or a rule object.",
  catchAll: "An object or invalid catch-all cannot be represented by a workspace run mode.",
  rule: "The workspace contains an invalid permission rule.",
  deny: "A deny catch-all cannot be represented by a workspace run mode.",
  secondEngine: "Workspace run modes are unavailable while OpenCode v2 chat routing is enabled.",
  elsewhere: "Workspace run modes require an engine using this local workspace directory.",
} as const;
