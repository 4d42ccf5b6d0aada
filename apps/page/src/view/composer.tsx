// Where the person writes. What is written here outlives a reload.
import { useLayoutEffect, useRef, useState } from "preact/hooks";
import type { Memory } from "../model/memory.ts";
import type { Workbench } from "../model/workbench.ts";
import type { AttachedFile } from "../server/client.ts";
import { AttachButton, AttachmentList, useAttachments } from "./attachments.tsx";
import { Icon } from "./icons.tsx";
import { ModelPicker, useModelChoice } from "./model-picker.tsx";

interface Props {
  /** Of the conversation; each has a draft of its own. */
  draftName: string;
  memory: Memory;
  workbench: Workbench;
  workspaceId: string;
  isReady: boolean;
  isWorking: boolean;
  openSettings: (page: string) => void;
}

export function Composer(props: Props) {
  const { draftName, memory, workbench, workspaceId, isReady, isWorking, openSettings } = props;
  const [draft, setDraft] = useState(() => memory.recall(draftName));
  const field = useRef<HTMLTextAreaElement>(null);
  const attachments = useAttachments((file) => workbench.attach(file));
  const { choice, choose } = useModelChoice(memory, draftName);
  useLayoutEffect(() => {
    field.current?.focus();
    field.current?.setSelectionRange(draft.length, draft.length);
  }, []);

  const write = (text: string) => {
    setDraft(text);
    memory.keep(draftName, text);
  };
  const isEmpty = !draft.trim() && attachments.all.length === 0;
  const isSubmitting = useRef(false);
  const submit = async () => {
    const text = draft.trim();
    if (isEmpty || !isReady || isSubmitting.current) return;
    // Files may still be on their way, and a second Enter would send them twice.
    isSubmitting.current = attachments.all.length > 0;
    write("");
    const arrived = await Promise.all(attachments.all.map((one) => one.arrived));
    const files = arrived.filter((file): file is AttachedFile => file !== undefined);
    const isSent = await workbench.send({ text, files, model: choice });
    isSubmitting.current = false;
    if (isSent) attachments.clear();
    // What failed to arrive is written again, unless something new is there.
    else if (!field.current?.value) write(text);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== "Enter" || event.shiftKey || event.isComposing) return;
    event.preventDefault();
    void submit();
  };
  const onPaste = (event: ClipboardEvent) => {
    const files = [...(event.clipboardData?.files ?? [])];
    // Copied from a document, text comes with a picture of itself.
    if (files.length === 0 || event.clipboardData?.types.includes("text/plain")) return;
    event.preventDefault();
    attachments.add(files);
  };
  const showsStop = isWorking && isEmpty;
  return (
    <form
      class="composer"
      onSubmit={(event) => {
        event.preventDefault();
        void (showsStop ? workbench.stop() : submit());
      }}
    >
      <AttachmentList attachments={attachments} />
      <textarea
        ref={field}
        rows={1}
        value={draft}
        dir="auto"
        aria-label="Message"
        placeholder="Write a message"
        onInput={(event) => write(event.currentTarget.value)}
        onKeyDown={onKeyDown}
        onPaste={onPaste}
      />
      <div class="composer-bar">
        <AttachButton add={attachments.add} />
        <ModelPicker
          choice={choice}
          choose={choose}
          load={async () => (await workbench.engineOf(workspaceId)?.providers()) ?? []}
          openSettings={() => openSettings("models")}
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
            disabled={!isReady || isEmpty}
          >
            <Icon name="send" />
          </button>
        )}
      </div>
    </form>
  );
}
