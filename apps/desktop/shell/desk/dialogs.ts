// Dialogs of the Linux desktop: the arguments for zenity, and the meaning of its answers.
import { runTool } from "../tools.ts";
import { tieWindow } from "./x-window.ts";

export interface MessageBox {
  type?: "none" | "info" | "question" | "warning" | "error";
  title?: string;
  message: string;
  detail?: string;
  /** Texts of the buttons. Only "OK" when absent. */
  buttons?: string[];
  defaultId?: number;
  /** Index of the button that counts when the box is closed or Escape pressed. The last button when absent. */
  cancelId?: number;
}

export interface FileFilter {
  name: string;
  /** Endings without dots. "*" stands for every file. */
  extensions: string[];
}

export interface OpenDialog {
  title?: string;
  defaultPath?: string;
  filters?: FileFilter[];
  directories?: boolean;
  multiple?: boolean;
}

export interface SaveDialog {
  title?: string;
  defaultPath?: string;
  filters?: FileFilter[];
}

/** Stands between several chosen paths. A line end may be part of a name, this text never is. */
const SEPARATOR = "/\u0001/";
/** Parts of at most 96 characters. They end before a blank, unless a long word leaves none after 32 characters. */
const LINES = /.{32,96}(?=\s|$)|.{96}|.+$/gsu;
const ICONS: Record<string, string> = {
  none: "dialog-information",
  info: "dialog-information",
  question: "dialog-question",
  warning: "dialog-warning",
  error: "dialog-error",
};

/** Returns the process whose window a dialog belongs to, once there is one. */
export type Owner = () => number | undefined;

export async function showMessageBox(box: MessageBox, title: string, owner: Owner): Promise<number> {
  const { buttons, cancelId, acceptId } = buttonsOf(box);
  const { status, stdout, stderr } = await runDialog(messageArguments(box, title), owner);
  failIfBroken(status, stderr);
  if (buttons.length <= 2) return status === 0 ? acceptId : cancelId;
  const chosen = buttons.indexOf(stdout.replace(/\n$/, ""));
  return chosen < 0 ? cancelId : chosen;
}

function messageArguments(box: MessageBox, title: string): string[] {
  const { buttons, cancelId, acceptId } = buttonsOf(box);
  const [message, detail] = [box.message, box.detail ?? ""].map((text) => markup(inLines(text)));
  const text = `<b>${message}</b>${detail && `\n\n${detail}`}`;
  const common = [`--title=${box.title || title}`, `--text=${text}`, "--width=460"];
  const icon = `--icon-name=${ICONS[box.type ?? "none"]}`;
  if (buttons.length === 1) return ["--info", ...common, icon, `--ok-label=${buttons[0]}`];
  if (buttons.length > 2) {
    return ["--question", ...common, icon, "--switch", ...buttons.map((label) => `--extra-button=${label}`)];
  }
  const labels = [`--ok-label=${buttons[acceptId]}`, `--cancel-label=${buttons[cancelId]}`];
  const isCareful = (box.defaultId ?? acceptId) === cancelId;
  return ["--question", ...common, icon, ...labels, ...(isCareful ? ["--default-cancel"] : [])];
}

export function buttonsOf(box: MessageBox): { buttons: string[]; cancelId: number; acceptId: number } {
  const buttons = box.buttons?.length ? box.buttons : ["OK"];
  const last = buttons.length - 1;
  const wanted = box.cancelId ?? last;
  const cancelId = wanted >= 0 && wanted <= last ? wanted : last;
  // With two buttons, Enter chooses the one that does not cancel.
  return { buttons, cancelId, acceptId: buttons.length === 2 ? 1 - cancelId : 0 };
}

export async function showOpenDialog(dialog: OpenDialog, owner: Owner): Promise<string[] | null> {
  const args = [
    ...fileArguments(dialog),
    ...(dialog.directories ? ["--directory"] : filterArguments(dialog.filters)),
    ...(dialog.multiple ? ["--multiple", `--separator=${SEPARATOR}`] : []),
  ];
  const chosen = await chooseFile(args, owner);
  return chosen === null ? null : chosen.split(SEPARATOR);
}

export function showSaveDialog(dialog: SaveDialog, owner: Owner): Promise<string | null> {
  const filters = filterArguments(dialog.filters);
  return chooseFile([...fileArguments(dialog), "--save", "--confirm-overwrite", ...filters], owner);
}

function runDialog(args: string[], owner: Owner) {
  // Zenity's own option to tie a dialog to a window doesn't work for choosers of files.
  const onStart = (dialog: number) => void tieWindow(dialog, owner);
  return runTool("zenity", ["--modal", ...args], { onStart });
}

async function chooseFile(args: string[], owner: Owner): Promise<string | null> {
  const { status, stdout, stderr } = await runDialog(args, owner);
  failIfBroken(status, stderr);
  return status === 0 ? stdout.replace(/\n$/, "") || null : null;
}

function fileArguments({ title, defaultPath }: SaveDialog): string[] {
  return [
    "--file-selection",
    ...(title ? [`--title=${title}`] : []),
    ...(defaultPath ? [`--filename=${defaultPath}`] : []),
  ];
}

function filterArguments(filters: FileFilter[] = []): string[] {
  return filters.map(({ name, extensions }) => {
    const patterns = extensions.map((extension) => (extension === "*" ? "*" : `*.${anyCase(extension)}`));
    return `--file-filter=${name.replaceAll("|", "/")} | ${patterns.join(" ")}`;
  });
}

/** Makes a pattern for both cases: the dialog's patterns tell upper from lower case, people's file names don't. */
function anyCase(extension: string): string {
  return extension.replace(/[a-z]/gi, (letter) => `[${letter.toLowerCase()}${letter.toUpperCase()}]`);
}

/** Breaks long lines: a box grows with the longest one, up to the width of the screen. */
function inLines(text: string): string {
  const broken = text
    .split("\n")
    .map((line) => line.match(LINES)?.map((part, at) => (at > 0 ? part.trimStart() : part)));
  return broken.map((parts) => parts?.join("\n")).join("\n");
}

/** Escapes a text for zenity, which reads texts as markup, after it has taken backslashes for escapes. */
export function markup(text: string): string {
  return text
    .replaceAll("&", "&amp;")
    .replaceAll("<", "&lt;")
    .replaceAll(">", "&gt;")
    .replaceAll("\\", "\\\\");
}

/** Throws if the dialog could not open. Its status alone looks like that of a cancelled one. */
function failIfBroken(status: number, stderr: string): void {
  const reason = /cannot open display.*|This option is not available.*/i.exec(stderr)?.[0];
  if (status !== 0 && reason) throw new Error(`The dialog could not be shown: ${reason}`);
}
