// Updates an element to new HTML by changing only what is different. The person's selection survives in a text that is
// still being written.

/** `html` must be safe already. */
export function updateHtml(place: Element, html: string): void {
  const next = document.createElement("template");
  next.innerHTML = html;
  updateChildren(place, next.content);
}

function updateChildren(place: ParentNode, next: ParentNode): void {
  const old = [...place.childNodes];
  const now = [...next.childNodes];
  for (const [index, node] of now.entries()) {
    const before = old[index];
    if (!before) place.append(node);
    else if (before instanceof Text && node instanceof Text) updateText(before, node.data);
    else if (before instanceof Element && node instanceof Element && isSameTag(before, node))
      updateChildren(before, node);
    else before.replaceWith(node);
  }
  for (const node of old.slice(now.length)) node.remove();
}

/** Changes a text from the first difference on, and leaves the beginning alone. */
function updateText(text: Text, next: string): void {
  const { data } = text;
  let same = 0;
  while (same < data.length && data[same] === next[same]) same++;
  if (same < data.length || same < next.length) text.replaceData(same, data.length - same, next.slice(same));
}

function isSameTag(one: Element, other: Element): boolean {
  // Of the name of a file, compare only the name: once it is on the page, it gets further attributes that the new HTML
  // doesn't have yet.
  const name = one.getAttribute("data-name");
  if (name !== null) return name === other.getAttribute("data-name");
  return one.cloneNode(false).isEqualNode(other.cloneNode(false));
}
