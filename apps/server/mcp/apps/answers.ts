// What the MCP library leaves open about the answers of a server: how long they may be, and refusals that the old
// transport tells only in words.

export type AppFetch = (input: string | URL, init?: RequestInit) => Promise<Response>;

/** For all answers of one connection: far above the largest tool list and page that the host takes. */
const MAX_ANSWER_BYTES = 32 * 1024 * 1024;

/** An HTTP refusal whose status is known. */
export class RefusedPostError extends Error {
  readonly status: number;

  constructor(status: number) {
    super(`The MCP server refused a message with status ${status}.`);
    this.name = "RefusedPostError";
    this.status = status;
  }
}

/** What goes beyond the limit breaks off, and `onOversized` is called. */
export function boundAnswers(
  fetch: AppFetch,
  onOversized: () => void,
  maxBytes = MAX_ANSWER_BYTES,
): AppFetch {
  let size = 0;
  return async (input, init) => {
    const answer = await fetch(input, init);
    if (!answer.body) return answer;
    const bounded = answer.body.pipeThrough(
      new TransformStream<Uint8Array, Uint8Array>({
        transform(chunk, controller) {
          size += chunk.length;
          if (size <= maxBytes) return controller.enqueue(chunk);
          controller.error(new Error("The answer is too long."));
          onOversized();
        },
      }),
    );
    const { status, statusText, headers } = answer;
    return new Response(bounded, { status, statusText, headers });
  };
}

export function failOnRefusedPost(fetch: AppFetch): AppFetch {
  return async (input, init) => {
    const answer = await fetch(input, init);
    if (answer.ok || init?.method !== "POST") return answer;
    await answer.body?.cancel();
    throw new RefusedPostError(answer.status);
  };
}
