// Follows the events of every engine on which conversations run, for all parts of this server that act on them.
import { errorMessage } from "@tidewell/base/errors.ts";
import type { ServerLogger } from "../../platform/log/logger.ts";
import { engineAddress } from "../calls/call.ts";
import { type EngineEvent, followEngineEvents, parseEngineEvent } from "../calls/events.ts";
import type { EngineConnection } from "../process/pool/types.ts";

const RECONNECT_MS = 1_000;

export interface EventReader {
  /** The types of events to take, by the engine's names. */
  types: readonly string[];
  /** Tells whether to decode an event. For types of which only a few events matter. */
  matters?(frame: string): boolean;
  /** Called at once, in the order of the events. The next event doesn't wait for a returned promise. */
  take(event: EngineEvent): unknown;
}

export interface EngineFollowerOptions {
  engines: () => EngineConnection[];
  /** Makes the readers for one engine. The signal fires when the engine is no longer followed. */
  readers: (engine: EngineConnection, signal: AbortSignal) => EventReader[];
  reconnectMs?: number;
  logger?: ServerLogger;
}

export class EngineFollower {
  readonly #options: EngineFollowerOptions;
  /** Controllers that end the following of an engine. The keys are the engines' generation ids. */
  readonly #followed = new Map<string, AbortController>();
  #isStopped = false;

  constructor(options: EngineFollowerOptions) {
    this.#options = options;
  }

  /**
   * To be called when the engines have changed. A new engine must be followed before a conversation asks something
   * there.
   */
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
        // Look at the engines again, as this one may have ended for good.
        this.update();
        return reconnectMs;
      },
      signal: following.signal,
    });
  }
}

/** Decodes only frames that a reader takes. Most frames are fragments of text on their way to the user. */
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
    // Look for the names anywhere in the frame. Names in other places than the event's type are sorted out below.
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
