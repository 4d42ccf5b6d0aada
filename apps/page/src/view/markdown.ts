// Turns the agent's text into HTML that can do nothing but be read. What it may hold is listed; all else is dropped.
import DOMPurify from "dompurify";
import type { Token } from "marked";
import { fileLinkedBy, fileMark, fileNamedBy } from "../files/file-marks.ts";
import { toHtml } from "./reading.ts";

const TAGS =
  "a b blockquote br code del details em h1 h2 h3 h4 h5 h6 hr i kbd li ol p pre s strong sub summary sup table tbody td th thead tr ul";

/** Neither classes nor ids: the agent's text must not pass for a part of the app. */
const RULES = {
  ALLOWED_TAGS: TAGS.split(" "),
  ALLOWED_ATTR: ["href", "title", "start", "align"],
  ALLOW_ARIA_ATTR: false,
  ALLOW_DATA_ATTR: false,
  ALLOWED_URI_REGEXP: /^(https?|mailto):/i,
  // All others must look like an address.
  ADD_URI_SAFE_ATTR: ["start", "align"],
};

const purifier = DOMPurify(window);
/** The page must not go to a link's file, so its address is gone when the link has been made safe. */
const linkedFiles = new WeakMap<Element, string>();
purifier.addHook("beforeSanitizeAttributes", (element) => {
  const file = element.tagName === "A" && fileLinkedBy(element.getAttribute("href") ?? "");
  if (file) linkedFiles.set(element, file);
});
purifier.addHook("afterSanitizeAttributes", (element) => {
  // With its marks at the side where its text begins.
  if (/^(UL|OL|BLOCKQUOTE)$/.test(element.tagName)) element.setAttribute("dir", "auto");
  if (/^T[DH]$/.test(element.tagName) && isShort(element.textContent)) element.setAttribute("data-short", "");
  // The box that stands for a mark is one already.
  if (element.tagName === "LI" && /^\s*[☐☑]/.test(element.textContent)) element.setAttribute("data-task", "");
  if (element.tagName === "OL")
    element.setAttribute("style", `--digits: ${String(lastNumber(element)).length}`);
  const isName = element.tagName === "CODE" && !element.closest("pre, a");
  // The address of a link decides, whatever its text says.
  const file = isName ? fileNamedBy(element.textContent) : linkedFiles.get(element);
  for (const [name, value] of Object.entries(fileMark(file))) element.setAttribute(name, value);
  if (element.tagName !== "A" || !element.hasAttribute("href")) return;
  element.setAttribute("target", "_blank");
  element.setAttribute("rel", "noopener noreferrer");
});

/** A few words; or a date or a sum, which is hard to read on two lines. */
function isShort(text: string): boolean {
  const isFigure = text.length <= 24 && /\d/.test(text) && !/\p{L}{5}/u.test(text);
  return text.length <= 18 || isFigure;
}

function lastNumber(list: Element): number {
  return Number(list.getAttribute("start") ?? 1) + list.children.length - 1;
}

/** Returns undefined if that fails. */
export function renderMarkdown(tokens: readonly Token[]): string | undefined {
  try {
    // A tag may be opened in one block and closed in another.
    const isOne = tokens.some(({ type }) => type === "html");
    return isOne ? render(tokens) : tokens.map(renderBlock).join("");
  } catch {
    return undefined;
  }
}

/** While the agent writes, all blocks but the last stay as they are. */
const rendered = new WeakMap<Token, string>();

function renderBlock(token: Token): string {
  const html = rendered.get(token) ?? render([token]);
  rendered.set(token, html);
  return html;
}

function render(tokens: readonly Token[]): string {
  return purifier.sanitize(toHtml(tokens), RULES);
}
