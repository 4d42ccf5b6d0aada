// Keeps track of requests that an engine has not answered yet. An engine is not closed before it has answered them. A
// session counts as running from its prompt on, as the engine itself reports it only later.
import type { EngineGeneration, EngineRequestUnderWay } from "./state.ts";

/**
 * How long to remember answered prompts. This must be longer than any question about running sessions, whose start
 * decides which prompts still count.
 */
const PROMPT_MEMORY_MS = 20_000;

/** Notes a request. Returns a function to call once the engine has answered. */
export function beginRequest(generation: EngineGeneration, promptedSession: string | undefined): () => void {
  const request: EngineRequestUnderWay = { promptedSession };
  generation.requests.add(request);
  return () => {
    if (!generation.requests.delete(request)) return;
    if (promptedSession !== undefined) noteAnsweredPrompt(generation, promptedSession);
    request.onAnswered?.();
  };
}

function noteAnsweredPrompt({ promptAnswers }: EngineGeneration, sessionId: string): void {
  const now = Date.now();
  for (const [id, at] of promptAnswers) {
    if (now - at < PROMPT_MEMORY_MS) break;
    promptAnswers.delete(id);
  }
  promptAnswers.delete(sessionId);
  promptAnswers.set(sessionId, now);
}

/**
 * Returns sessions with a prompt that was not answered at the given time. An engine that was asked then may have called
 * them idle.
 */
export function promptedSince({ requests, promptAnswers }: EngineGeneration, since: number): string[] {
  const unanswered = [...requests].flatMap(({ promptedSession }) => promptedSession ?? []);
  const answered = [...promptAnswers].filter(([, at]) => at >= since).map(([id]) => id);
  return [...new Set([...unanswered, ...answered])];
}

/** Resolves when all requests that are open now have been answered. */
export async function requestsAnswered({ requests }: EngineGeneration): Promise<void> {
  await Promise.all(
    [...requests].map(
      (request) =>
        new Promise<void>((resolve) => {
          request.onAnswered = resolve;
        }),
    ),
  );
}
