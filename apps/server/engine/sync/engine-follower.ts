// Follows the events of every engine on which conversations run, for all parts of this server that act on them.
import { errorMessage } from "@tidewell/base/errors.ts";
import type { ServerLogger } from "../../platform/log/logger.ts";
import { engineAddress } from "../calls/call.ts";
import { type EngineEvent, followEngineEvents, parseEngineEvent } from "../calls/events.ts";
import type { EngineConnection } from "../process/pool/types.ts";

const RECONNECT_MS = 1_000;

export interface EventReader {
  /** The names by which the engine calls them. */
  types: readonly string[];
  /** For events that tell it something only now and then: whether to decode this one. */
  matters?(frame: string): boolean;
  /** Called at once, in the order of the events. Nobody waits for what it still has to do then. */
  take(event: EngineEvent): unknown;
}

export interface EngineFollowerOptions {
  engines: () => EngineConnection[];
  /** Makes those of one engine. The signal says that it is followed no longer. */
  readers: (engine: EngineConnection, signal: AbortSignal) => EventReader[];
  reconnectMs?: number;
  logger?: ServerLogger;
}

export class EngineFollower {
  readonly #options: EngineFollowerOptions;
  /** What ends the following of an engine, by its generation. */
  readonly #followed = new Map<string, AbortController>();
  #isStopped = false;

  constructor(options: EngineFollowerOptions) {
    this.#options = options;
  }

  /** The engines have changed: follows the new one before a conversation asks there. */
  update(): void {
    if (this.#isStopped) return;
    const engines = new Map(this.#options.engines().map((engine) => [engine.generationId, engine]));
    for (const [id, following] of this.#followed) {
      if (engines.has(id)) continue;
      following.abort();
      this.#followed.delete(id);
    }
    for (const [id, engine] of engines) if (!this.#followed.has(id)) this.#follow(id, engine);
  }

  stop(): void {
    this.#isStopped = true;
    for (const following of this.#followed.values()) following.abort();
  }

  #follow(id: string, engine: EngineConnection): void {
    const { readers, reconnectMs = RECONNECT_MS, logger } = this.#options;
    const following = new AbortController();
    this.#followed.set(id, following);
    void followEngineEvents({
      address: engineAddress(engine),
      onFrame: frameReader(readers(engine, following.signal), logger),
      reconnectMs: () => {
        // The engine may have ended for good.
        this.update();
        return reconnectMs;
      },
      signal: following.signal,
    });
  }
}

/** Most frames are fragments of text on their way to the user: only those that somebody takes are decoded. */
export function frameReader(readers: EventReader[], logger?: ServerLogger): (frame: string) => void {
  const types = new RegExp(`"(?:${readers.flatMap((reader) => reader.types).join("|")})"`, "g");
  const give = async (reader: EventReader, event: EngineEvent) => {
    try {
      await reader.take(event);
    } catch (error) {
      logger?.log("warn", "An event of the engine could not be dealt with.", {
        "event.type": event.type,
        "event.failure": errorMessage(error),
      });
    }
  };
  return (frame) => {
    // Names that stand in other places of the event are sorted out below.
    const named = frame.match(types);
    if (!named) return;
    const mayTake = ({ types, matters = () => true }: EventReader) =>
      types.some((type) => named.includes(`"${type}"`)) && matters(frame);
    const takers = readers.filter(mayTake);
    const event = takers.length > 0 ? parseEngineEvent(frame) : undefined;
    if (!event) return;
    for (const reader of takers) if (reader.types.includes(event.type)) void give(reader, event);
  };
}
