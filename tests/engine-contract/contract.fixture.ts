// What the cases of the contract are made of. One engine serves them all; each begins with a conversation of its own.
import { join } from "node:path";
import type { Engine, EngineHome } from "../support/engine.ts";
import type { EngineEvent } from "../support/program.ts";
import type { Answer } from "../support/server.ts";
import { until } from "../support/until.ts";

export type Cases = Record<string, (scene: Scene) => Promise<void>>;

/** The agent of the configuration that asks before everything. */
export const CAREFUL = { agent: "careful" };

export const text = (words: string) => ({ parts: [{ type: "text", text: words }] });

export class Scene {
  readonly engine: Engine;
  readonly home: EngineHome;
  /** The folder `work`, in which the engine was started. */
  readonly folder: string;
  /** Id of the case's conversation. */
  readonly id: string;
  /** Path of the case's conversation in the engine's API. */
  readonly session: string;
  readonly #heard: EngineEvent[];

  /** `heard` is what `/global/event` has sent. */
  constructor(engine: Engine, home: EngineHome, id: string, heard: EngineEvent[]) {
    this.engine = engine;
    this.home = home;
    this.id = id;
    this.folder = join(home.path, "work");
    this.session = `/session/${id}`;
    this.#heard = heard;
  }

  /** The last message of the turn. */
  say(words: string, options: object = {}) {
    return this.engine.ask("POST", `${this.session}/message`, { ...text(words), ...options });
  }

  async begin(words: string, options: object = {}): Promise<void> {
    await this.engine.ask("POST", `${this.session}/prompt_async`, { ...text(words), ...options });
  }

  messages(): Promise<Answer["body"][]> {
    return this.engine.ask("GET", `${this.session}/message`);
  }

  async toolParts(): Promise<Answer["body"][]> {
    return (await this.messages()).flatMap(({ parts }) => parts).filter(({ type }) => type === "tool");
  }

  /** The properties of the conversation's events of that type. */
  heard(type: string): EngineEvent["properties"][] {
    return this.heardAnywhere(type).filter(({ sessionID }) => sessionID === this.id);
  }

  heardAnywhere(type: string): EngineEvent["properties"][] {
    const events: EngineEvent[] = this.#heard.map((event) => Object(event).payload);
    return events.filter((event) => event.type === type).map(({ properties }) => properties);
  }

  hear(type: string, index = 0): Promise<EngineEvent["properties"]> {
    return until(`the engine has sent ${type}`, () => this.heard(type)[index]);
  }

  async status() {
    return (await this.engine.ask("GET", "/session/status"))[this.id];
  }

  reply({ id }: { id: string }, reply: string): Promise<Answer> {
    return this.engine.call("POST", `/permission/${id}/reply`, { reply });
  }

  /** The query that names another folder of the home. */
  scope(name: string): string {
    return `?directory=${encodeURIComponent(join(this.home.path, name))}`;
  }
}
