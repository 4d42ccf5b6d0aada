// Marks found words without changing the page, which may be drawn anew at any moment.

const [ALL, HERE] = ["found", "found-here"];

/** Marks the words everywhere in the conversation, more strongly in the given message, and scrolls to them there. */
export function markFound(words: string, messageId: string | undefined): void {
  unmarkFound();
  if (!words) return;
  const messages = [...document.querySelectorAll<HTMLElement>("[data-message]")];
  const here = messages.find(({ dataset }) => dataset.message === messageId);
  const [first, ...others] = here ? rangesOf(here, words) : [];
  CSS.highlights.set(
    ALL,
    new Highlight(...messages.flatMap((one) => (one === here ? [] : rangesOf(one, words)))),
  );
  if (first) CSS.highlights.set(HERE, new Highlight(first, ...others));
  const place = first?.startContainer.parentElement ?? here;
  const folded = place?.closest("details");
  if (folded) folded.open = true;
  place?.scrollIntoView({ block: "center" });
}

export function unmarkFound(): void {
  for (const name of [ALL, HERE]) CSS.highlights.delete(name);
}

/** Finds words across elements, as a part of them may be bold. */
function rangesOf(element: HTMLElement, words: string): Range[] {
  const walker = document.createTreeWalker(element, NodeFilter.SHOW_TEXT);
  const nodes: { node: Node; start: number }[] = [];
  let whole = "";
  while (walker.nextNode()) {
    nodes.push({ node: walker.currentNode, start: whole.length });
    whole += walker.currentNode.nodeValue ?? "";
  }
  const text = whole.toLowerCase();
  // Give up if a letter has another length in lower case: all places behind it would be wrong.
  if (text.length !== whole.length) return [];
  const place = (at: number): [Node, number] | undefined => {
    const found = nodes.findLast(({ start }) => start <= at);
    return found && [found.node, at - found.start];
  };
  const ranges: Range[] = [];
  for (let at = text.indexOf(words); at >= 0; at = text.indexOf(words, at + words.length)) {
    const [start, end] = [place(at), place(at + words.length - 1)];
    if (!start || !end) break;
    const range = new Range();
    range.setStart(...start);
    range.setEnd(end[0], end[1] + 1);
    ranges.push(range);
  }
  return ranges;
}
