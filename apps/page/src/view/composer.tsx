// The message field. What is written in it survives a reload.
import { isShortcut } from "@tidewell/types/shortcuts.ts";
import { useEffect, useLayoutEffect, useRef, useState } from "preact/hooks";
import { isForBrowser } from "../cards/focus.ts";
import { Icon } from "../cards/icons.tsx";
import { type Memory, messageIn } from "../model/memory.ts";
import { requestsHere } from "../model/requests.ts";
import type { State } from "../model/state.ts";
import type { Workbench } from "../model/workbench.ts";
import { AttachButton, AttachmentList, useDrop } from "./attachments.tsx";
import { ModelPicker } from "./model-picker.tsx";

/**
 * Number of characters from which pasted text becomes a file. A large table would take minutes in the message field,
 * and again at each start.
 */
const LONGEST_PASTE = 200_000;

/**
 * Keys that scroll the conversation, and by how much of its height. People read there while they write, and a message
 * is seldom longer than the field.
 */
const PAGE_KEYS = new Map([
  ["PageUp", -0.9],
  ["PageDown", 0.9],
]);

/**
 * The browser pastes where the focus is after these keys. Its event "paste" wouldn't do in their place, as on Linux it
 * also comes of a middle click on any text.
 */
const PASTE_KEYS = ["CommandOrControl+V", "CommandOrControl+Shift+V", "Shift+Insert"];

interface Props {
  /** Name of the conversation's draft. */
  draftName: string;
  state: State;
  memory: Memory;
  workbench: Workbench;
  openSettings: (page: string) => void;
}

export function Composer({ draftName, state, memory, workbench, openSettings }: Props) {
  const { phase, signIn, busy, conversationId, sending, changedDrafts } = state;
  const { attachments } = workbench;
  const [draft, setDraft] = useState(() => memory.recall(draftName));
  const field = useRef<HTMLTextAreaElement>(null);
  /** Where a message goes back that wasn't taken. Its conversation may have begun since it was sent. */
  const latestDraft = useRef(draftName);
  latestDraft.current = draftName;
  useLayoutEffect(() => {
    // Take the focus only if nothing has it. The field also changes by itself, when somebody else deletes the
    // conversation, and by then the person may be elsewhere.
    if (document.activeElement === document.body && !isForBrowser()) field.current?.focus();
    field.current?.setSelectionRange(draft.length, draft.length);
  }, []);
  // Show a changed draft before the next key, which would write over it.
  useLayoutEffect(() => setDraft(memory.recall(draftName)), [changedDrafts, draftName]);

  const write = (text: string) => {
    setDraft(text);
    // A message that is being changed must no longer be sent by itself.
    if (awaited && !text.startsWith(awaited.text)) setAwaited(undefined);
    memory.keep(draftName, text);
  };
  const files = state.attachments.filter((one) => one.draft === draftName);
  const add = (added: Iterable<File>, areOnDisk?: boolean) => attachments.add(draftName, added, areOnDisk);
  useDrop(add);
  const isEmpty = !draft.trim() && files.length === 0;
  const isArriving = files.some(({ file }) => !file);
  // Wait also while the connection is lost or has failed, as it is tried again by itself.
  const isHeldUp = isArriving || phase.name !== "ready" || signIn === "unchecked";
  /** The beginning of the draft that waits for its files, or for the engine, and the ids of these files. */
  const [awaited, setAwaited] = useState<{ text: string; fileIds: readonly string[] }>();
  /** Whether an input method is putting letters together. Another text in the field would cut them in half. */
  const [isComposing, setComposing] = useState(false);
  // Before the next key, which would be lost.
  useLayoutEffect(() => {
    if (awaited === undefined || isHeldUp || isComposing) return;
    setAwaited(undefined);
    // Don't send the message by itself if the upload of a file has failed, or if an earlier one has come back above it.
    const own = files.filter(({ id }) => awaited.fileIds.includes(id));
    if (own.length === awaited.fileIds.length && draft.startsWith(awaited.text))
      void submit(awaited.text, own);
  }, [awaited, isHeldUp, isComposing]);
  const isAwaiting = awaited !== undefined;
  const isLeftWaiting = useRef(false);
  isLeftWaiting.current = isAwaiting;
  useEffect(() => () => void (isLeftWaiting.current && workbench.prompts.tellUnsent(draftName)), [draftName]);

  /** Lets the draft wait. What is written next stands on a line of its own. Sent in time, it joins this message. */
  const wait = () => {
    const text = draft.trim() && `${draft.trimEnd()}\n`;
    write(text);
    setAwaited({ text, fileIds: files.map(({ id }) => id) });
  };
  /** Sends the draft with its files, or the beginning of both. */
  const submit = async (written = draft, own = files) => {
    if (isEmpty) return;
    if (isHeldUp) return wait();
    const text = messageIn(written);
    const prompt = { text, files: own.flatMap(({ file }) => file ?? []) };
    const questions = requestsHere(state.questions, state);
    // Empty the field only now that the message is noted as on its way: the page may end at any moment.
    const sending = workbench.prompts.send(prompt);
    write(draft.slice(written.length));
    attachments.remove(own);
    if (!(await sending)) return workbench.prompts.takeBack(latestDraft.current, text, own);
    // A message also answers open questions. The agent reads it once it no longer waits for them.
    for (const question of questions) void workbench.answers.skipQuestion(question);
  };
  useEffect(() => takeLooseKeys(() => field.current), []);
  const onKeyDown = (event: KeyboardEvent) => {
    const pages = PAGE_KEYS.get(event.key);
    if (pages) {
      event.preventDefault();
      const transcript = document.querySelector(".transcript");
      transcript?.scrollBy({ top: pages * transcript.clientHeight });
    }
    if (event.key !== "Enter" || event.shiftKey || event.isComposing) return;
    event.preventDefault();
    // Ignore an Enter that is still held down from answering a question.
    if (!event.repeat) void submit();
  };
  const onPaste = (event: ClipboardEvent) => {
    const { clipboardData } = event;
    if (!clipboardData) return;
    const text = clipboardData.getData("text/plain");
    const isLong = text.length > LONGEST_PASTE;
    // Text that was copied from a document comes with a picture of itself, so take the text.
    if (!isLong && clipboardData.types.includes("text/plain")) return;
    const pasted = isLong
      ? [new File([text], "Pasted text.txt", { type: "text/plain" })]
      : clipboardData.files;
    if (pasted.length === 0) return;
    event.preventDefault();
    add(pasted, !isLong && [...clipboardData.items].some((item) => item.webkitGetAsEntry() !== null));
  };
  const isWorking = busy.has(conversationId) || sending.some((one) => one.conversationId === conversationId);
  const stop = () => {
    void workbench.conversations.stop();
    field.current?.focus();
  };
  return (
    <form
      class="composer"
      onMouseDown={(event) => {
        const others = "[popovertarget], [type=submit], textarea, input, li, .menu";
        if (event.target instanceof Element && event.target.closest(others)) return;
        event.preventDefault();
        // Don't scroll: a button would move away under the pointer.
        field.current?.focus({ preventScroll: true });
      }}
      onSubmit={(event) => {
        event.preventDefault();
        void submit();
        // Focus the field, as the pressed button may disappear or become another one.
        field.current?.focus();
      }}
    >
      <AttachmentList files={files} remove={(one) => attachments.discard([one])} />
      <textarea
        ref={field}
        rows={1}
        // The browser would keep the text in files of its own, which this page can't delete.
        autocomplete="off"
        value={draft}
        dir="auto"
        aria-label="Message"
        placeholder="Write a message"
        onInput={(event) => write(event.currentTarget.value)}
        onKeyDown={onKeyDown}
        onPaste={onPaste}
        onCompositionStart={() => setComposing(true)}
        onCompositionEnd={() => setComposing(false)}
      />
      <div class="composer-bar">
        <AttachButton add={add} />
        <ModelPicker
          models={workbench.models}
          draftName={draftName}
          state={state}
          isWriting={!isEmpty}
          openSettings={() => openSettings("models")}
        />
        {isWorking && (
          <button
            type="button"
            class="round"
            aria-label="Stop"
            title="Stop (Esc)"
            // Ignore the second half of a double click on "Send", which stood in this place.
            onClick={(event) => event.detail > 1 || stop()}
          >
            <Icon name="stop" />
          </button>
        )}
        {(!isWorking || !isEmpty) && (
          <button
            type="submit"
            class="round primary"
            aria-label={isAwaiting ? "Sending as soon as it can go" : "Send"}
            title="Send (Enter)"
            disabled={isEmpty || isAwaiting}
          >
            {isAwaiting ? <span class="working-dot" aria-hidden="true" /> : <Icon name="send" />}
          </button>
        )}
      </div>
    </form>
  );
}

/**
 * Moves the focus to the message when a letter is typed, or something pasted, that would go nowhere. Returns the function
 * that stops this.
 */
function takeLooseKeys(field: () => HTMLElement | null): () => void {
  const onKey = (event: KeyboardEvent) => {
    const { key, target, ctrlKey, metaKey, altKey } = event;
    const isLetter = [...key].length === 1 && key !== " " && !ctrlKey && !metaKey && !altKey;
    const isText = isLetter || PASTE_KEYS.some((keys) => isShortcut(event, keys));
    const isLoose =
      target === document.body || (target instanceof Element && target.matches("main :is(button, a)"));
    if (isText && isLoose && !isForBrowser() && !document.querySelector(":popover-open")) field()?.focus();
  };
  window.addEventListener("keydown", onKey);
  return () => window.removeEventListener("keydown", onKey);
}
