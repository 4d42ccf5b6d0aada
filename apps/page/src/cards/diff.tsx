// Shows which lines a change removes from files and adds to them.
import { useLayoutEffect, useMemo, useRef } from "preact/hooks";
import type { FileChange } from "../server/shapes.ts";
import { plainName, plainText } from "./plain-text.ts";

/** Matches neighbouring lines of one kind together, so that a whole new file is one element. */
const RUNS = /(?:\+[^\n]*\n?)+|(?:-[^\n]*\n?)+|[^\n]+\n?|\n/g;
const KINDS = new Map([
  ["+", "added"],
  ["-", "removed"],
  ["…", "quiet-text"],
  ["(", "quiet-text"],
]);

/** Leaves out what only programs need: the numbers of lines. */
function forPeople(diff: string): string {
  return plainText(diff.replaceAll("\r\n", "\n"))
    .replace(/^@@ [^\n]*\n/, "")
    .replace(/^@@ [^\n]*$/gm, "…")
    .replace(/^\\ No newline at end of file$/gm, "(no line break at the end)");
}

export function Diff({ changes }: { changes: readonly FileChange[] }) {
  const files = useMemo(
    () =>
      changes
        .filter(({ diff }) => diff)
        .map(({ path, diff }) => (
          <span key={path}>
            {changes.length > 1 && <strong>{`${plainName(path)}\n`}</strong>}
            {(forPeople(diff).match(RUNS) ?? []).map((run, at) => (
              <span key={at} class={KINDS.get(run.charAt(0))}>
                {run}
              </span>
            ))}
          </span>
        )),
    [changes],
  );
  const place = useRef<HTMLPreElement>(null);
  const isThere = files.length > 0;
  useLayoutEffect(() => (place.current ? keepFirstChangeInSight(place.current) : undefined), [isThere]);
  return isThere ? (
    <pre class="diff" ref={place}>
      {files}
    </pre>
  ) : null;
}

/**
 * Keeps the first change in sight until the person scrolls, however the space changes. Returns the function that stops
 * this.
 */
function keepFirstChangeInSight(place: HTMLElement): () => void {
  const change = place.querySelector(".added, .removed");
  const watcher = new ResizeObserver(() => {
    // Scroll past the unchanged lines above the change. With several files, the first file's name stands there, and
    // stays in sight.
    if (!change || place.querySelector("strong")) return;
    place.scrollTop += change.getBoundingClientRect().top - place.getBoundingClientRect().top;
  });
  watcher.observe(place);
  const stop = () => watcher.disconnect();
  for (const type of ["wheel", "pointerdown", "keydown"])
    place.addEventListener(type, stop, { passive: true });
  return stop;
}
