// Shows a text of any length as it stands. The parts of a long one are laid out only when they can be seen.

const RUN_LENGTH = 10_000;
/** Estimated number of characters in a line. */
const LINE_LENGTH = 95;

/** Shows the text. With `isCode`, lines are never broken. */
export function LongText({ text, isCode }: { text: string; isCode?: boolean }) {
  if (text.length <= RUN_LENGTH) return <>{text}</>;
  return (
    <span class="runs">
      {divideText(text).map((run, index) => (
        <span key={index} style={sizeOf(run, isCode ? Number.POSITIVE_INFINITY : LINE_LENGTH)}>
          {run}
        </span>
      ))}
    </span>
  );
}

/** Estimates the height of a text that isn't laid out yet. */
export function sizeOf(text: string, lineLength = LINE_LENGTH) {
  const breaks = text.split("\n").length - 1;
  return { containIntrinsicSize: `auto 0px auto ${Math.ceil(breaks + text.length / lineLength)}lh` };
}

/** Divides a text into runs, if possible at the end of a line, else between two words. */
export function divideText(text: string): string[] {
  const runs: string[] = [];
  let start = 0;
  while (text.length - start > RUN_LENGTH) {
    const last = start + RUN_LENGTH - 1;
    const end = ["\n", " "].map((sign) => text.lastIndexOf(sign, last)).find((at) => at >= start) ?? last;
    // Keep the two halves of a character together, such as those of an emoji.
    const isHalf = /[\uD800-\uDBFF]/.test(text.charAt(end));
    runs.push(text.slice(start, isHalf ? end : end + 1));
    start += (runs.at(-1) ?? "").length;
  }
  return [...runs, text.slice(start)];
}
