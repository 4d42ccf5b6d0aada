// Text of any length as it stands. A long one is laid out only where it can be seen.

const RUN_LENGTH = 10_000;
/** About as many signs have room in a line. */
const LINE_LENGTH = 95;

/** Lines of code are never broken. */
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

/** How much room a text takes while it isn't laid out. */
export function sizeOf(text: string, lineLength = LINE_LENGTH) {
  const breaks = text.split("\n").length - 1;
  return { containIntrinsicSize: `auto 0px auto ${Math.ceil(breaks + text.length / lineLength)}lh` };
}

/** At the end of a line if there is one, else between two words. */
export function divideText(text: string): string[] {
  const runs: string[] = [];
  let start = 0;
  while (text.length - start > RUN_LENGTH) {
    const last = start + RUN_LENGTH - 1;
    const end = ["\n", " "].map((sign) => text.lastIndexOf(sign, last)).find((at) => at >= start) ?? last;
    // Both halves of a sign stay together.
    const isHalf = /[\uD800-\uDBFF]/.test(text.charAt(end));
    runs.push(text.slice(start, isHalf ? end : end + 1));
    start += (runs.at(-1) ?? "").length;
  }
  return [...runs, text.slice(start)];
}
