// Limits the answers of other people's servers to what a client can read without harm: in bytes, and in pieces that
// cost time or stack, however short they are.
import { setImmediate as nextTurn } from "node:timers/promises";
import { isDeeperThan } from "@tidewell/base/json-depth.ts";
import type { McpFetch } from "./exchange.ts";

/** The number decreases with every byte that is read. Several answers may share a budget. */
export interface AnswerBudget {
  bytesLeft: number;
}

export class AnswerLimitError extends Error {
  override readonly name = "AnswerLimitError";

  constructor() {
    super("the MCP server's answer is too large.");
  }
}

/** All three are far beyond any real answer. */
const MAX_LINES = 200_000;
const MAX_VALUES = 500_000;
const MAX_DEPTH = 200;

/** Returns a fetch whose answers fail as soon as they exceed a limit. */
export function limitAnswers(
  fetch: McpFetch,
  /** A limit for each answer, or a budget that all share. */
  maxBytes: number | AnswerBudget,
  onExceeded = () => {},
): McpFetch {
  return async (input, init) => {
    const answer = await fetch(input, init);
    const { body, status, statusText, headers } = answer;
    if (!body) return answer;
    const budget = typeof maxBytes === "number" ? { bytesLeft: maxBytes } : maxBytes;
    return new Response(limitBody(body, budget, onExceeded), { status, statusText, headers });
  };
}

/** Limits a body. Reads nothing before the consumer asks for it. */
function limitBody(
  body: ReadableStream<Uint8Array>,
  budget: AnswerBudget,
  onExceeded: () => void,
): ReadableStream<Uint8Array> {
  const reader = body.getReader();
  const pieces = new PieceCounter();
  return new ReadableStream<Uint8Array>(
    {
      async pull(controller) {
        const { done, value } = await reader.read();
        if (done) return controller.close();
        budget.bytesLeft -= value.length;
        if (budget.bytesLeft < 0 || !pieces.admits(value)) {
          reader.cancel().catch(() => {});
          onExceeded();
          throw new AnswerLimitError();
        }
        // Let others have their turn, as the server may send without a pause.
        await nextTurn();
        controller.enqueue(value);
      },
      cancel: (reason) => reader.cancel(reason),
    },
    { highWaterMark: 0 },
  );
}

/** Refuses deep values, which are passed on to others: many programs fail when they walk through one. */
export function assertShallow(value: unknown): void {
  if (isDeeperThan(value, MAX_DEPTH)) throw new AnswerLimitError();
}

const [LF, CR, QUOTE, BACKSLASH, COMMA, BRACKET, BRACE] = [0x0a, 0x0d, 0x22, 0x5c, 0x2c, 0x5b, 0x7b];

/** Counts lines and JSON values as they pass. Parsing them would take many times as long. */
class PieceCounter {
  #lines = 0;
  #values = 0;
  #isInText = false;
  #isEscaped = false;

  admits(chunk: Uint8Array): boolean {
    // Local variables are faster, and each byte passes here.
    let [lines, values, isInText, isEscaped] = [0, 0, this.#isInText, this.#isEscaped];
    for (let index = 0; index < chunk.length; index++) {
      const byte = chunk[index];
      if (byte === LF || byte === CR) {
        lines += 1;
        // A text in JSON can't continue on the next line.
        isInText = isEscaped = false;
      } else if (isInText) {
        isInText = byte !== QUOTE || isEscaped;
        isEscaped = byte === BACKSLASH && !isEscaped;
      } else if (byte === QUOTE) {
        isInText = true;
      } else if (byte === COMMA || byte === BRACKET || byte === BRACE) {
        values += 1;
      }
    }
    this.#lines += lines;
    this.#values += values;
    this.#isInText = isInText;
    this.#isEscaped = isEscaped;
    return this.#lines <= MAX_LINES && this.#values <= MAX_VALUES;
  }
}
