// Finds out whether a folder's drive answers. A call to a drive that hangs, such as a network drive after the laptop
// has slept, returns only once the drive is back. Node has few threads for such calls, and waits for them even when it
// ends. So shells are asked in its place: one of them may hang as long as it likes.
import { type ChildProcessByStdio, spawn } from "node:child_process";
import { realpath } from "node:fs/promises";
import { Socket } from "node:net";
import { join, sep } from "node:path";
import type { Readable, Writable } from "node:stream";
import { canonicalPath } from "./contain.ts";
import { withDeadline } from "./deadline.ts";
import { envNumber } from "./env.ts";
import { mountPoints } from "./mount-points.ts";

export interface FolderAnswer {
  /** True if the drive hasn't answered within the limit. */
  isSilent: boolean;
  /** Path without links. Undefined if the drive is silent, or if there is no folder that one can enter. */
  realPath: string | undefined;
  /** True if a drive, or another folder, is mounted exactly there. */
  isMountPoint: boolean;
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
const SILENT: FolderAnswer = { isSilent: true, realPath: undefined, isMountPoint: false };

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
 * silent drive nobody can follow links, so the given path comes back.
 */
export async function realFolder(path: string, limitMs?: number): Promise<string> {
  const { realPath, isSilent } = await askFolder(path, limitMs);
  return realPath ?? (isSilent ? path : canonicalPath(path));
}

/**
 * Waits until the drive answers, without keeping the process alive. Takes no kept answer, so a call that can't wait may
 * follow at once.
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
  const realPath = await (isOneLine(path) ? askShell(path) : Promise.reject()).catch(() =>
    // Without a shell, ask as any other code would. With the slash at the end, only a folder is found.
    realpath(join(path, sep)).catch(() => undefined),
  );
  return { isSilent: false, realPath, isMountPoint: realPath !== undefined && mountPoints().has(realPath) };
}

function isOneLine(path: string): boolean {
  return !/[\0\n]/.test(path);
}

/**
 * Ends all shells with this process. A shell that hangs could keep others that wait for the drive from being killed,
 * such as this process's own threads.
 */
const endShells = () => {
  for (const shell of shells) shell.end();
};
const shells = new Set<Shell>();
/** Shells that have answered, and wait for the next question. */
const idle: Shell[] = [];
const MAX_IDLE = 4;

async function askShell(path: string): Promise<string | undefined> {
  const shell = idle.pop() ?? new Shell();
  const realPath = await shell.ask(path);
  if (idle.length < MAX_IDLE) idle.push(shell);
  else shell.end();
  return realPath || undefined;
}

/**
 * Enters each folder that is asked about, and looks there for a name that nobody has looked for lately: the system
 * remembers the folder itself for a while, so only the name makes the drive answer. Leaves the folder at once, as a
 * folder in which somebody is can't be unmounted.
 */
const ANSWERING = `
turn=0
while IFS= read -r path; do
  place=
  if cd -P -- "$path"; then
    turn=$(((turn + 1) % 4096))
    [ -e "./.nothing-$turn" ]
    place=$PWD
    cd /
  fi
  printf '%s\\0' "$place"
done`;

class Shell {
  readonly #process: ChildProcessByStdio<Writable, Readable, null>;
  #settle: { resolve: (realPath: string) => void; reject: (reason: unknown) => void } | undefined;

  constructor() {
    this.#process = spawn("/bin/sh", ["-c", ANSWERING], {
      cwd: "/",
      env: {},
      stdio: ["pipe", "pipe", "ignore"],
      // Ctrl+C in a terminal reaches all of its group.
      detached: true,
    });
    const { stdin, stdout } = this.#process;
    if (shells.size === 0) process.once("exit", endShells);
    shells.add(this);
    this.#process.unref();
    for (const pipe of [stdin, stdout]) if (pipe instanceof Socket) pipe.unref();
    let text = "";
    stdout.setEncoding("utf8").on("data", (piece: string) => {
      text += piece;
      if (!text.endsWith("\0")) return;
      this.#settle?.resolve(text.slice(0, -1));
      text = "";
    });
    const fail = (reason: unknown) => this.#fail(reason);
    stdin.on("error", fail);
    this.#process.on("error", fail).on("exit", () => fail(new Error("The shell has ended")));
  }

  /** Asks one question. The next one must wait for the answer. */
  ask(path: string): Promise<string> {
    return new Promise((resolve, reject) => {
      this.#settle = { resolve, reject };
      this.#process.stdin.write(`${path}\n`);
    });
  }

  end(): void {
    this.#process.kill("SIGKILL");
  }

  #fail(reason: unknown): void {
    shells.delete(this);
    if (shells.size === 0) process.off("exit", endShells);
    const place = idle.indexOf(this);
    if (place !== -1) idle.splice(place, 1);
    this.#settle?.reject(reason);
  }
}
