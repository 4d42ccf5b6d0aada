// Turns the agent's text into harmless HTML. Allowed tags and attributes are listed, and all others are dropped.
import DOMPurify from "dompurify";
import type { Token } from "marked";
import { fileLinkedBy, fileNamedBy, mark } from "../files/file-marks.ts";
import { toHtml } from "./reading.ts";

const TAGS =
  "a b blockquote br code del details em h1 h2 h3 h4 h5 h6 hr i kbd li ol p pre s strong sub summary sup table tbody td th thead tr ul";

/** Classes and ids are left out, as the agent's text must not pass for a part of the app. */
const RULES = {
  ALLOWED_TAGS: TAGS.split(" "),
  ALLOWED_ATTR: ["href", "title", "start", "align"],
  ALLOW_ARIA_ATTR: false,
  ALLOW_DATA_ATTR: false,
  ALLOWED_URI_REGEXP: /^(https?|mailto):/i,
  // Without this, the values of these attributes would have to look like an address.
  ADD_URI_SAFE_ATTR: ["start", "align"],
};

const purifier = DOMPurify(window);
/** Files to which links lead. The page must not open them, so making a link safe removes its address. */
const linkedFiles = new WeakMap<Element, string>();
purifier.addHook("beforeSanitizeAttributes", (element) => {
  const file = element.tagName === "A" && fileLinkedBy(element.getAttribute("href") ?? "");
  if (file) linkedFiles.set(element, file);
});
purifier.addHook("afterSanitizeAttributes", (element) => {
  // Puts the marks of lists and quotes at the side where their text begins.
  if (/^(UL|OL|BLOCKQUOTE)$/.test(element.tagName)) element.setAttribute("dir", "auto");
  if (/^T[DH]$/.test(element.tagName) && isShort(element.textContent)) element.setAttribute("data-short", "");
  // The box before a task replaces the mark of the list.
  if (element.tagName === "LI" && /^\s*[☐☑]/.test(element.textContent)) element.setAttribute("data-task", "");
  if (element.tagName === "OL")
    element.setAttribute("style", `--digits: ${String(lastNumber(element)).length}`);
  // Whether there is a file of this name is asked when the text is on the page.
  const name = element.tagName === "CODE" && !element.closest("pre, a") && fileNamedBy(element.textContent);
  if (name) element.setAttribute("data-name", name);
  // Go by the address of a link, whatever its text says.
  mark(element, linkedFiles.get(element));
  if (element.tagName !== "A" || !element.hasAttribute("href")) return;
  element.setAttribute("target", "_blank");
  element.setAttribute("rel", "noopener noreferrer");
});

/** Tells whether a cell should stay on one line: a few words, or a date or a sum, which is hard to read on two. */
function isShort(text: string): boolean {
  const isFigure = text.length <= 24 && /\d/.test(text) && !/\p{L}{5}/u.test(text);
  return text.length <= 18 || isFigure;
}

function lastNumber(list: Element): number {
  return Number(list.getAttribute("start") ?? 1) + list.children.length - 1;
}

/** Returns undefined if the text can't be rendered. */
export function renderMarkdown(tokens: readonly Token[]): string | undefined {
  try {
    // With HTML, render all blocks as one: a tag may be opened in one and closed in another.
    const isOne = tokens.some(({ type }) => type === "html");
    return isOne ? render(tokens) : tokens.map(renderBlock).join("");
  } catch {
    return undefined;
  }
}

/** The HTML of each block. While the agent writes, all blocks but the last stay as they are. */
const rendered = new WeakMap<Token, string>();

function renderBlock(token: Token): string {
  const html = rendered.get(token) ?? render([token]);
  rendered.set(token, html);
  return html;
}

function render(tokens: readonly Token[]): string {
  return purifier.sanitize(toHtml(tokens), RULES);
}
