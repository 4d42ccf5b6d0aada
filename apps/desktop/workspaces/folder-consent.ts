// Asks the person before a folder acts on this computer: somebody else may have made it, and opening it is enough.
import { basename } from "node:path";
import { KeyedChain } from "@tidewell/base/keyed-chain.ts";
import { plainLine } from "@tidewell/base/plain-line.ts";
import type {
  AskAboutSettings,
  Effect,
  EffectKind,
  FolderFind,
  FolderGuard,
} from "@tidewell/server/platform/model/types.ts";
import {
  engineFileEffects,
  findsIn,
  lookIntoFolder,
} from "@tidewell/server/workspace/resources/folder-effects.ts";
import type { Desk } from "../shell/index.ts";
import { createAgreedFolders } from "./agreed-folders.ts";

export interface FolderConsentOptions {
  desk: Pick<Desk, "messageBox">;
  /** Holds what the person has agreed to. */
  filePath: string;
  /** Whether the person is looking at this workspace: a question about another one would come out of the blue. */
  isShown: (path: string) => Promise<boolean>;
}

export type FolderConsent = ReturnType<typeof createFolderConsent>;

const [GO_ON, CANCEL] = [0, 1];
/** What a box can show. */
const MAX_LINES = 15;
const MAX_CHARACTERS = 2_000;
/** Nobody reads more before deciding. */
const MAX_EFFECTS = 200;

export function createFolderConsent({ desk, filePath, isShown }: FolderConsentOptions) {
  const agreed = createAgreedFolders(filePath);
  /** One box after another. */
  const questions = new KeyedChain();
  /** Settings that the person has agreed to since the app was started. */
  const agreedSettings = new Set<string>();
  /** Folders that wait for the answer, and those that the person doesn't want. */
  const asked = new Set<string>();
  const refused = new Set<string>();
  const keyOf = (path: string, effects: readonly Effect[]) => JSON.stringify([path, effects]);

  const tell = async (path: string, detail: string) => {
    const message = `“${nameOf(path)}” stays closed`;
    await desk.messageBox({ type: "warning", message, detail, buttons: ["OK"] });
  };
  const ask = async (path: string, effects: readonly Effect[], isForAll: boolean): Promise<boolean> => {
    const message = `“${nameOf(path)}” brings what can act on your computer`;
    if (effects.some(({ text }) => text.length > MAX_CHARACTERS) || effects.length > MAX_EFFECTS) {
      await tell(path, "It brings a command that is too long to be shown here, or more than anybody reads.");
      return false;
    }
    const boxes = inBoxes(effects);
    for (const [index, lines] of boxes.entries()) {
      const isLast = index === boxes.length - 1;
      const scope = isForAll ? "Its settings hold for all your workspaces. " : "";
      const answer = await desk.messageBox({
        type: "warning",
        message: boxes.length > 1 ? `${message} (${index + 1} of ${boxes.length})` : message,
        detail: [...lines, "", `${scope}Open it only if you trust whoever made it.`].join("\n"),
        buttons: [isLast ? "Open it" : "Show the rest", "Cancel"],
        defaultId: CANCEL,
        cancelId: CANCEL,
      });
      if (answer !== GO_ON) return false;
    }
    return true;
  };
  /** What `broughtFrom` holds is about to lie in the folder, and `heard` is what somebody else has found there. */
  const mayOpen = (path: string, broughtFrom?: string, heard: readonly FolderFind[] = []): Promise<boolean> =>
    questions.run("", async () => {
      const { reason, finds } = await lookIntoFolder(path);
      if (reason) {
        await tell(path, reason);
        return false;
      }
      const settings = (await engineFileEffects(path)).filter((effects) => effects.length > 0);
      const found = new Set(finds.map(({ print }) => print));
      const news = await agreed.newIn(path, [...finds, ...heard.filter(({ print }) => !found.has(print))]);
      if (broughtFrom !== undefined) news.push(...(await agreed.newIn(path, await findsIn(broughtFrom))));
      const effects = news.flatMap((find) => find.effects).filter(isFirst);
      if (effects.length > 0 && !(await ask(path, effects, settings.length > 0))) return false;
      for (const one of settings) agreedSettings.add(keyOf(path, one));
      if (news.length > 0) await agreed.add(path, news);
      return true;
    });
  const askAgain = async (path: string, finds: readonly FolderFind[]) => {
    asked.add(path);
    try {
      if (await mayOpen(path, undefined, finds)) refused.delete(path);
      else refused.add(path);
    } finally {
      asked.delete(path);
    }
  };

  return {
    /** Before a folder becomes a workspace, or the first one of a start. */
    async mayOpen(path: string, broughtFrom?: string): Promise<boolean> {
      refused.delete(path);
      return mayOpen(path, broughtFrom);
    },

    /** The person has turned to this folder: they may have changed their mind. */
    reconsider: (path: string): void => void refused.delete(path),

    /** With its workspace: the next folder in its place may be somebody else's. Waits for no question. */
    forget: (path: string): Promise<void> => agreed.forget(path),

    guard: {
      async objection(path, finds) {
        if ((await agreed.newIn(path, finds)).length === 0) return undefined;
        const name = nameOf(path);
        if (refused.has(path)) {
          return `“${name}” stays closed. To be asked again, choose it anew or restart the app.`;
        }
        if (!asked.has(path) && (await isShown(path))) {
          askAgain(path, finds).catch((error) =>
            console.warn(`[folders] nobody could be asked about ${path}`, error),
          );
        }
        return `“${name}” has something new that can act on your computer. It opens once you have agreed to that.`;
      },
      async noteOwn(path, finds, before) {
        // Of a file that both have written nobody can tell whose is what.
        if ((await agreed.newIn(path, before)).length === 0) await agreed.add(path, finds);
      },
    } satisfies FolderGuard,

    askAboutSettings: (({ path, effects }) => {
      if (agreedSettings.has(keyOf(path, effects))) return true;
      return questions.run("", async () => ((await isShown(path)) ? ask(path, effects, true) : undefined));
    }) satisfies AskAboutSettings,
  };
}

function nameOf(path: string): string {
  return plainLine(basename(path) || path);
}

/** The folder itself and what it was brought from can have the same ones. */
function isFirst({ text }: Effect, index: number, effects: readonly Effect[]): boolean {
  return effects.findIndex((other) => other.text === text) === index;
}

/** What runs stands in front. */
const ORDER: readonly EffectKind[] = ["runs", "unexamined", "sends", "allows", "sets"];

/** Only settings that run, send and allow nothing may be counted instead of shown. */
function inBoxes(effects: readonly Effect[]): string[][] {
  const sorted = ORDER.flatMap((kind) => effects.filter((effect) => effect.kind === kind));
  const boxes: string[][] = [[]];
  for (const { text } of sorted.filter(({ kind }) => kind !== "sets")) {
    const box = boxes.at(-1) ?? [];
    const isFull = box.length === MAX_LINES || box.join("").length + text.length > MAX_CHARACTERS;
    if (isFull && box.length > 0) boxes.push([`• ${text}`]);
    else box.push(`• ${text}`);
  }
  const settings = sorted.filter(({ kind }) => kind === "sets");
  const last = boxes.at(-1) ?? [];
  const shown = settings.slice(0, MAX_LINES - last.length);
  last.push(...shown.map(({ text }) => `• ${text}`));
  if (settings.length > shown.length) last.push(`… and ${settings.length - shown.length} more settings`);
  return boxes;
}
