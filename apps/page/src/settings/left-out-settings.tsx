// Names the settings of a folder that are not in force because the engine doesn't accept them, until the person has
// read it.
import { describeRefusedValue } from "@tidewell/types/refused-settings.ts";
import { afterReturn } from "../cards/focus.ts";
import { plainText } from "../cards/plain-text.ts";
import type { Phase } from "../model/state.ts";
import type { SettingsClient } from "../server/settings-client.ts";
import { list, record, text } from "../server/values.ts";
import { Problem } from "./parts.tsx";
import { useAnswer, useReturn, useTask } from "./tasks.ts";

const SHOWN = 5;

interface Props {
  server: SettingsClient;
  workspaceId: string;
  /** The settings are read again when the phase changes, as new ones come into force then. */
  phase: Phase;
}

export function LeftOutSettings({ server, workspaceId, phase }: Props) {
  const path = `/workspace/${encodeURIComponent(workspaceId)}/left-out-settings`;
  // Show nothing to people who may not read these settings.
  const answer = useAnswer(() => server.read(path).catch(() => ({})), phase);
  useReturn(answer.reload);
  const task = useTask(answer.reload);
  const files = list(record(answer.value).items).map(record);
  if (files.length === 0) return null;
  const forget = () => server.change("DELETE", path);
  return (
    <>
      {files.map(({ file, copy, values }) => (
        <p key={text(file)}>{plainText(describe(text(file), text(copy), list(values).map(record)))}</p>
      ))}
      {files.some(({ copy }) => text(copy)) && (
        <button
          type="button"
          class="plain"
          disabled={task.isBusy}
          onClick={afterReturn(() => task.run(forget))}
        >
          Understood
        </button>
      )}
      <Problem of={task} server={server} />
    </>
  );
}

function describe(file: string, copy: string, values: Record<string, unknown>[]): string {
  const told = values
    .slice(0, SHOWN)
    .map(({ key, reason }) => describeRefusedValue({ key: text(key), reason: text(reason) }));
  const more = values.length > SHOWN ? `; and ${values.length - SHOWN} more` : "";
  // Without a copy, the file is still in its place, and is named here until the person has mended it.
  const rest = copy ? `The file lies at ${copy} as it was.` : "Choose another name there.";
  return `The engine doesn't take all settings of ${file}, so it works without these: ${told.join("; ")}${more}. ${rest}`;
}
