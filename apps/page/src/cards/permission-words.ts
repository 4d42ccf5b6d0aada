// Describes the agent's requests for permission in words for people.
import { matchesPermissionPattern } from "@tidewell/base/wildcard.ts";
import { coversMarkedLine } from "@tidewell/types/marked-line.ts";
import type { FileChange, PermissionRequest } from "../server/shapes.ts";
import { text } from "../server/values.ts";
import { plainName } from "./plain-text.ts";

const ASKS = new Map([
  ["edit", "The agent wants to change a file"],
  ["bash", "The agent wants to run a command"],
  ["read", "The agent wants to read a file"],
  ["glob", "The agent wants to look for files"],
  ["grep", "The agent wants to search in files"],
  ["external_directory", "The agent wants to work outside this folder"],
  ["doom_loop", "The agent has done the same several times. Should it go on?"],
  ["task", "The agent wants to hand over a part of the work"],
  ["webfetch", "The agent wants to read a page of the web"],
  ["websearch", "The agent wants to search the web"],
  ["skill", "The agent wants to use a skill"],
]);

const SENDING = "The agent wants to send files to your organisation's cloud";

export interface PermissionWords {
  title: string;
  details: string[];
  /** Says what "Always allow" would allow. */
  always: string;
}

export function describePermission(request: PermissionRequest): PermissionWords {
  const { permission, connectionTool, patterns, changes, input, isSending } = request;
  const always = describeAlways(request);
  // A tool of an MCP server can have the same name as one of the engine's own. Only tools of servers ask for "*", so
  // such a request must not get a title from the list above.
  const isForAnything = patterns.join() === "*";
  const title = isForAnything ? undefined : isSending ? SENDING : ASKS.get(permission);
  if (title) {
    const several = changes.length > 1 && `The agent wants to change ${changes.length} files`;
    return { title: several || title, details: detailsOf(request), always };
  }
  const given = Object.keys(input).length > 0 ? [JSON.stringify(input, null, 2)] : [];
  const details = isForAnything ? given : [...patterns, ...given];
  const tool = connectionTool
    ? `"${connectionTool.tool}" of ${plainName(connectionTool.connection)}`
    : `"${permission}"`;
  return { title: `The agent wants to use ${tool}`, details, always };
}

function describeAlways({ patterns, always }: PermissionRequest): string {
  if (always.length === 0) return "";
  // For `CI=1 npm test`, the engine remembers `npm test *`. Only the server remembers the line, for its conversation.
  const isForAll = patterns.every((text) =>
    always.some((pattern) => matchesPermissionPattern(text, pattern, "linux")),
  );
  const kinds = always
    .filter((pattern) => isForAll || !coversMarkedLine(pattern))
    .map((pattern) => (coversMarkedLine(pattern) ? "this line" : pattern))
    .join(", ");
  const here = isForAll ? "" : "holds for this line, in this conversation. It also ";
  const scope = kinds === "*" ? "all requests of this kind" : kinds;
  // The engine forgets the answer with its next start or new settings. Only this conversation is then spared the question.
  return `"Always allow" ${here}holds for ${scope}, in this workspace. Other conversations may ask again.`;
}

function detailsOf(request: PermissionRequest): string[] {
  const { permission, patterns, command, file, changes, input, isSending } = request;
  if (changes.length > 0) return changes.map(describeChange);
  const where = isSending ? "" : text(input.workdir) || text(input.path);
  const place = where ? [`In ${plainName(where)}:`] : [];
  if (permission === "bash") return [...place, ...(command ? [command] : patterns)];
  const names = patterns.map(plainName);
  if (permission === "external_directory") {
    // Show the command or change as well: where these are allowed, the question about the folder is the only one.
    const deed = [command, plainName(file), text(input.patchText)].filter(Boolean);
    return deed.length > 0 ? [...names, "", ...deed] : names;
  }
  return [...place, ...names];
}

function describeChange({ path, isDeleted, movedTo }: FileChange): string {
  if (movedTo) return `Move ${plainName(path)}\n  to ${plainName(movedTo)}, replacing what is there`;
  return isDeleted ? `Delete ${plainName(path)}` : plainName(path);
}
