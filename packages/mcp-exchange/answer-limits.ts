// Holds the answers of other people's servers to what a client can read without harm: in bytes, and in what costs time
// or stack for each piece, however short.
import { setImmediate as nextTurn } from "node:timers/promises";
import { isDeeperThan } from "@tidewell/base/json-depth.ts";
import type { McpFetch } from "./exchange.ts";

/** Goes down with every byte that is read. One budget may serve several answers. */
export interface AnswerBudget {
  bytesLeft: number;
}

export class AnswerLimitError extends Error {
  override readonly name = "AnswerLimitError";

  constructor() {
    super("the MCP server's answer is too large.");
  }
}

/** All far beyond any real answer. */
const MAX_LINES = 200_000;
const MAX_VALUES = 500_000;
const MAX_DEPTH = 200;

/** The same way to servers, where an answer fails as soon as it goes beyond a limit. */
export function limitAnswers(
  fetch: McpFetch,
  /** For each answer, or one budget for all of them. */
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

/** Reads nothing before it is asked to. */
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
        // The other side may send without a pause, and others want their turn.
        await nextTurn();
        controller.enqueue(value);
      },
      cancel: (reason) => reader.cancel(reason),
    },
    { highWaterMark: 0 },
  );
}

/** For values that go on to others: many a program fails at walking through a deep one. */
export function assertShallow(value: unknown): void {
  if (isDeeperThan(value, MAX_DEPTH)) throw new AnswerLimitError();
}

const [LF, CR, QUOTE, BACKSLASH, COMMA, BRACKET, BRACE] = [0x0a, 0x0d, 0x22, 0x5c, 0x2c, 0x5b, 0x7b];

/** Counts lines and JSON values while they pass, since parsing them takes many times as long. */
class PieceCounter {
  #lines = 0;
  #values = 0;
  #isInText = false;
  #isEscaped = false;

  admits(chunk: Uint8Array): boolean {
    // Plain variables: each byte passes here.
    let [lines, values, isInText, isEscaped] = [0, 0, this.#isInText, this.#isEscaped];
    for (let index = 0; index < chunk.length; index++) {
      const byte = chunk[index];
      if (byte === LF || byte === CR) {
        lines += 1;
        // No text of JSON goes on after its line.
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
