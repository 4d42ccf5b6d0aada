// Turns the agent's text into HTML that can do nothing but be read. What it may hold is listed; all else is dropped.
import DOMPurify from "dompurify";
import { Marked } from "marked";
import { fileMark, fileNamedBy } from "../files/file-marks.ts";

const TAGS =
  "a b blockquote br code del em h1 h2 h3 h4 h5 h6 hr i kbd li ol p pre s strong sub sup table tbody td th thead tr ul";

/** Neither classes nor ids: the agent's text must not pass for a part of the app. */
const RULES = {
  ALLOWED_TAGS: TAGS.split(" "),
  ALLOWED_ATTR: ["href", "title", "start", "align"],
  ALLOW_ARIA_ATTR: false,
  ALLOW_DATA_ATTR: false,
  ALLOWED_URI_REGEXP: /^(https?|mailto):/i,
};

/** Longer texts are shown as they are. */
const MAX_LENGTH = 200_000;

const marked = new Marked({
  gfm: true,
  breaks: true,
  renderer: {
    // Written out, as in an answer about HTML. Only line breaks have no other form inside tables.
    html: ({ text }) => (/^<br\s*\/?>$/i.test(text.trim()) ? "<br>" : escapeHtml(text)),
    // An image would be fetched, and its address could carry away what the agent has read. So it is a link.
    image: ({ href, text }) => `<a href="${escapeHtml(href)}">${escapeHtml(text || href)}</a>`,
    checkbox: ({ checked }) => (checked ? "☑ " : "☐ "),
  },
});

const purifier = DOMPurify(window);
purifier.addHook("afterSanitizeAttributes", (element) => {
  // A link to a file has lost its address, as the page must not go there.
  const isLink = element.tagName === "A" && !element.hasAttribute("href") && !element.querySelector("code");
  if (isLink || (element.tagName === "CODE" && !element.closest("pre, a[href]"))) {
    const mark = fileMark(fileNamedBy(element.textContent));
    for (const [name, value] of Object.entries(mark)) element.setAttribute(name, value);
  }
  if (element.tagName !== "A" || !element.hasAttribute("href")) return;
  element.setAttribute("target", "_blank");
  element.setAttribute("rel", "noopener noreferrer");
});

/** Returns undefined if the text can't be read as Markdown. */
export function renderMarkdown(text: string): string | undefined {
  if (text.length > MAX_LENGTH) return undefined;
  try {
    return purifier.sanitize(marked.parse(text, { async: false }), RULES);
  } catch {
    // Such as thousands of quotes within each other.
    return undefined;
  }
}

function escapeHtml(text: string): string {
  return text.replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`);
}
