// Marks found words without changing the page, which may be drawn anew at any moment.

const [ALL, HERE] = ["found", "found-here"];
/** Time between two markings while the agent writes: each goes through the whole conversation. */
const MARK_AGAIN_MS = 100;

/**
 * Returns a text as a search compares it. No letter moves, so what is found there stands at the same place on the page:
 * in lower case alone, "İ" would become two letters. People without a Turkish keyboard find it, and "ı", with "i".
 */
export const forSearch = (text: string) => text.replace(/[İı]/g, "i").toLowerCase();

/** Marks the words, scrolls to them, and marks them again whenever texts are drawn anew. Returns how to end it. */
export function followFound(words: string, messageId: string | undefined): () => void {
  const [first] = markFound(words, messageId);
  if (first) bringInSight(first);
  else messageOf(messageId)?.scrollIntoView({ block: "center" });
  let timer: ReturnType<typeof setTimeout> | undefined;
  const watcher = new MutationObserver(() => {
    timer ??= setTimeout(() => {
      timer = undefined;
      markFound(words, messageId);
    }, MARK_AGAIN_MS);
  });
  const conversation = document.querySelector(".transcript .column");
  if (words && conversation) watcher.observe(conversation, { childList: true, subtree: true });
  return () => {
    watcher.disconnect();
    clearTimeout(timer);
  };
}

/** Marks the words everywhere in the conversation, and more strongly in the given message. Returns the places there. */
function markFound(words: string, messageId: string | undefined): Range[] {
  unmarkFound();
  if (!words) return [];
  const messages = [...document.querySelectorAll<HTMLElement>("[data-message]")];
  const here = messageOf(messageId);
  const places = here ? rangesOf(here, words) : [];
  const others = messages.flatMap((one) => (one === here ? [] : rangesOf(one, words)));
  CSS.highlights.set(ALL, new Highlight(...others));
  if (places.length > 0) CSS.highlights.set(HERE, new Highlight(...places));
  return places;
}

function messageOf(id: string | undefined): HTMLElement | null {
  return document.querySelector(`[data-message="${CSS.escape(id ?? "")}"]`);
}

/** Scrolls to the words themselves: they may stand deep in a long text, which can have scroll bars of its own. */
function bringInSight(words: Range): void {
  const text = words.startContainer.parentElement;
  const folded = text?.closest("details");
  if (folded) folded.open = true;
  // The browser measures exactly only what is near the view.
  text?.scrollIntoView({ block: "center" });
  for (let box = text; box?.closest(".transcript"); box = box.parentElement) {
    const [place, view] = [words.getBoundingClientRect(), box.getBoundingClientRect()];
    box.scrollTop += place.top - view.top - box.clientHeight / 2;
    const isBeside = place.left < view.left || place.right > view.right;
    if (isBeside) box.scrollLeft += place.left - view.left - box.clientWidth / 2;
  }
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
  const text = forSearch(whole);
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
