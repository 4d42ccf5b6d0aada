// A model that only follows a script, behind the usual chat-completions API on loopback. The real engine uses it like
// any other model, and really runs the tools that it calls.
import { once } from "node:events";
import { createServer } from "node:http";
import { text } from "node:stream/consumers";
import { setTimeout as sleep } from "node:timers/promises";
import { namesLoopback, parseJson, Reply, send } from "../http.mjs";
import { nextStep } from "./script.mjs";

export const PROVIDER = "scripted";
export const MODEL = "demo";

const PIECE_MS = 25;
/** Greatest length of a request. Providers of real models refuse larger ones, too. */
const MAX_BYTES = 32_000_000;
const MAX_IMAGES = 100;

/**
 * Listens on a free port of loopback. A failure while answering, such as a client that leaves
 * during a pause, ends in `destroy`.
 */
export async function startScriptedModel({ introduction = "", onRequest = (_request) => {} } = {}) {
  const server = createServer((request, response) => {
    answer(request, response, { introduction, onRequest }).catch(() => response.destroy());
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  // Lets the process exit although the server still listens.
  server.unref();
  const url = `http://127.0.0.1:${Object(server.address()).port}/v1`;
  return { url, provider: describeProvider(url), close: () => void server.close().closeAllConnections() };
}

/** Makes the model's entry among the providers of an engine's configuration. */
function describeProvider(baseURL) {
  const modalities = { input: ["text", "image"], output: ["text"] };
  return {
    name: "On this computer",
    npm: "@ai-sdk/openai-compatible",
    options: { baseURL },
    models: { [MODEL]: { name: "Scripted demo", modalities } },
  };
}

async function answer(request, response, { introduction, onRequest }) {
  const json = await text(request);
  const body = parseJson(json);
  const isChat = request.url.endsWith("/chat/completions") && Array.isArray(body?.messages);
  // Refused before `onRequest`, so the listener hears only of chat requests addressed to this
  // computer. It does hear of those refused below for their size or by the script.
  if (!isChat || !namesLoopback(request.headers)) return refuse(response, 404);
  onRequest({ authorization: request.headers.authorization, body });
  // `content` is either a string or a list of parts. `flatMap` levels both, and strings drop out
  // as they have no `type`.
  const images = body.messages.flatMap(({ content }) => content).filter((part) => part?.type === "image_url");
  if (json.length > MAX_BYTES || images.length > MAX_IMAGES) return refuse(response, 400);
  const step = nextStep(body, introduction);
  // Must come before `writeHead(200)`, since the status can't change once the stream has begun.
  if (step.status) return refuse(response, step.status);
  response.writeHead(200, { "content-type": "text/event-stream" });
  await stream(response, step, body.model);
}

function refuse(response, status) {
  send(response, new Reply(status, { error: { message: `The scripted model refuses with ${status}` } }));
}

async function stream(response, { pieces = [], call, waitMs = 0, finish, inputTokens = 100 }, model) {
  // When the connection closes, a running or later pause rejects, which ends the script early.
  const leaving = new AbortController();
  response.on("close", () => leaving.abort());
  const pause = (ms) => sleep(ms, undefined, { signal: leaving.signal });
  // `choice` is spread last, so its `delta` replaces the empty one, which remains for the closing
  // chunk.
  const write = (choice, more) => {
    const chunk = { id: "scripted", object: "chat.completion.chunk", created: 1, model, ...more };
    response.write(
      `data: ${JSON.stringify({ ...chunk, choices: [{ index: 0, delta: {}, ...choice }] })}\n\n`,
    );
  };
  write({ delta: { role: "assistant" } });
  await pause(waitMs);
  // Pauses only between pieces: five pieces take about 100 ms.
  for (const [index, delta] of pieces.entries()) {
    if (index > 0) await pause(PIECE_MS);
    write({ delta });
  }
  // The call goes out whole in one chunk, with its input as JSON text inside the JSON.
  if (call) {
    const id = `call_${crypto.randomUUID()}`;
    const called = { name: call.tool, arguments: JSON.stringify(call.input) };
    write({ delta: { tool_calls: [{ index: 0, id, type: "function", function: called }] } });
  }
  const usage = { prompt_tokens: inputTokens, completion_tokens: 10, total_tokens: inputTokens + 10 };
  // A `finish` from the script wins. Otherwise the reason tells the engine whether there is a tool
  // to run. The usage comes along here, by default 100 + 10 = 110 tokens.
  write({ finish_reason: finish ?? (call ? "tool_calls" : "stop") }, { usage });
  response.end("data: [DONE]\n\n");
}
