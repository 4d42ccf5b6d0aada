// Where the person writes. What is written here outlives a reload.
import { useLayoutEffect, useRef, useState } from "preact/hooks";
import type { Memory } from "../model/memory.ts";
import { Icon } from "./icons.tsx";

interface Props {
  /** Of the conversation; each has a draft of its own. */
  draftName: string;
  memory: Memory;
  isReady: boolean;
  isWorking: boolean;
  send: (prompt: string) => Promise<boolean>;
  stop: () => Promise<void>;
}

export function Composer({ draftName, memory, isReady, isWorking, send, stop }: Props) {
  const [draft, setDraft] = useState(() => memory.recall(draftName));
  const field = useRef<HTMLTextAreaElement>(null);
  useLayoutEffect(() => {
    field.current?.focus();
    field.current?.setSelectionRange(draft.length, draft.length);
  }, []);

  const write = (text: string) => {
    setDraft(text);
    memory.keep(draftName, text);
  };
  const submit = async () => {
    const prompt = draft.trim();
    if (!prompt || !isReady) return;
    write("");
    // What failed to arrive is written again, unless something new is there.
    if (!(await send(prompt)) && !field.current?.value) write(prompt);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== "Enter" || event.shiftKey || event.isComposing) return;
    event.preventDefault();
    void submit();
  };
  const showsStop = isWorking && !draft.trim();
  return (
    <form
      class="composer"
      onSubmit={(event) => {
        event.preventDefault();
        void (showsStop ? stop() : submit());
      }}
    >
      <textarea
        ref={field}
        rows={1}
        value={draft}
        dir="auto"
        aria-label="Message"
        placeholder="Write a message"
        onInput={(event) => write(event.currentTarget.value)}
        onKeyDown={onKeyDown}
      />
      {showsStop ? (
        <button type="submit" class="round" aria-label="Stop" title="Stop (Esc)">
          <Icon name="stop" />
        </button>
      ) : (
        <button
          type="submit"
          class="round primary"
          aria-label="Send"
          title="Send (Enter)"
          disabled={!isReady || !draft.trim()}
        >
          <Icon name="send" />
        </button>
      )}
    </form>
  );
}
