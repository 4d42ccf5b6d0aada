// Marks the names of files in the agent's words, so that the person can open a menu on them. Only the desktop app has
// this menu.
import { ownPathOf } from "@tidewell/types/attached-path.ts";

export const canOpenFiles = window.__TIDEWELL_DESKTOP__ !== undefined;

/** Files whose names often contain blanks. */
const DOCUMENT =
  /\.(csv|docx?|epub|gif|jpe?g|key|md|mp[34]|numbers|od[pst]|pages|pdf|png|pptx?|rtf|txt|wav|webp|xlsx?|zip)$/i;
/** Files whose names have none: a text with blanks is rather a command. */
const SOURCE =
  /^\S+\.(c|cc|conf|cpp|cs|css|env|go|h|html?|ini|ipynb|java|js|json|jsonc|jsx|kt|lock|log|mjs|php|py|rb|rs|sh|sql|svg|swift|tex|toml|tsx?|vue|xml|ya?ml)$/i;
/** A command with what stands behind it, such as "/read notes.md". */
const COMMAND = /^\/[a-z\d-]+\s/;
const MAX_LENGTH = 400;

/**
 * Returns the file that a piece of text names, without a line number behind it. Returns undefined if the text names
 * none.
 */
export function fileNamedBy(text: string): string | undefined {
  const name = text.trim().replace(/(:\d+){1,2}$/, "");
  if (name.length > MAX_LENGTH || /[\n*?<>|]|:\/\//.test(name) || COMMAND.test(name)) return undefined;
  return DOCUMENT.test(name) || SOURCE.test(name) ? name : undefined;
}

/**
 * Returns the file to which a link leads: a path below the workspace's folder or from the root, or a "file:" address.
 * Returns undefined for all else, also for network folders: asking for one would tell another computer.
 */
export function fileLinkedBy(address: string): string | undefined {
  const [path = ""] = address.replace(/^file:\/\/(localhost)?(?=\/)/i, "").split(/[?#]/);
  let name: string;
  try {
    name = decodeURIComponent(path).replace(/(:\d+){1,2}$/, "");
  } catch {
    return undefined;
  }
  // An address writes "/C:/notes.md" for a path on Windows.
  name = name.replace(/^\/(?=[a-z]:[\\/])/i, "");
  const isElsewhere = /^[\\/]{2}/.test(name) || /^[a-z][a-z\d+.-]+:/i.test(name);
  const isReadable = name.length <= MAX_LENGTH && !/[\p{Cc}*?<>|]/u.test(name);
  return name && !isElsewhere && isReadable ? name : undefined;
}

/** Returns the attributes for the name of an attached file. For the app's copy, they name the person's own file. */
export function attachedMark(name: string, address = ""): Record<string, string> {
  const path = fileLinkedBy(address);
  return fileMark(path && ownPathOf(path), name);
}

/** Returns the attributes for an element that stands for the file. The menu shows the name. */
export function fileMark(path: string | undefined, name = path): Record<string, string> {
  if (!path || !canOpenFiles) return {};
  return {
    "data-file": path,
    "data-name": name ?? "",
    role: "button",
    tabindex: "0",
    "aria-haspopup": "menu",
  };
}

/** Marks an element that no component has made, such as a link in the agent's Markdown. */
export function mark(element: Element, path: string | undefined): void {
  for (const [name, value] of Object.entries(fileMark(path))) element.setAttribute(name, value);
}
