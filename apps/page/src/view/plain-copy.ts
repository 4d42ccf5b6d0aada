// Copies the conversation's words for other programs: with their tables, lists and bold, but without the window's
// colours. In a letter, the light text of a dark window would stand on dark bars.

/** Elements that are copied along if only something within them is selected, such as the list around its items. */
const AROUND = new Set(["ul", "ol", "table", "thead", "tbody", "tr", "pre"]);
/** Words that were selected within a single one of these are copied without the list or table around it. */
const WITH_WORDS = "li, td, th";
/** Texts that stand as they were typed. */
const TYPED = ".words, .plain";
/** Attributes that say something in other programs, too. */
const KEPT = new Set(["href", "start", "colspan", "rowspan", "align", "dir"]);

export function copyWithoutColours(event: ClipboardEvent): void {
  const selection = getSelection();
  if (!event.clipboardData || !selection || selection.isCollapsed) return;
  const range = selection.getRangeAt(0);
  const copied = document.createElement("div");
  copied.append(range.cloneContents());
  const { commonAncestorContainer: common } = range;
  const inside = common instanceof Element ? common : common.parentElement;
  for (const text of inside?.closest(TYPED) ? [copied] : copied.querySelectorAll(TYPED))
    text.innerHTML = text.innerHTML.replaceAll("\n", "<br>");
  for (let place = inside; place && !place.matches(WITH_WORDS); place = place.parentElement) {
    if (!AROUND.has(place.localName)) continue;
    const around = document.createElement(place.localName);
    around.append(...copied.childNodes);
    copied.append(around);
  }
  for (const element of copied.querySelectorAll("*")) {
    // A selection of whole lines ends in the next one, of which nothing was selected.
    if (element.matches("button, svg, [hidden], li:empty")) element.remove();
    for (const name of element.getAttributeNames()) if (!KEPT.has(name)) element.removeAttribute(name);
  }
  event.clipboardData.setData("text/html", copied.innerHTML);
  event.clipboardData.setData("text/plain", selection.toString());
  event.preventDefault();
}
