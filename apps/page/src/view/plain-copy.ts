// Copies the conversation's words for other programs: with their tables, lists and bold, but without the window's
// colours. In a letter, the light text of a dark window would stand on dark bars.

/** Elements without which the selected ones would lose their meaning. */
const AROUND = new Set(["ul", "ol", "table", "thead", "tbody", "tr", "pre"]);
/** Attributes that say something in other programs, too. */
const KEPT = new Set(["href", "start", "colspan", "rowspan", "align", "dir"]);

export function copyWithoutColours(event: ClipboardEvent): void {
  const selection = getSelection();
  if (!event.clipboardData || !selection || selection.isCollapsed) return;
  const range = selection.getRangeAt(0);
  const copied = document.createElement("div");
  copied.append(range.cloneContents());
  for (let place: Node | null = range.commonAncestorContainer; place; place = place.parentNode) {
    if (!(place instanceof Element) || !AROUND.has(place.localName)) continue;
    const around = document.createElement(place.localName);
    around.append(...copied.childNodes);
    copied.append(around);
  }
  for (const element of copied.querySelectorAll("*")) {
    if (element.matches("button, svg, [hidden]")) element.remove();
    for (const name of element.getAttributeNames()) if (!KEPT.has(name)) element.removeAttribute(name);
  }
  event.clipboardData.setData("text/html", copied.innerHTML);
  event.clipboardData.setData("text/plain", selection.toString());
  event.preventDefault();
}
