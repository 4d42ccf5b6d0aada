// Has the end of an instance wait for MCP servers that are only starting. The engine ends an instance's other programs
// with it, but these would run on beside their successors once they have connected.
import { withDeadline } from "@tidewell/base/deadline.ts";
import { ensurePlainObject, parseJsonOrNothing } from "@tidewell/base/values.ts";
import type { EngineRequest } from "./request.ts";
import type { SendToEngine } from "./session-folder.ts";

/** The longest wait. Most programs take a second, and one that hangs must not hold up the person. */
const STARTS_MS = 5000;

/** The folders in which programs are starting, by the engine's answer, which comes when they have connected. */
const starts = new Map<Promise<Response>, string | undefined>();

/** Whether the request may start a program. One that connects a server anew doesn't tell whether that is a program. */
export function startsProgram({ facts, body }: EngineRequest): boolean {
  if (facts.method !== "POST") return false;
  if (/^\/mcp\/[^/]+\/connect$/.test(facts.plain)) return true;
  if (facts.plain !== "/mcp" || !body) return false;
  const { config } = ensurePlainObject(parseJsonOrNothing(new TextDecoder().decode(body)));
  return ensurePlainObject(config).type === "local";
}

/** Sends the request without the sender's signal, as the engine goes on starting the program in any case. */
export function sendStart(
  { signal: _, ...lasting }: EngineRequest,
  folder: string | undefined,
  send: SendToEngine,
): Promise<Response> {
  const answer = send(lasting);
  const onEnd = () => starts.delete(answer);
  starts.set(answer, folder);
  answer.then(onEnd, onEnd);
  return answer;
}

export async function programsStarted(folder: string | undefined): Promise<void> {
  const answers = [...starts].flatMap(([answer, startedIn]) => (startedIn === folder ? answer : []));
  await withDeadline(STARTS_MS, () => Promise.allSettled(answers)).catch(() => {});
}
