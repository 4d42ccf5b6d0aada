// The system's choosers of folders and files, opened for the page.
import { ensurePlainObject, isRecord } from "@tidewell/base/values.ts";
import type { Desk, FileFilter, OpenDialog, SaveDialog } from "../shell/index.ts";

type Choosers = Pick<Desk, "openDialog" | "saveDialog">;

export function pickDirectory(desk: Choosers, options: unknown): Promise<string | string[] | null> {
  return pick(desk, options, { ...startOf(options), directories: true });
}

export function pickFile(desk: Choosers, options: unknown): Promise<string | string[] | null> {
  return pick(desk, options, fileDialogOf(options));
}

/** Asks where to save. The caller writes the file. */
export async function saveFile(desk: Choosers, options: unknown): Promise<string | null> {
  return (await desk.saveDialog(fileDialogOf(options))) || null;
}

/** Returns a list when the dialog lets the person choose several, even if only one was chosen. */
async function pick(desk: Choosers, options: unknown, dialog: OpenDialog): Promise<string | string[] | null> {
  const multiple = Boolean(ensurePlainObject(options).multiple);
  const paths = await desk.openDialog({ ...dialog, multiple });
  return multiple ? paths : (paths?.[0] ?? null);
}

function fileDialogOf(options: unknown): SaveDialog {
  const { filters } = ensurePlainObject(options);
  return { ...startOf(options), ...(Array.isArray(filters) && { filters: filters.filter(isFileFilter) }) };
}

function startOf(options: unknown): { title?: string; defaultPath?: string } {
  const { title, defaultPath } = ensurePlainObject(options);
  return {
    ...(typeof title === "string" && { title }),
    ...(typeof defaultPath === "string" && { defaultPath }),
  };
}

function isFileFilter(value: unknown): value is FileFilter {
  return (
    isRecord(value) &&
    typeof value.name === "string" &&
    Array.isArray(value.extensions) &&
    value.extensions.every((extension) => typeof extension === "string")
  );
}
