// Finds words in the open conversation, including its earlier messages.
import { useEffect, useLayoutEffect, useMemo, useRef, useState } from "preact/hooks";
import { returnToComposer } from "../cards/focus.ts";
import { Icon } from "../cards/icons.tsx";
import type { Message } from "../server/shapes.ts";
import { followFound, forSearch, unmarkFound } from "./found-words.ts";
import { withoutMarks } from "./without-marks.ts";

interface Props {
  messages: readonly Message[];
  /** Draws the message, if it isn't in the page yet. */
  reveal: (messageId: string) => void;
  close: () => void;
}

export function FindBar({ messages, reveal, close }: Props) {
  const [words, setWords] = useState("");
  const field = useRef<HTMLInputElement>(null);
  // Blank input becomes an empty string, which finds nothing and also hides the count.
  const wanted = forSearch(words.trim());
  // Holds ids in the order of the messages. A message counts once, however often the words occur
  // in it.
  const found = useMemo(
    () => (wanted ? messages.filter((message) => textOf(message).includes(wanted)).map(({ id }) => id) : []),
    [wanted, messages],
  );
  /** The present match, counted from the newest: earlier messages may still be coming in. */
  const [fromEnd, setFromEnd] = useState(0);
  const current = found.at(-1 - fromEnd);
  // Positive steps go to earlier messages. Adding the length keeps the remainder from going
  // negative: with 5 found, -1 from 0 gives 4, the oldest match.
  const step = (by: number) => {
    if (found.length > 0) setFromEnd((fromEnd + by + found.length) % found.length);
  };
  useLayoutEffect(() => field.current?.focus(), []);
  useEffect(() => {
    if (current) reveal(current);
    // Wait until new messages are drawn.
    let end = () => {};
    const drawing = requestAnimationFrame(() => {
      end = followFound(wanted, current);
    });
    // Runs before the next match is followed. Until the frame has come, `end` does nothing, so the
    // frame itself must be cancelled too.
    return () => {
      cancelAnimationFrame(drawing);
      end();
    };
  }, [wanted, current]);
  // Ending `followFound` only stops its watching and leaves the marks, so they are cleared here
  // when the bar goes away.
  useEffect(() => unmarkFound, []);
  const leave = () => {
    close();
    returnToComposer();
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // Only in the field does Enter step, to the earlier match, or with Shift to the later one. On
    // a button it must still press that button.
    if (event.key === "Enter" && event.target === field.current) step(event.shiftKey ? -1 : 1);
    else if (event.key === "Escape") leave();
    else return;
    event.preventDefault();
    // Escape would also stop the agent.
    event.stopPropagation();
  };
  // Counts from the oldest: with 5 found, the newest shows "5 of 5" and the one before it "4 of
  // 5".
  const count = found.length === 0 ? "Not found" : `${found.length - fromEnd} of ${found.length}`;
  return (
    <div class="find-place">
      <search class="find-bar" onKeyDown={onKeyDown}>
        <input
          type="search"
          ref={field}
          value={words}
          dir="auto"
          autocomplete="off"
          aria-label="Find in this conversation"
          placeholder="Find in this conversation"
          onInput={(event) => {
            setWords(event.currentTarget.value);
            // Other words give another list, so start again at its newest match.
            setFromEnd(0);
          }}
        />
        <span aria-live="polite">{wanted && count}</span>
        <button type="button" class="plain up" aria-label="The one before" onClick={() => step(1)}>
          <Icon name="down" />
        </button>
        <button type="button" class="plain" aria-label="The next one" onClick={() => step(-1)}>
          <Icon name="down" />
        </button>
        <button type="button" class="plain" aria-label="Close the search" onClick={leave}>
          <Icon name="cross" />
        </button>
      </search>
    </div>
  );
}

/**
 * Keyed by the message object, so an entry can go when its message does. A message changed in
 * place would keep its old text here.
 */
const texts = new WeakMap<Message, string>();

function textOf(message: Message): string {
  const known = texts.get(message);
  if (known !== undefined) return known;
  // Parts of other kinds, such as tools, add no words. The line breaks keep a match from running
  // from one part into the next.
  const written = message.parts.map((part) =>
    part.kind === "text" ? part.text : part.kind === "file" ? part.name : "",
  );
  const text = forSearch(withoutMarks(written.join("\n")));
  texts.set(message, text);
  return text;
}
