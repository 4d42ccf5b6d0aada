// Asks the person before an engine loads a folder. Somebody else may have made it, and opening it is enough for
// programs in it to run. The server's `workspace/trust/engine-places.ts` lists what makes a folder ask.
import { basename, dirname, join, relative } from "node:path";
import { askFolder, realFolder } from "@tidewell/base/answering-folder.ts";
import { canonicalPath, liesWithin } from "@tidewell/base/contain.ts";
import { KeyedChain } from "@tidewell/base/keyed-chain.ts";
import { exists } from "@tidewell/base/own-files.ts";
import { plainLine } from "@tidewell/base/plain-line.ts";
import type {
  AskAboutSettings,
  Effect,
  EffectKind,
  FolderGuard,
} from "@tidewell/server/platform/model/types.ts";
import {
  type FolderFind,
  findsIn,
  lookIntoFolder,
  withoutHome,
} from "@tidewell/server/workspace/trust/folder-finds.ts";
import { effectsForAll } from "@tidewell/server/workspace/trust/settings-for-all.ts";
import type { Desk } from "../shell/index.ts";
import { createAgreedFolders } from "./agreed-folders.ts";

export interface FolderConsentOptions {
  desk: Pick<Desk, "messageBox">;
  /** File with the folders that the person has opened. */
  filePath: string;
  /** Folder that the app has made itself. */
  ownFolder: string;
  /** Tells whether the person is looking at this workspace. A question about another one would come out of the blue. */
  isShown: (path: string) => Promise<boolean>;
}

export type FolderConsent = ReturnType<typeof createFolderConsent>;

interface Question {
  message: string;
  /** Lines above the effects. */
  found: readonly string[];
  /** Effects of settings that would hold in all workspaces. */
  effects: readonly Effect[];
  button: string;
  advice: string;
}

const OPENING = { button: "Open it", advice: "Open it only if you trust whoever made it." };
const USING = { button: "Use them", advice: "Use them only if you trust whoever made the folder." };

const [GO_ON, CANCEL] = [0, 1];
/** Limits for the text that one box can show. */
const MAX_LINES = 15;
const MAX_CHARACTERS = 2_000;
/** Limit for listed effects. Nobody reads more before deciding. */
const MAX_EFFECTS = 200;
const MAX_NAMES = 8;

export function createFolderConsent({ desk, filePath, ownFolder, isShown }: FolderConsentOptions) {
  const agreed = createAgreedFolders(filePath, ownFolder);
  /** Shows one box after another. */
  const questions = new KeyedChain();
  /** Settings that the person has agreed to since the app was started. */
  const agreedSettings = new Set<string>();
  /** The questions that are still open, and the folders that the person has refused. */
  const asked = new Map<string, Promise<boolean>>();
  const refused = new Set<string>();
  const keyOf = (path: string, effects: readonly Effect[]) => JSON.stringify([path, effects]);

  const tell = async (path: string, detail: string) => {
    const message = `“${nameOf(path)}” stays closed`;
    await desk.messageBox({ type: "warning", message, detail, buttons: ["OK"] });
  };
  const ask = async (path: string, question: Question): Promise<boolean> => {
    const { message, effects, button, advice } = question;
    if (effects.some(({ text }) => text.length > MAX_CHARACTERS) || effects.length > MAX_EFFECTS) {
      await tell(path, "It brings a command that is too long to be shown here, or more than anybody reads.");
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
  };
  /** Looks into the folder. `news` is what the person has to be asked about. */
  const lookAt = async (path: string, toCome: readonly FolderFind[] = []) => {
    const known = await agreed.of(path);
    const { reason, finds } = await lookIntoFolder(path);
    finds.push(...toCome);
    return { known, reason, finds, news: await agreed.newIn(path, finds) };
  };
  /** Asks whether the folder may open, unless that question is open already. */
  const mayOpen = (path: string, broughtFrom?: string): Promise<boolean> => {
    const open = asked.get(path);
    if (open && broughtFrom === undefined) return open;
    refused.delete(path);
    const answer = questions.run("", () => isAgreed(path, broughtFrom));
    asked.set(path, answer);
    const forget = () => void (asked.get(path) === answer && asked.delete(path));
    answer.then(forget, forget);
    return answer;
  };
  /** The files in `broughtFrom` are about to be put into the folder. */
  const isAgreed = async (path: string, broughtFrom?: string): Promise<boolean> => {
    const toCome = broughtFrom === undefined ? [] : await findsToCome(broughtFrom, path);
    const { known, reason, finds, news } = await lookAt(path, toCome);
    if (reason !== undefined) {
      await tell(path, reason);
      return false;
    }
    if (news.length > 0) {
      const settings = await effectsForAll(path);
      const about = aboutFinds(path, news, known !== undefined);
      if (!(await ask(path, { ...about, ...OPENING, effects: settings.flat() }))) {
        refused.add(path);
        return false;
      }
      for (const effects of settings) agreedSettings.add(keyOf(path, effects));
    }
    // Don't note a folder that isn't there: nobody can tell what it will hold.
    if (news.length > 0 || (await exists(path))) await agreed.add(path, finds, news.length > 0);
    return true;
  };

  return {
    /** Call this before a folder becomes a workspace, and for the first one of a start. */
    mayOpen: async (name: string, broughtFrom?: string): Promise<boolean> =>
      mayOpen(await realFolder(name), broughtFrom),

    /**
     * Notes what lies in the app's own folder already, even if it was never opened. Call this at the start, before
     * anything else comes there.
     */
    async noteOwnFolder(): Promise<void> {
      for (const path of await agreed.unnoted()) {
        if ((await askFolder(path)).realPath === undefined) continue;
        const { finds, news } = await lookAt(path);
        const own = finds.filter((find) => !news.includes(find));
        await agreed.add(path, own, false);
      }
    },

    /**
     * Forgets refusals. The person has turned to a folder again, or has started anew, and may have changed their mind.
     */
    reconsider: (): void => refused.clear(),

    /**
     * Forgets a folder with its workspace: the next folder in its place may be somebody else's. Doesn't wait for open
     * questions.
     */
    forget: async (name: string): Promise<void> => agreed.forget(await realFolder(name)),

    guard: {
      async objection(folder, isListed, isPatient) {
        const path = await realFolder(folder);
        const { reason, finds, news } = await lookAt(path);
        if (reason !== undefined) return reason;
        if (news.length === 0) {
          refused.delete(path);
          // A late request for a folder that was just taken from the list must not open the folder again.
          if (!(await exists(path)) || !isListed()) return undefined;
          // Ignore a failure: with a full disk the person can still read here, and is only asked more often.
          await agreed.add(path, finds, false).catch((error) => console.warn(`[folders] ${path}`, error));
          return undefined;
        }
        const name = nameOf(path);
        if (refused.has(path)) {
          const reasons = namesOf(path, news);
          return `“${name}” stays closed because of ${reasons}. To be asked again, choose it anew in the list of workspaces.`;
        }
        if (!asked.has(path) && (await isShown(path))) {
          mayOpen(path).catch((error) =>
            console.warn(`[folders] nobody could be asked about ${path}`, error),
          );
        }
        const answer = isPatient && asked.get(path);
        // Look again after the answer: more may have come meanwhile.
        if (answer) return this.objection(folder, isListed, await answer.catch(() => false));
        return `“${name}” opens once you have said that you trust it.`;
      },
      async isAgreed(textPath) {
        const folder = await canonicalPath(dirname(textPath));
        return (await withoutHome([folder])).length === 0 || agreed.covers(join(folder, basename(textPath)));
      },
      async noteOwn(folder, changes) {
        if (changes.length === 0) return;
        // Ignore a failure: the write itself has succeeded, and the person is only asked about it later.
        await agreed
          .noteOwn(await realFolder(folder), changes)
          .catch((error) => console.warn(`[folders] ${folder}`, error));
      },
    } satisfies FolderGuard,

    askAboutSettings: (({ path, effects }) => {
      if (agreedSettings.has(keyOf(path, effects))) return true;
      const message = `“${nameOf(path)}” brings settings for all your workspaces`;
      return questions.run("", async () =>
        (await isShown(path)) ? ask(path, { message, found: [], effects, ...USING }) : undefined,
      );
    }) satisfies AskAboutSettings,
  };
}

/** Looks at an archive's files where they were unpacked, and names them by their future place. */
async function findsToCome(place: string, path: string): Promise<FolderFind[]> {
  const finds = await findsIn(place);
  return finds.map((find) => ({ ...find, name: join(path, relative(place, find.name)) }));
}

function aboutFinds(path: string, news: readonly FolderFind[], wasOpened: boolean) {
  const name = nameOf(path);
  const origin =
    "Neither you, in this app, nor your agent's tools for files have written it there. It may have come with an archive, from a command, or from another place. ";
  const meaning =
    "The agent follows what is written there for it, and programs that lie there can run as you. Your yes also holds for what is changed there later.";
  return {
    message: wasOpened ? `“${name}” has something new for the agent` : `Do you trust whoever made “${name}”?`,
    found: [wasOpened ? origin + meaning : meaning, "", ...linesOf(path, news)],
  };
}

function nameOf(path: string): string {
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

function namesOf(path: string, finds: readonly FolderFind[]): string {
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
