// Files that go with the next prompt: picked, pasted or dropped.
import { useEffect, useRef, useState } from "preact/hooks";
import type { AttachedFile } from "../server/client.ts";
import { Icon } from "./icons.tsx";

interface Attachment {
  file: File;
  /** Nothing when it could not be brought over. */
  arrived: Promise<AttachedFile | undefined>;
  isHere: boolean;
}

export interface Attachments {
  all: readonly Attachment[];
  add(files: Iterable<File>): void;
  remove(attachment: Attachment): void;
  clear(): void;
}

export function useAttachments(attach: (file: File) => Promise<AttachedFile | undefined>): Attachments {
  const [all, setAll] = useState<readonly Attachment[]>([]);
  const remove = (gone: Attachment) => setAll((before) => before.filter(({ file }) => file !== gone.file));
  const add = (files: Iterable<File>) => {
    const added = Array.from(files, (file) => ({ file, arrived: attach(file), isHere: false }));
    setAll((before) => [...before, ...added]);
    for (const attachment of added) {
      void attachment.arrived.then((attached) => {
        if (!attached) return remove(attachment);
        const isHere = ({ file }: Attachment) => file === attachment.file;
        setAll((before) => before.map((one) => (isHere(one) ? { ...one, isHere: true } : one)));
      });
    }
  };
  useDrop(add);
  return { all, add, remove, clear: () => setAll([]) };
}

/** Anywhere on the page: one that misses the field would open the file in the page's place. */
function useDrop(add: (files: Iterable<File>) => void): void {
  const latest = useRef(add);
  latest.current = add;
  useEffect(() => {
    const leaving = new AbortController();
    const hasFiles = (event: DragEvent) => event.dataTransfer?.types.includes("Files") === true;
    const onDrag = (event: DragEvent) => hasFiles(event) && event.preventDefault();
    const onDrop = (event: DragEvent) => {
      if (!hasFiles(event)) return;
      event.preventDefault();
      if (event.dataTransfer) latest.current(event.dataTransfer.files);
    };
    document.addEventListener("dragover", onDrag, leaving);
    document.addEventListener("drop", onDrop, leaving);
    return () => leaving.abort();
  }, []);
}

export function AttachmentList({ attachments: { all, remove } }: { attachments: Attachments }) {
  if (all.length === 0) return null;
  return (
    <ul class="attachments" aria-label="Attached files">
      {all.map((attachment, index) => (
        <li key={`${index} ${attachment.file.name}`}>
          {!attachment.isHere && <span class="working-dot" role="img" aria-label="On its way" />}
          <span class="title">{attachment.file.name}</span>
          <button
            type="button"
            class="plain"
            aria-label={`Remove ${attachment.file.name}`}
            onClick={() => remove(attachment)}
          >
            <Icon name="cross" />
          </button>
        </li>
      ))}
    </ul>
  );
}

export function AttachButton({ add }: Pick<Attachments, "add">) {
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
          // The same file can be picked again.
          currentTarget.value = "";
        }}
      />
      <button
        type="button"
        class="plain"
        aria-label="Attach files"
        title="Attach files"
        onClick={() => picker.current?.click()}
      >
        <Icon name="attach" />
      </button>
    </>
  );
}
