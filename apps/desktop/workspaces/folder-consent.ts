// Asks the person before an engine loads a folder. Somebody else may have made it, and opening it is enough for
// programs in it to run. The server's `workspace/trust/engine-places.ts` lists what makes a folder ask.
import { basename, dirname, join, relative } from "node:path";
import { askFolder, realFolder } from "@tidewell/base/answering-folder.ts";
import { canonicalPath } from "@tidewell/base/contain.ts";
import { KeyedChain } from "@tidewell/base/keyed-chain.ts";
import { exists } from "@tidewell/base/own-files.ts";
import type { AskAboutSettings, Effect, FolderGuard } from "@tidewell/server/platform/model/types.ts";
import {
  type FolderFind,
  findsIn,
  lookIntoFolder,
  withoutHome,
} from "@tidewell/server/workspace/trust/folder-finds.ts";
import { effectsForAll } from "@tidewell/server/workspace/trust/settings-for-all.ts";
import type { Desk } from "../shell/index.ts";
import { createAgreedFolders } from "./agreed-folders.ts";
import {
  askPerson,
  nameOf,
  namesOf,
  questionOfOpening,
  questionOfSettings,
  tellClosed,
} from "./consent-question.ts";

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

export function createFolderConsent({ desk, filePath, ownFolder, isShown }: FolderConsentOptions) {
  const agreed = createAgreedFolders(filePath, ownFolder);
  /** Shows one box after another. */
  const questions = new KeyedChain();
  /** Settings that the person has agreed to since the app was started. */
  const agreedSettings = new Set<string>();
  /** The questions that are still open, by folder. */
  const asked = new Map<string, Promise<boolean>>();
  /** The folders that the person has refused. */
  const refused = new Set<string>();
  const keyOf = (path: string, effects: readonly Effect[]) => JSON.stringify([path, effects]);

  /** Looks into the folder. `news` is what the person has to be asked about. */
  const lookAt = async (path: string, toCome: readonly FolderFind[] = []) => {
    const known = await agreed.of(path);
    const { finds, ...contents } = await lookIntoFolder(path);
    finds.push(...toCome);
    return { known, ...contents, finds, news: await agreed.newIn(path, finds) };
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
  /** Asks only if something in the folder is new, or in `broughtFrom`, whose files are about to be put there. */
  const isAgreed = async (path: string, broughtFrom?: string): Promise<boolean> => {
    const toCome = broughtFrom === undefined ? [] : await findsToCome(broughtFrom, path);
    const { known, reason, isPassing, finds, news } = await lookAt(path, toCome);
    // Keep a folder that was open before: until the drive is back, the guard tells why no engine loads the folder.
    if (isPassing && known) return true;
    if (reason !== undefined) {
      await tellClosed(desk, path, reason);
      return false;
    }
    if (news.length > 0) {
      const settings = await effectsForAll(path);
      const about = { news, effects: settings.flat(), wasOpened: known !== undefined };
      if (!(await askPerson(desk, path, questionOfOpening(path, about)))) {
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
      return questions.run("", async () =>
        (await isShown(path)) ? askPerson(desk, path, questionOfSettings(path, effects)) : undefined,
      );
    }) satisfies AskAboutSettings,
  };
}

/** Looks at an archive's files where they were unpacked, and names them by their future place. */
async function findsToCome(place: string, path: string): Promise<FolderFind[]> {
  const finds = await findsIn(place);
  return finds.map((find) => ({ ...find, name: join(path, relative(place, find.name)) }));
}
