// Files that go with the next prompt: picked, pasted or dropped.
import { useEffect, useRef } from "preact/hooks";
import { afterReturn } from "../cards/focus.ts";
import { Icon } from "../cards/icons.tsx";
import { attachedMark } from "../files/file-marks.ts";
import type { Attachment } from "../model/state.ts";

interface Add {
  add: (files: Iterable<File>) => void;
}

/** Parts of the window on which files are dropped. The frame is the whole window, and holds the other two. */
const ROOMS = ".frame, .browser, .terminal-panel";

/**
 * Takes files that are dropped anywhere on the page. Otherwise, one that misses the field would open in place of the
 * page. What is dropped on a website, the terminal or the settings goes nowhere: it isn't for the agent.
 */
export function useDrop(add: Add["add"]): void {
  const latest = useRef(add);
  latest.current = add;
  useEffect(() => {
    const leaving = new AbortController();
    const hasFiles = (event: DragEvent) => event.dataTransfer?.types.includes("Files") === true;
    const isForMessage = ({ target }: DragEvent) =>
      target instanceof Element && target.closest(ROOMS)?.matches(".frame") === true;
    const onDrag = (event: DragEvent) => {
      if (!hasFiles(event)) return;
      event.preventDefault();
      if (event.dataTransfer && !isForMessage(event)) event.dataTransfer.dropEffect = "none";
    };
    const onDrop = (event: DragEvent) => {
      if (!hasFiles(event)) return;
      event.preventDefault();
      if (event.dataTransfer && isForMessage(event)) latest.current(event.dataTransfer.files);
    };
    // Listen to "dragenter" as well: a quick movement ends before there is any "dragover".
    document.addEventListener("dragenter", onDrag, leaving);
    document.addEventListener("dragover", onDrag, leaving);
    document.addEventListener("drop", onDrop, leaving);
    return () => leaving.abort();
  }, []);
}

interface ListProps {
  files: readonly Attachment[];
  remove: (attachment: Attachment) => void;
}

export function AttachmentList({ files, remove }: ListProps) {
  if (files.length === 0) return null;
  return (
    <ul class="attachments" aria-label="Attached files">
      {files.map((attachment) => (
        <AttachmentItem key={attachment.id} attachment={attachment} remove={() => remove(attachment)} />
      ))}
    </ul>
  );
}

function AttachmentItem({ attachment, remove }: { attachment: Attachment; remove: () => void }) {
  const { name, file } = attachment;
  // The file may arrive between the press and the removal.
  const latest = useRef(remove);
  latest.current = remove;
  return (
    <li>
      {!file && <span class="working-dot" role="img" aria-label="On its way" />}
      {file?.picture && <img src={file.picture} alt="" />}
      <span class="title" title={name} {...attachedMark(name, file?.url)}>
        {name}
      </span>
      {file?.isBroken && <span class="failure">can't be read</span>}
      <button
        type="button"
        class="plain"
        aria-label={`Remove ${name}`}
        onClick={afterReturn(() => latest.current())}
      >
        <Icon name="cross" />
      </button>
    </li>
  );
}

export function AttachButton({ add }: Add) {
  const picker = useRef<HTMLInputElement>(null);
  return (
    <>
      <input
        type="file"
        multiple
        hidden
        ref={picker}
        onChange={({ currentTarget }) => {
          add([...(currentTarget.files ?? [])]);
          // Reset the field, so that the same file can be picked again.
          currentTarget.value = "";
        }}
      />
      <button
        type="button"
        class="plain"
        aria-label="Attach files"
        title="Attach files"
        onClick={afterReturn(() => picker.current?.click())}
      >
        <Icon name="attach" />
      </button>
    </>
  );
}
