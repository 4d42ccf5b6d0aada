// The question whether an engine may load a folder, or use settings that it brings: its words, and the boxes that show
// it.
import { basename, relative } from "node:path";
import { liesWithin } from "@tidewell/base/contain.ts";
import { plainLine } from "@tidewell/base/plain-line.ts";
import type { Effect, EffectKind } from "@tidewell/server/platform/model/types.ts";
import type { FolderFind } from "@tidewell/server/workspace/trust/folder-finds.ts";
import type { Desk } from "../shell/index.ts";

interface Question {
  message: string;
  /** Lines above the effects. */
  found: readonly string[];
  /** Effects of settings that would hold in all workspaces. */
  effects: readonly Effect[];
  button: string;
  advice: string;
}

const [GO_ON, CANCEL] = [0, 1];
/** Limits for the text that one box can show. */
const MAX_LINES = 15;
const MAX_CHARACTERS = 2_000;
/** Limit for listed effects. Nobody reads more before deciding. */
const MAX_EFFECTS = 200;
const MAX_NAMES = 8;

/** Makes the question whether a folder may open. `news` is what the person doesn't know there. */
export function questionOfOpening(
  path: string,
  { news, effects, wasOpened }: { news: readonly FolderFind[]; effects: Effect[]; wasOpened: boolean },
): Question {
  const name = nameOf(path);
  const origin =
    "Neither you, in this app, nor your agent's tools for files have written it there. It may have come with an archive, from a command, or from another place. ";
  const meaning =
    "The agent follows what is written there for it, and programs that lie there can run as you. Your yes also holds for what is changed there later.";
  return {
    message: wasOpened ? `“${name}” has something new for the agent` : `Do you trust whoever made “${name}”?`,
    found: [wasOpened ? origin + meaning : meaning, "", ...linesOf(path, news)],
    effects,
    button: "Open it",
    advice: "Open it only if you trust whoever made it.",
  };
}

/** Makes the question whether a folder's settings may hold in all workspaces. */
export function questionOfSettings(path: string, effects: readonly Effect[]): Question {
  return {
    message: `“${nameOf(path)}” brings settings for all your workspaces`,
    found: [],
    effects,
    button: "Use them",
    advice: "Use them only if you trust whoever made the folder.",
  };
}

/** Shows the question in one box after another. Returns whether the person has agreed in each. */
export async function askPerson(
  desk: Pick<Desk, "messageBox">,
  path: string,
  question: Question,
): Promise<boolean> {
  const { message, effects, button, advice } = question;
  if (effects.some(({ text }) => text.length > MAX_CHARACTERS) || effects.length > MAX_EFFECTS) {
    const reason = "It brings a command that is too long to be shown here, or more than anybody reads.";
    await tellClosed(desk, path, reason);
    return false;
  }
  const boxes = inBoxes(question);
  for (const [index, lines] of boxes.entries()) {
    const isLast = index === boxes.length - 1;
    const answer = await desk.messageBox({
      type: "warning",
      message: boxes.length > 1 ? `${message} (${index + 1} of ${boxes.length})` : message,
      detail: [...lines, "", advice].join("\n"),
      buttons: [isLast ? button : "Show the rest", "Cancel"],
      defaultId: CANCEL,
      cancelId: CANCEL,
    });
    if (answer !== GO_ON) return false;
  }
  return true;
}

/** Tells the person why a folder doesn't open. */
export async function tellClosed(
  desk: Pick<Desk, "messageBox">,
  path: string,
  reason: string,
): Promise<void> {
  const message = `“${nameOf(path)}” stays closed`;
  await desk.messageBox({ type: "warning", message, detail: reason, buttons: ["OK"] });
}

export function nameOf(path: string): string {
  return plainLine(basename(path) || path);
}

/** Kinds of finds, those that can act by themselves first. */
const KINDS: Record<FolderFind["kind"], string> = {
  plugin: "Plugins",
  tool: "Tools of the agent",
  settings: "Settings of the agent's engine",
  started: "Started there by your own settings",
  repository: "Git repository",
  packages: "Packages to install",
  unknown: "Other files for the agent's engine",
  text: "Instructions for the agent",
  agent: "Agents",
  command: "Commands",
  skill: "Skills",
};

/** Returns one line for each kind. */
function linesOf(path: string, finds: readonly FolderFind[]): string[] {
  return Object.entries(KINDS).flatMap(([kind, label]) => {
    const found = finds.filter((find) => find.kind === kind);
    return found.length > 0 ? [`• ${label}: ${namesOf(path, found)}`] : [];
  });
}

export function namesOf(path: string, finds: readonly FolderFind[]): string {
  const names = [...new Set(finds.map((find) => shownName(path, find)))];
  const more = names.length > MAX_NAMES ? ` and ${names.length - MAX_NAMES} more` : "";
  return names.slice(0, MAX_NAMES).join(", ") + more;
}

function shownName(path: string, { name, folder, isForeign }: FolderFind): string {
  const shown = plainLine(liesWithin(path, name) ? relative(path, name) : name).replace(/\/SKILL\.md$/i, "");
  return isForeign && folder !== path ? `${shown} (of another user of this computer)` : shown;
}

/** Kinds of effects, programs first. */
const ORDER: readonly EffectKind[] = ["runs", "unexamined", "sends", "allows", "sets"];

/**
 * Spreads the effects over as many boxes as needed. Only settings that run, send and allow nothing may be counted
 * instead of shown.
 */
function inBoxes({ found, effects }: Pick<Question, "found" | "effects">): string[][] {
  const sorted = ORDER.flatMap((kind) => effects.filter((effect) => effect.kind === kind));
  const scope =
    found.length > 0 && effects.length > 0 ? ["", "Its settings would hold in all your workspaces:"] : [];
  const boxes: string[][] = [[...found, ...scope]];
  for (const { text } of sorted.filter(({ kind }) => kind !== "sets")) {
    const box = boxes.at(-1) ?? [];
    const isFull = box.length >= MAX_LINES || box.join("").length + text.length > MAX_CHARACTERS;
    if (isFull && box.length > 0) boxes.push([`• ${text}`]);
    else box.push(`• ${text}`);
  }
  const settings = sorted.filter(({ kind }) => kind === "sets");
  const last = boxes.at(-1) ?? [];
  const shown = settings.slice(0, Math.max(1, MAX_LINES - last.length));
  last.push(...shown.map(({ text }) => `• ${text}`));
  if (settings.length > shown.length) last.push(`… and ${settings.length - shown.length} more settings`);
  return boxes;
}
