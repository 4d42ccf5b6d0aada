// Asks the person before a folder acts on this computer: somebody else may have made it, and opening it is enough.
import { basename } from "node:path";
import { changeFile, jsonFileText, writeFileAtomic } from "@tidewell/base/files.ts";
import { KeyedChain } from "@tidewell/base/keyed-chain.ts";
import { plainLine } from "@tidewell/base/plain-line.ts";
import { readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import { parseJsonOrNothing, textsIn } from "@tidewell/base/values.ts";
import type { AskAboutSettings, Effect, EffectKind } from "@tidewell/server/platform/model/types.ts";
import {
  engineFileEffects,
  innerEffects,
  packageEffects,
} from "@tidewell/server/workspace/resources/folder-effects.ts";
import type { Desk } from "../shell/index.ts";

export interface FolderConsentOptions {
  desk: Pick<Desk, "messageBox">;
  /** Holds the folders that the person trusts. */
  filePath: string;
}

export type FolderConsent = ReturnType<typeof createFolderConsent>;

const [GO_ON, CANCEL] = [0, 1];
/** What a box can show. */
const MAX_LINES = 15;
const MAX_CHARACTERS = 2_000;
const MAX_FILE_BYTES = 1024 * 1024;

export function createFolderConsent({ desk, filePath }: FolderConsentOptions) {
  /** One box after another. */
  const questions = new KeyedChain();
  /** Settings that the person has agreed to since the app was started. */
  const agreed = new Set<string>();
  const refused = new Set<string>();
  const keyOf = (path: string, effects: readonly Effect[]) => JSON.stringify([path, effects]);

  const ask = async (path: string, effects: readonly Effect[]): Promise<boolean> => {
    const message = `“${plainLine(basename(path) || path)}” brings what can act on your computer`;
    if (effects.some(({ text }) => text.length > MAX_CHARACTERS)) {
      const detail = "It brings a command that is too long to be shown here, so it stays closed.";
      await desk.messageBox({ type: "warning", message, detail, buttons: ["OK"] });
      return false;
    }
    const boxes = inBoxes(effects);
    for (const [index, lines] of boxes.entries()) {
      const isLast = index === boxes.length - 1;
      const answer = await desk.messageBox({
        type: "warning",
        message: boxes.length > 1 ? `${message} (${index + 1} of ${boxes.length})` : message,
        detail: [
          ...lines,
          "",
          "Its settings hold for all your workspaces. Open it only if you trust whoever made it.",
        ].join("\n"),
        buttons: [isLast ? "Open it" : "Show the rest", "Cancel"],
        defaultId: CANCEL,
        cancelId: CANCEL,
      });
      if (answer !== GO_ON) return false;
    }
    return true;
  };
  const readTrusted = async () =>
    textsIn(
      parseJsonOrNothing(
        await readBoundedRegularTextFile(filePath, { maxBytes: MAX_FILE_BYTES }).catch(() => ""),
      ),
    );
  const setTrusted = (path: string, isTrusted: boolean) =>
    changeFile(filePath, async () => {
      const trusted = await readTrusted();
      if (trusted.includes(path) === isTrusted) return;
      const paths = isTrusted ? [...trusted, path] : trusted.filter((known) => known !== path);
      await writeFileAtomic(filePath, jsonFileText(paths), { mode: 0o600 });
    });
  const trust = (path: string) => {
    refused.delete(path);
    return setTrusted(path, true);
  };

  return {
    /** Before a folder becomes a workspace. What `broughtFrom` holds is asked about even when the folder is trusted. */
    mayOpen: (path: string, broughtFrom?: string): Promise<boolean> =>
      questions.run("", async () => {
        const settings = (await engineFileEffects(path)).filter((effects) => effects.length > 0);
        const isTrusted = (await readTrusted()).includes(path);
        const inner = isTrusted ? [] : [...(await innerEffects(path)), ...(await packageEffects(path))];
        const brought = broughtFrom === undefined ? [] : await innerEffects(broughtFrom);
        const effects = [...settings.flat(), ...inner, ...brought].filter(isFirst);
        if (effects.length === 0) return true;
        if (!(await ask(path, effects))) return false;
        for (const one of settings) agreed.add(keyOf(path, one));
        await trust(path);
        return true;
      }),

    /**
     * Before a known workspace is served again: code may have come into it since. Whoever has refused is asked again
     * only about the folder that they turn to.
     */
    mayServe: (path: string, { isChosen }: { isChosen: boolean }): Promise<boolean> =>
      questions.run("", async () => {
        if (refused.has(path) && !isChosen) return false;
        if ((await readTrusted()).includes(path)) return true;
        const effects = await innerEffects(path);
        if (effects.length === 0) return true;
        const isAllowed = await ask(path, effects);
        if (isAllowed) await trust(path);
        else refused.add(path);
        return isAllowed;
      }),

    /** With its workspace: the next folder in its place may be somebody else's. Waits for no question. */
    forget: (path: string): Promise<void> => setTrusted(path, false),

    askAboutSettings: (({ path, effects }) =>
      agreed.has(keyOf(path, effects)) ||
      questions.run("", () => ask(path, effects))) satisfies AskAboutSettings,
  };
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
