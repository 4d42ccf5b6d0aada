// The lines that would go from files and come into them.
import { useMemo } from "preact/hooks";
import type { FileChange } from "../server/shapes.ts";
import { plainName, plainText } from "./plain-text.ts";

/** Neighbouring lines of one kind together: a whole new file is one element. */
const RUNS = /(?:\+[^\n]*\n?)+|(?:-[^\n]*\n?)+|[^\n]+\n?|\n/g;
const KINDS = new Map([
  ["+", "added"],
  ["-", "removed"],
  ["…", "quiet-text"],
  ["(", "quiet-text"],
]);

/** Without what only programs need: the numbers of lines. */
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
  return files.length > 0 ? <pre class="diff">{files}</pre> : null;
}
