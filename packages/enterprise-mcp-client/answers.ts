// Reads the answer to one JSON-RPC request, from a plain body or from an event stream.
import { EnterpriseMcpAnswerError } from "./errors.ts";

/** The result. Everything else in a stream is passed over, and so is what follows the answer. */
export async function readResult(answer: Response, id: number): Promise<Record<string, unknown>> {
  const isStream = answer.headers.get("content-type")?.toLowerCase().startsWith("text/event-stream");
  for await (const text of isStream ? eventTexts(answer) : wholeText(answer)) {
    const message = parseRecord(text);
    if (message?.id !== id || message.method !== undefined) continue;
    if (isRecord(message.result)) return message.result;
    const code = isRecord(message.error) ? message.error.code : undefined;
    throw new EnterpriseMcpAnswerError(`the MCP server answered with the error ${code}.`);
  }
  throw new EnterpriseMcpAnswerError("the MCP server ended its answer without a result.");
}

async function* wholeText(answer: Response): AsyncGenerator<string> {
  let text = "";
  for await (const chunk of texts(answer)) text += chunk;
  yield text;
}

/** The data of each event. Lines end with any of three signs, and the longest may arrive in two pieces. */
async function* eventTexts(answer: Response): AsyncGenerator<string> {
  let line = "";
  let data: string[] = [];
  let heldReturn = "";
  for await (const chunk of texts(answer)) {
    const text = heldReturn + chunk;
    heldReturn = text.endsWith("\r") ? "\r" : "";
    const [first = "", ...others] = text.slice(0, text.length - heldReturn.length).split(/\r\n|\n|\r/);
    line += first;
    for (const next of others) {
      if (line.startsWith("data:")) data.push(line.slice(5));
      if (line === "" && data.length > 0) {
        yield data.join("\n");
        data = [];
      }
      line = next;
    }
  }
}

async function* texts(answer: Response): AsyncGenerator<string> {
  const decoder = new TextDecoder();
  for await (const chunk of answer.body ?? []) yield decoder.decode(chunk, { stream: true });
}

function parseRecord(text: string): Record<string, unknown> | undefined {
  try {
    const value: unknown = JSON.parse(text);
    return isRecord(value) ? value : undefined;
  } catch {
    return undefined;
  }
}

export function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}
