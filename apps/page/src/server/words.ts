// Turns texts that servers and engines write for programs into words for people.
import { isRecord, parseJsonOrNothing, record, text } from "./values.ts";

/** Texts of the server itself. Other programs rely on them, so they are replaced here. */
const SERVER = new Map([
  ["Viewer tokens are read-only", "You may only read here."],
  ["Insufficient token scope", "Your access token doesn't allow this."],
  ["Server is read-only", "This server was started so that nothing can be changed."],
  ["Workspace not found", "This folder isn't in the list any more."],
  ["Workspace is not authorized", "The server may not work in this folder."],
  ["Session not found", "This conversation is not there any more."],
  ["The OpenCode engine is starting", "The engine is starting."],
  ["OpenCode base URL is missing for this workspace", "This folder has no engine."],
  ["OpenCode returned an empty response", "The engine gave no answer. Try again."],
  ["OpenCode request failed", "The engine couldn't do this. Try again."],
  ["Unexpected server error", "Something went wrong in the local server. Try again."],
  ["File exceeds upload limit", "The file is too large to be attached."],
  ["Workspace inbox is disabled", "Files can't be attached on this server."],
  [
    "The Automation's pinned workspace is not available on this desktop",
    "Its folder isn't in the list of workspaces any more.",
  ],
  ["Desktop Automation finished without an assistant result", "The agent gave no answer."],
  ["Desktop Automation execution timed out", "Its time was up, perhaps while it waited for your answer."],
  ["The signed-in account changed. Retry the action.", "Another account is signed in now. Try again."],
]);

const MAX_LENGTH = 600;

/** Shown when a workspace is added and its address doesn't answer. */
export const NOBODY_THERE =
  "The other computer can't be reached. Look at its address, and whether its server runs.";

export function serverText(code: string, message: string, details?: unknown): string {
  const { link } = record(details);
  if (code === "invalid_path" && link) {
    return `${text(link)} is a link to another place, where nothing is put. It has to be a folder of its own.`;
  }
  if (code === "opencode_unreachable") return "The engine doesn't answer.";
  if (code === "tidewell_workspace_discovery_failed") {
    if (/\(40[13]/.test(message)) return "The other computer refuses this access token.";
    if (message.includes("(untrusted certificate"))
      return "The other computer can't prove who it is: this one doesn't trust its certificate.";
    return NOBODY_THERE;
  }
  if (code === "tidewell_workspace_not_found")
    return "The other computer doesn't have this folder in its list.";
  if (message.startsWith("Automation run heartbeat failed"))
    return "Your organisation's cloud could not be reached for too long.";
  if (/ENOSPC|no space left/i.test(message)) return "The disk is full. Make room, and it goes on.";
  // Remove the id, which the engine adds to this message.
  return SERVER.get(message.replace(/^(Session not found): \S+$/, "$1")) ?? readable(message);
}

/**
 * Returns the readable part of a message. Some providers answer with a whole web page, or with JSON in which a sentence
 * is hidden.
 */
export function readable(message: string): string {
  const told = /<(!doctype|html|head|body)\b/i.test(message) ? textOfPage(message) : textInJson(message);
  return told.length > MAX_LENGTH ? `${told.slice(0, MAX_LENGTH).trimEnd()}…` : told;
}

function textOfPage(html: string): string {
  const before = html.slice(0, html.search(/<(!doctype|html|head|body)\b/i)).trim();
  const [, title = ""] = /<(?:title|h1)[^>]*>([^<]*)/i.exec(html) ?? [];
  const told = title.replace(/&\w+;/g, " ").replace(/\s+/g, " ").trim();
  return [before, told && `The provider answered: "${told}".`].filter(Boolean).join(" ");
}

function textInJson(message: string): string {
  const start = message.indexOf("{");
  if (start < 0) return message;
  const answer = record(parseJsonOrNothing(message.slice(start)));
  const inner = isRecord(answer.error) ? answer.error : answer;
  return text(inner.message) || message;
}
