// Words for the server's refusals in the settings. Those that are clear enough by themselves aren't listed.
import { RUN_MODE_REASONS } from "@tidewell/types/run-mode-reasons.ts";
import { Refusal } from "../server/request.ts";
import { reason } from "../server/values.ts";

/**
 * Also the beginning of the sentence for MCP names, so it has to stay a full sentence that another
 * can follow.
 */
const LETTERS = "Use letters, digits, - and _, without blanks.";
const ENGINE_AWAY = "The engine doesn't answer. Wait a moment and try again, or restart the app.";
/**
 * For codes after which the person need not repeat anything: the change is stored and only the
 * engine lags behind. ENGINE_AWAY, in contrast, asks them to try again.
 */
const ENGINE_LATE = "It is saved, but the engine has not taken it yet. It will when its work is done.";
const CHANGED = "Something else has changed this meanwhile. Look at it again, then try once more.";
const FOLDER_GONE =
  "The folder of this workspace is gone, or can't be read. Put it back, or open another one.";
const SIGNED_OUT = "Nobody is signed in to the organisation. Sign in first.";

/**
 * Keyed by the refusal's code, not by its message, so the server can reword a message without harm
 * here. A code without an entry shows the server's own words. Codes that call for the same step
 * share a sentence. If a code were entered twice, the later entry would win without a warning.
 */
const WORDS = new Map([
  ["invalid_mcp_name", `${LETTERS} Begin with a letter or a digit.`],
  ["invalid_command_name", LETTERS],
  [
    "invalid_skill_name",
    "Use small letters and digits, with single hyphens between them, at most 64 in all.",
  ],
  ["invalid_env_key", "Use capital letters, digits and _, as in SOME_API_KEY."],
  ["invalid_description", "Write a description, with at most 1,024 characters."],
  ["mcp_exists", "There is an MCP server with this name already. Take another name."],
  ["managed_mcp_exists", "There is an MCP server with this name already. Take another name."],
  ["reserved_mcp_name", "The app needs this name for itself. Take another one."],
  ["mcp_not_found", "This MCP server has been removed meanwhile."],
  ["managed_mcp_not_found", "This MCP server has been removed meanwhile."],
  [
    "mcp_sign_in_taken",
    "Another folder is signed in under this name. Remove this server here, and add it under another name.",
  ],
  ["skill_not_found", "This skill has been removed meanwhile."],
  ["cloud_plugin_not_found", "This plugin has been removed meanwhile."],
  ["managed_mcp_url_invalid", "This isn't an address. It has to begin with https://."],
  [
    "managed_mcp_connection_failed",
    "The MCP server can't be reached, or refuses. Check its address, then try again.",
  ],
  [
    "managed_mcp_secure_storage_unavailable",
    'This computer\'s password store is closed or missing, and such a sign-in lies there. Open it, then try again. Without one, install the package libsecret-tools (libsecret on Fedora and Arch) and, unless your desktop has GNOME Keyring or KWallet, also gnome-keyring. Or add the server without "It needs a sign-in": "Sign in" then stands beside it, and the sign-in lies unprotected in a file.',
  ],
  ["managed_mcp_oauth_state_invalid", "This sign-in has taken too long. Begin it anew."],
  [
    "plugin_manifest_not_found",
    "There is no plugin in this repository. Check the address, or ask its maker.",
  ],
  ["plugin_ref_not_found", "This repository has no such branch. Check the address."],
  ["plugin_fetch_failed", "The repository can't be read. Check the address and your internet connection."],
  ["workspace_not_found", FOLDER_GONE],
  ["workspace_inaccessible", FOLDER_GONE],
  ["forbidden", "Your access token doesn't allow this. Ask whoever runs the server."],
  ["read_only", "The server was started so that nothing can be changed. Ask whoever runs it."],
  ["write_denied", "It was not allowed, so nothing has changed."],
  ["write_target_changed", CHANGED],
  ["conflict", CHANGED],
  ["request_too_large", "This is too long. Shorten it."],
  ["file_too_large", "This is too long. Shorten it."],
  ["no_session", SIGNED_OUT],
  ["organization_mismatch", "You have signed in to another organisation meanwhile. Open this page again."],
  ["session_changed", "You have signed in anew meanwhile. Try again."],
  ["policy_identity_changed", "You have signed in anew meanwhile. Try again."],
  [
    "gateway_selection_required",
    "The organisation offers this in several ways. Choose one of those in the list.",
  ],
  [
    "invalid_authorization_url",
    "The organisation's cloud names no page for your consent. Tell its administrator.",
  ],
  ["opencode_unreachable", ENGINE_AWAY],
  ["opencode_engine_unreachable", ENGINE_AWAY],
  ["opencode_unconfigured", ENGINE_AWAY],
  ["opencode_request_failed", ENGINE_AWAY],
  ["opencode_mcp_sync_failed", ENGINE_LATE],
  ["opencode_reload_failed", ENGINE_LATE],
  ["opencode_reload_timeout", ENGINE_LATE],
  ["workspace_run_mode_activity_unknown", ENGINE_AWAY],
  ["workspace_run_mode_busy", "The agent is at work. Try again when it has finished."],
  ["agent_diagnostics_timeout", "The checks have taken too long. Try again in a moment."],
  ["agent_diagnostics_busy", "The checks are running already. Try again in a moment."],
  ["agent_diagnostics_in_progress", "The checks are running already. Try again in a moment."],
  ["agent_diagnostics_rate_limited", "The last checks are just over. Try again in a moment."],
  ["internal_error", "Something went wrong in the local server. Try again, or restart the app."],
]);

/**
 * {file} is a plain mark in the text, not a template expression: explainRunMode puts the path in
 * its place. Whoever shows this sentence without going through that function would show the mark
 * itself.
 */
const OWN_PERMISSIONS =
  'The engine\'s own settings say more than these choices can. To choose here, take "permission" out of {file}.';
/**
 * Fills the mark when no path is known, as when explainRefusal calls explainRunMode with the words
 * alone. It has to fit into the middle of a sentence.
 */
const USUAL_FILE = "opencode.json or opencode.jsonc in the workspace's folder";

/** Reasons why the agent's rules can't be made freer or stricter. */
const RUN_MODES = new Map<string, string>([
  [RUN_MODE_REASONS.file, "The engine's settings have a mistake. Mend {file}, or take it away."],
  [RUN_MODE_REASONS.block, OWN_PERMISSIONS],
  [RUN_MODE_REASONS.catchAll, OWN_PERMISSIONS],
  [RUN_MODE_REASONS.rule, OWN_PERMISSIONS],
  [RUN_MODE_REASONS.deny, OWN_PERMISSIONS],
  [
    RUN_MODE_REASONS.secondEngine,
    "The second-generation engine answers here, which knows none of these choices.",
  ],
  [RUN_MODE_REASONS.elsewhere, "This can only be chosen on the computer where the folder lies."],
]);

/**
 * Explains why the agent's rules can't be changed. `words` is the server's reason, `file` the engine's settings file if
 * that is known.
 */
export function explainRunMode(words: string, file = ""): string {
  // The keys are whole sentences, so a reason is recognised only if it matches one of
  // RUN_MODE_REASONS to the letter. Any other passes through unchanged, and an empty one without
  // an entry stays empty, which the settings page takes as nothing to explain.
  const known = RUN_MODES.get(words) ?? words;
  // The replacement is a function because a plain text would have sequences such as "$&" in a path
  // interpreted, while a function's result is inserted as it is. Only the first mark is replaced,
  // so a sentence may hold just one. Without a path, the sentence about a mistake reads "Mend
  // opencode.json or opencode.jsonc in the workspace's folder, or take it away."
  return known.replace("{file}", () => file || USUAL_FILE);
}

/**
 * Accepts whatever was thrown. Words written for a code come first, and the error's own words
 * serve as the fallback, so a new code of the server needs no entry here to be shown.
 */
export function explainRefusal(error: unknown): string {
  const words = reason(error);
  // Errors raised in the page itself carry no code and are written for the person already, such as
  // the one about the whole path of a folder. They skip the map.
  if (!(error instanceof Refusal)) return words;
  // This one code covers several reasons, so the code alone can't pick the sentence; the words of
  // the refusal do. It has no entry in WORDS, and without this branch the server's bare reason
  // would appear.
  return error.code === "workspace_run_mode_unsupported"
    ? explainRunMode(words)
    : (WORDS.get(error.code) ?? words);
}
