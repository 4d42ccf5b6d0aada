// Names of files in the agent's words, marked so that the person can do something with the file. Only the desktop app can.

const canOpenFiles = window.__TIDEWELL_DESKTOP__ !== undefined;

/** These are often called with blanks. */
const DOCUMENT =
  /\.(csv|docx?|epub|gif|jpe?g|key|md|mp[34]|numbers|od[pst]|pages|pdf|png|pptx?|rtf|txt|wav|webp|xlsx?|zip)$/i;
/** Of these, a text with blanks is rather a command. */
const SOURCE =
  /^\S+\.(c|cc|conf|cpp|cs|css|env|go|h|html?|ini|ipynb|java|js|json|jsonc|jsx|kt|lock|log|mjs|php|py|rb|rs|sh|sql|svg|swift|tex|toml|tsx?|vue|xml|ya?ml)$/i;
const MAX_LENGTH = 400;

/** The file that a piece of text names; undefined if it names none. A line number behind it is no part of the name. */
export function fileNamedBy(text: string): string | undefined {
  const name = text.trim().replace(/(:\d+){1,2}$/, "");
  if (name.length > MAX_LENGTH || /[\n*?<>|]|:\/\//.test(name)) return undefined;
  return DOCUMENT.test(name) || SOURCE.test(name) ? name : undefined;
}

/**
 * The file to which a link leads: a path, below the workspace's folder or from the root, or a "file:" address. Undefined
 * for all else, and for the folders of other computers, which must not learn of it.
 */
export function fileLinkedBy(address: string): string | undefined {
  const [path = ""] = address.replace(/^file:\/\/(localhost)?(?=\/)/i, "").split(/[?#]/);
  let name: string;
  try {
    name = decodeURIComponent(path).replace(/(:\d+){1,2}$/, "");
  } catch {
    return undefined;
  }
  // "/C:/notes.md" in an address.
  name = name.replace(/^\/(?=[a-z]:[\\/])/i, "");
  const isElsewhere = /^[\\/]{2}/.test(name) || /^[a-z][a-z\d+.-]+:/i.test(name);
  const isReadable = name.length <= MAX_LENGTH && !/[\p{Cc}*?<>|]/u.test(name);
  return name && !isElsewhere && isReadable ? name : undefined;
}

/** For an element that stands for the file. */
export function fileMark(path: string | undefined): Record<string, string> {
  if (!path || !canOpenFiles) return {};
  return { "data-file": path, role: "button", tabindex: "0", "aria-haspopup": "menu" };
}
