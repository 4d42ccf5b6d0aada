// What a command's text may start. The author of a command or skill of the person's own writes !`…` for a program and
// "@" for a file. Everywhere else these signs are text: in what the person sends along, in what arises when that is
// filled in, and in all that an MCP server sends.
import { execFile } from "node:child_process";
import { randomUUID } from "node:crypto";
import { asText, ensurePlainObject, isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import { matchesPermissionPattern } from "@tidewell/base/wildcard.ts";
import { inertWords, isFoundInText, wordsAsSent } from "../../engine/calls/sent-words.ts";
import { notePart } from "../message-parts.ts";
import type { CommandCall, EngineContext } from "../plugin-host.ts";
import { commandEnvironment } from "./command-environment.ts";

const PROGRAM = /!`([^`]+)`/g;
const NAMED_FILE = /@[^\s{]+/g;
const FILLED_IN = /\$(?:\d|ARGUMENTS)/;

/** As long as the engine gives the agent's commands. */
const LIMIT_MS = 120_000;
const MAX_OUTPUT_BYTES = 1024 * 1024;

export class CommandTexts {
  readonly #engine: EngineContext;
  readonly #shell: () => string;
  /** The authors' lines, by what stands in their places until the engine has said which agent gets the message. */
  readonly #programs = new Map<string, string>();
  /** The texts of commands for other agents, and the same with no signs but the author's. */
  readonly #ownTasks = new Map<string, string>();
  /** The texts by what the engine hands to other agents for them. Several agents may get the same. */
  readonly #begunTasks = new Map<string, { text: string; isOwn: boolean }>();

  constructor(engine: EngineContext, shell: () => string) {
    this.#engine = engine;
    this.#shell = shell;
  }

  async beforeCommand({ name, words }: CommandCall, parts: JsonRecord[]): Promise<void> {
    // Of a server's prompt the engine tells no text.
    const template = asText(named(await this.#engine.read("/command"), name).template);
    // Where nothing was sent along, all of an author's text is the author's.
    const isAuthors = (sign: string) =>
      words === "" ? template !== "" : template.includes(sign) && !FILLED_IN.test(sign);
    const kept = parts.filter((part) => !isFoundInText(part) || isAuthors(`@${part.filename ?? part.name}`));
    parts.splice(0, parts.length, ...kept);
    for (const part of parts) {
      const text = textOf(part).replace(PROGRAM, (program, line: string) =>
        isAuthors(program) ? this.#setAside(line) : program,
      );
      const task = () => text.replace(NAMED_FILE, (sign) => (isAuthors(sign) ? sign : inertWords(sign)));
      setText(part, part.type === "subtask" ? task() : wordsAsSent(text));
    }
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

  /** For the engine's tool by which one agent gives work to another. It looks for "@" in that text once more. */
  beforeTask(args: JsonRecord): void {
    const text = asText(args.prompt);
    const inert = this.#ownTasks.get(text);
    this.#ownTasks.delete(text);
    this.#begunTasks.set(inert ?? text, { text, isOwn: inert !== undefined });
    if (inert !== undefined) args.prompt = inert;
  }

  /** What the agent itself hands on may be quoted: the files that are named there reach nobody. */
  async #beginTask(parts: JsonRecord[], sessionId: unknown): Promise<void> {
    const [part = {}] = parts;
    const task = this.#begunTasks.get(textOf(part));
    if (!task) return;
    const session = ensurePlainObject(await this.#engine.read(`/session/${sessionId}`));
    if (!session.parentID) return;
    if (!task.isOwn) parts.splice(1);
    setText(part, task.text);
  }

  #setAside(line: string): string {
    const place = randomUUID();
    this.#programs.set(place, line);
    return place;
  }

  /** What they print takes their places. Where the agent would have to ask, it gets to run them itself. */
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
    for (const [place, line] of programs) {
      this.#programs.delete(place);
      fill(place, mayRun ? await this.#outputOf(line) : `!\`${line}\``);
    }
    if (mayRun) return;
    const request = programs.map(([, line]) => `Run this first, with your own tool: ${line}`).join("\n");
    if (part.type === "subtask") setText(part, `${textOf(part)}\n\n${inertWords(request)}`);
    else parts.splice(parts.indexOf(part) + 1, 0, notePart(part, request));
  }

  /** Whether the agent could run every command without a question. Else only the engine can decide on each of them. */
  async #runsUnasked(agent: unknown, sessionId: unknown): Promise<boolean> {
    const paths = ["/agent", `/session/${sessionId}`];
    const [agents, session] = await Promise.all(paths.map((path) => this.#engine.read(path)));
    const rules = [named(agents, agent), ensurePlainObject(session)]
      .flatMap(({ permission }) => (Array.isArray(permission) ? permission.filter(isRecord) : []))
      .filter(({ permission }) => matchesPermissionPattern("bash", asText(permission)));
    const general = rules.findLastIndex(({ pattern }) => pattern === "*");
    return general >= 0 && rules.slice(general).every(({ action }) => action === "allow");
  }

  /** What it prints until it ends, whether it succeeds or not. */
  #outputOf(line: string): Promise<string> {
    const options = {
      cwd: this.#engine.directory,
      env: Object.assign({ ...process.env }, commandEnvironment()),
      timeout: LIMIT_MS,
      maxBuffer: MAX_OUTPUT_BYTES,
      killSignal: "SIGKILL",
    } as const;
    return new Promise((resolve) => {
      execFile(this.#shell(), ["-c", line], options, (_failure, output) => resolve(output)).stdin?.end();
    });
  }
}

/** Of a message, or of the task that a command has for another agent. */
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
