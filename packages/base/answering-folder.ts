// Finds out whether a folder's drive answers. A call to a drive that hangs, such as a network drive after the laptop
// has slept, returns only once the drive is back. Node has few threads for such calls, and waits for them even when it
// ends. So shells are asked in its place: one of them may hang as long as it likes.
import { realpath } from "node:fs/promises";
import { join, sep } from "node:path";
import { canonicalPath } from "./contain.ts";
import { withDeadline } from "./deadline.ts";
import { envNumber } from "./env.ts";
import { followOwnLinks } from "./own-links.ts";
import { Shells } from "./shells.ts";

export interface FolderAnswer {
  /** True if the drive hasn't answered within the limit. */
  isSilent: boolean;
  /**
   * Path without links. Undefined if the drive is silent, if there is no folder that one can enter, or if the way leads
   * through a link of another user of this computer, which is then the `foreignLink`.
   */
  realPath: string | undefined;
  foreignLink?: string | undefined;
}

interface Question {
  since: number;
  answer: Promise<FolderAnswer>;
  heard?: FolderAnswer;
}

/** Long enough for an old disk that has to start first, which takes ten seconds. */
const LIMIT_MS = 15_000;
/** How long an answer is kept. So a look before each request costs next to nothing. */
const KEPT_MS = 50;
const SILENT: FolderAnswer = { isSilent: true, realPath: undefined };

/** The open and the latest questions, by path. One about a silent drive stays open until the drive is back. */
const questions = new Map<string, Question>();

/**
 * Asks about a folder. Must be called before anything else looks at a folder that may lie on any drive. Never throws,
 * and never takes longer than the limit. For a folder whose drive is known to be silent, it answers at once.
 */
export async function askFolder(path: string, limitMs?: number): Promise<FolderAnswer> {
  const question = questions.get(path) ?? putQuestion(path);
  if (question.heard) return question.heard;
  const limit = limitMs ?? envNumber("TIDEWELL_FOLDER_ANSWER_MS", LIMIT_MS);
  const left = question.since + limit - performance.now();
  return withDeadline(Math.max(0, left), () => question.answer).catch(() => SILENT);
}

/**
 * Returns the path by which folders are compared, whichever links lead there, also for a folder that is gone. On a
 * silent drive nobody can follow links, and those of others nobody should, so the given path comes back.
 */
export async function realFolder(path: string, limitMs?: number): Promise<string> {
  const { realPath, isSilent, foreignLink } = await askFolder(path, limitMs);
  return realPath ?? (isSilent || foreignLink ? path : canonicalPath(path));
}

/**
 * Waits until the drive answers, without keeping the process alive. Asks anew instead of returning a kept answer, so
 * that a synchronous look at the folder is safe directly afterwards.
 */
export function untilFolderAnswers(path: string): Promise<FolderAnswer> {
  const question = questions.get(path);
  return (question && !question.heard ? question : putQuestion(path)).answer;
}

function putQuestion(path: string): Question {
  const question: Question = { since: performance.now(), answer: findOut(path) };
  questions.set(path, question);
  void question.answer.then((answer) => {
    question.heard = answer;
    const forget = () => questions.get(path) === question && questions.delete(path);
    setTimeout(forget, KEPT_MS).unref();
  });
  return question;
}

async function findOut(path: string): Promise<FolderAnswer> {
  const answer = await shells.ask(path).catch(() =>
    // Without a shell, ask as any other code would. With the slash at the end, only a folder is found.
    realpath(join(path, sep)).catch(() => ""),
  );
  // Windows tells no owners.
  if (!answer || answer === path || !process.getuid)
    return { isSilent: false, realPath: answer || undefined };
  return { isSilent: false, realPath: undefined, ...(await followOwnLinks(path).catch(() => undefined)) };
}

/**
 * Enters each folder that is asked about, and looks there for a name that nobody has looked for lately: the system
 * remembers the folder itself for a while, so only the name makes the drive answer. Leaves the folder at once, as a
 * folder in which somebody is can't be unmounted.
 */
const shells = new Shells(`
  place=
  if cd -P -- "$line"; then
    turn=$(((turn + 1) % 4096))
    [ -e "./.nothing-$turn" ]
    place=$PWD
    cd /
  fi
  printf %s "$place"`);
