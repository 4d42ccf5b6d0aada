// What has been sent to an engine and is not answered yet. An engine is not closed under its requests, and a session
// counts as running from its prompt on: the engine itself knows of it only later.
import type { EngineGeneration, EngineRequestUnderWay } from "./state.ts";

/** Longer than any question about running sessions takes, whose start decides which prompts still count. */
const PROMPT_MEMORY_MS = 20_000;

/** Answers what to call once the engine has answered. */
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

/** Sessions that the engine may have called idle, when it was asked at that time, although a prompt was on its way. */
export function promptedSince({ requests, promptAnswers }: EngineGeneration, since: number): string[] {
  const unanswered = [...requests].flatMap(({ promptedSession }) => promptedSession ?? []);
  const answered = [...promptAnswers].filter(([, at]) => at >= since).map(([id]) => id);
  return [...new Set([...unanswered, ...answered])];
}

/** Resolves when all requests that are under way now have been answered. */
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
