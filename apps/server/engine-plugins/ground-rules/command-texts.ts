// Decides which signs in a command's text have an effect. If a command or skill is the person's own, its author may run
// a program by !`…` and attach a file by "@", and may name the person's words there. Everywhere else these signs are
// plain text: in the person's words behind the command, in signs that arise when those words are filled in, and in all
// texts of MCP servers.
import { execFile } from "node:child_process";
import { randomUUID } from "node:crypto";
import { stat } from "node:fs/promises";
import { basename } from "node:path";
import { pathToFileURL } from "node:url";
import { resolveWithinRoot } from "@tidewell/base/contain.ts";
import { asText, ensurePlainObject, isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import { matchesPermissionPattern } from "@tidewell/base/wildcard.ts";
import { inertWords, isFoundInText, wordsAsSent } from "../../engine/calls/sent-words.ts";
import { notePart } from "../message-parts.ts";
import type { CommandCall, EngineContext } from "../plugin-host.ts";
import { rulesOfCall } from "../rules-of-call.ts";
import { commandEnvironment } from "./command-environment.ts";
import { comesFrom, TemplateWords } from "./template-words.ts";

const PROGRAM = /!`([^`]+)`/g;
/** A line whose program would be chosen by the person's words. */
const CHOSEN_BY_WORDS = /^\s*["']?\$/;
const NAMED_FILE = /@(?:\{tidewell-\d+:[\w-]*\}|[^\s{])+/g;
/** In a template, names of files that hold the person's words. */
const NAMED_BY_WORDS = /(?<!\w)@([^\s`]*\$(?:\d|ARGUMENTS)[^\s`]*)/g;
const END_OF_SENTENCE = /[.,;:!?)\]}"']+$/;
/** Shells that take parameters as "$1", and split one into words. */
const WITH_PARAMETERS = new Set(["sh", "bash", "dash", "ash", "ksh"]);

/** The same limit as the engine's for the agent's commands. */
const LIMIT_MS = 120_000;
const MAX_OUTPUT_BYTES = 1024 * 1024;

/** A command line of an author, with the words that it may use. */
interface Program {
  line: string;
  words: TemplateWords;
}

export class CommandTexts {
  readonly #engine: EngineContext;
  readonly #shell: () => string;
  /**
   * The authors' command lines, by the placeholders that stand for them until the engine has said which agent gets the
   * message.
   */
  readonly #programs = new Map<string, Program>();
  /**
   * Tasks that commands give to other agents. The key is the text as sent, the value the same text with all signs
   * disabled but the author's.
   */
  readonly #ownTasks = new Map<string, string>();
  /**
   * Tasks that the engine is handing to other agents, by the text that the engine passes on. Several agents may get the
   * same text.
   */
  readonly #begunTasks = new Map<string, { text: string; isOwn: boolean }>();

  constructor(engine: EngineContext, shell: () => string) {
    this.#engine = engine;
    this.#shell = shell;
  }

  async beforeCommand(call: CommandCall, parts: JsonRecord[]): Promise<void> {
    // The template is empty for an MCP server's prompt, whose text the engine doesn't tell.
    const template = asText(named(await this.#engine.read("/command"), call.name).template);
    const words = new TemplateWords(template, call.words);
    // If the person wrote nothing behind the command, its whole text comes from the author.
    const isAuthors = (sign: string) => (call.words === "" ? template !== "" : template.includes(sign));
    const lines = [...template.matchAll(PROGRAM)]
      .map(([, line = ""]) => line)
      .filter((line) => !CHOSEN_BY_WORDS.test(line));
    /** Returns the author's line from which the engine has made this one, or undefined if it isn't the author's. */
    const authorsLine = (finished: string) => {
      const place = lines.findIndex((line) => comesFrom(line, finished));
      return place >= 0 ? lines.splice(place, 1)[0] : isAuthors(`!\`${finished}\``) ? finished : undefined;
    };
    const files = await this.#filesNamedBy(words, template);

    // Leave out the files and agents that the engine has added because of a name that isn't the author's.
    const kept = parts.filter((part) => !isFoundInText(part) || isAuthors(`@${part.filename ?? part.name}`));
    parts.splice(0, parts.length, ...kept);
    for (const part of parts) {
      const text = words.withoutQuotes(textOf(part)).replace(PROGRAM, (program, finished: string) => {
        const line = authorsLine(finished);
        return line === undefined ? program : this.#setAside({ line, words });
      });
      if (part.type === "subtask") setText(part, taskText(text, isAuthors, files));
      else setText(part, wordsAsSent(text));
    }
    // A task's agent finds the files in its text.
    if (parts.some(({ type }) => type === "subtask")) return;
    parts.push(...[...files.values()].filter(({ url }) => !parts.some((part) => part.url === url)));
  }

  async beforeStoring(parts: JsonRecord[], { agent, sessionID }: JsonRecord): Promise<void> {
    await this.#beginTask(parts, sessionID);
    for (const part of [...parts]) {
      await this.#runPrograms(parts, part, part.agent ?? agent, sessionID);
      if (part.type !== "subtask") continue;
      const inert = textOf(part);
      setText(part, wordsAsSent(inert));
      this.#ownTasks.set(textOf(part), inert);
    }
  }

  /**
   * Prepares the call of the tool by which one agent gives work to another. The engine looks for "@" in that text once
   * more.
   */
  beforeTask(args: JsonRecord): void {
    const text = asText(args.prompt);
    const inert = this.#ownTasks.get(text);
    this.#ownTasks.delete(text);
    this.#begunTasks.set(inert ?? text, { text, isOwn: inert !== undefined });
    if (inert !== undefined) args.prompt = inert;
  }

  /**
   * Restores a task's text when its agent gets it. If the agent itself wrote the task, attached files are dropped, as
   * the text may quote foreign words.
   */
  async #beginTask(parts: JsonRecord[], sessionId: unknown): Promise<void> {
    const [part = {}] = parts;
    const task = this.#begunTasks.get(textOf(part));
    if (!task) return;
    const session = ensurePlainObject(await this.#engine.read(`/session/${sessionId}`));
    if (!session.parentID) return;
    if (!task.isOwn) parts.splice(1);
    setText(part, task.text);
  }

  /** Returns the workspace's files that the author has named by the person's words, as parts by their names. */
  async #filesNamedBy(words: TemplateWords, template: string): Promise<Map<string, JsonRecord>> {
    const files = new Map<string, JsonRecord>();
    for (const [, sign = ""] of words.isEmpty ? [] : template.matchAll(NAMED_BY_WORDS)) {
      for (const name of [words.fill(sign), words.fill(sign.replace(END_OF_SENTENCE, ""))]) {
        const path = await resolveWithinRoot(this.#engine.directory, name).catch(() => "");
        const found = path && name ? await stat(path).catch(() => undefined) : undefined;
        if (files.has(name) || !(found?.isFile() || found?.isDirectory())) continue;
        const mime = found.isFile() ? "text/plain" : "application/x-directory";
        files.set(name, { type: "file", url: pathToFileURL(path).href, filename: basename(path), mime });
        break;
      }
    }
    return files;
  }

  #setAside(program: Program): string {
    const place = randomUUID();
    this.#programs.set(place, program);
    return place;
  }

  /**
   * Runs the author's programs, and puts their output into the text. If the agent would have to ask before running
   * them, it is told to run them itself.
   */
  async #runPrograms(
    parts: JsonRecord[],
    part: JsonRecord,
    agent: unknown,
    sessionId: unknown,
  ): Promise<void> {
    const programs = [...this.#programs].filter(([place]) => textOf(part).includes(place));
    if (programs.length === 0) return;
    const mayRun = await this.#runsUnasked(agent, sessionId).catch(() => false);
    const fill = (place: string, text: string) =>
      setText(
        part,
        textOf(part).replace(place, () => (part.type === "subtask" ? inertWords(text) : text)),
      );
    for (const [place, program] of programs) {
      this.#programs.delete(place);
      fill(place, mayRun ? await this.#outputOf(program) : `!\`${program.line}\``);
    }
    if (mayRun) return;
    const request = programs
      .map(([, { line, words }]) => `Run this first, with your own tool: ${words.asCommand(line)}`)
      .join("\n");
    if (part.type === "subtask") setText(part, `${textOf(part)}\n\n${inertWords(request)}`);
    else parts.splice(parts.indexOf(part) + 1, 0, notePart(part, request));
  }

  /** Whether the agent may run every command without a question. If not, only the engine can decide on each command. */
  async #runsUnasked(agent: unknown, sessionId: unknown): Promise<boolean> {
    const rules = (await rulesOfCall(this.#engine, agent, sessionId)).filter(({ permission }) =>
      matchesPermissionPattern("bash", permission),
    );
    const general = rules.findLastIndex(({ pattern }) => pattern === "*");
    return general >= 0 && rules.slice(general).every(({ action }) => action === "allow");
  }

  /**
   * Runs a command line, and returns its output whether it succeeds or not. The shell gets the person's words as its
   * parameters: they can't become a part of the line.
   */
  #outputOf({ line, words }: Program): Promise<string> {
    const own = this.#shell();
    const shell = words.isEmpty || WITH_PARAMETERS.has(basename(own)) ? own : "sh";
    const options = {
      cwd: this.#engine.directory,
      env: Object.assign({ ...process.env }, commandEnvironment(), { ARGUMENTS: words.all }),
      timeout: LIMIT_MS,
      maxBuffer: MAX_OUTPUT_BYTES,
      killSignal: "SIGKILL",
    } as const;
    return new Promise((resolve) => {
      const args = ["-c", line, shell, ...words.parameters];
      execFile(shell, args, options, (_failure, output) => resolve(output)).stdin?.end();
    });
  }
}

/**
 * Returns the text of a task for another agent, in which only the author's names of files can be found. A name with
 * blanks isn't found by the engine.
 */
function taskText(
  text: string,
  isAuthors: (sign: string) => boolean,
  files: ReadonlyMap<string, JsonRecord>,
): string {
  return text.replace(NAMED_FILE, (sign) => {
    if (isAuthors(sign)) return sign;
    const name = wordsAsSent(sign).slice(1);
    return files.has(name) && !/\s/.test(name) ? `@${name}` : sign.includes("{") ? sign : inertWords(sign);
  });
}

/** Returns the text of a message, or of a task that a command has for another agent. */
function textOf({ type, text, prompt }: JsonRecord): string {
  return asText(type === "subtask" ? prompt : text);
}

function setText(part: JsonRecord, text: string): void {
  if (part.type === "subtask") part.prompt = text;
  if (part.type === "text") part.text = text;
}

function named(list: unknown, name: unknown): JsonRecord {
  return (Array.isArray(list) && list.filter(isRecord).find((item) => item.name === name)) || {};
}
