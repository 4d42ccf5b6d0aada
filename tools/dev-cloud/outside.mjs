// Small outside services: model catalog and gateway, code host, image service, brand icon.
import { createHash } from "node:crypto";
import { Reply } from "../http.mjs";
import { bearer, refuse } from "./access.mjs";
import { own } from "./state.mjs";

/** A picture of 128 by 128 pixels in one colour. */
const PICTURE =
  "iVBORw0KGgoAAAANSUhEUgAAAIAAAACAAQMAAAD58POIAAAAA1BMVEUfeoyB3ofgAAAAGUlEQVR42mNgGAWjYBSMglEwCkbBKKAvAAAIgAABw1fMHQAAAABJRU5ErkJggg==";
const USAGE_LIMIT = {
  code: "gateway_usage_limit_reached",
  source: "tidewell_gateway",
  type: "usage_limit_error",
  message: "You have reached your AI Gateway usage limit.",
};

export const outsideParties = {
  "GET /models/api.json": ({ state }) => state.catalog,
  "POST /api/v1/providers/:id/chat/completions": (call, id) =>
    converse(call, [own(call.state.inferenceProviders, id)]),
  "POST /api/v1/chat/completions": (call) =>
    converse(call, Object.values(call.state.llmProviders).filter(isOwnService)),

  "GET /github/api/repos/:owner/:repo"(call, owner, repo) {
    // Called only for its check: an unknown repository is refused here, and the result isn't
    // needed.
    repository(call, owner, repo);
    return { default_branch: "main" };
  },
  "GET /github/api/repos/:owner/:repo/git/trees/:ref"(call, owner, repo, ref) {
    const files = own(repository(call, owner, repo), ref) ?? refuse(404, "not_found", "Not Found");
    // The hash covers the text alone, without the header that git puts before a blob.
    const sha = (text) => createHash("sha1").update(text).digest("hex");
    const tree = Object.entries(files).map(([path, text]) => ({ type: "blob", path, sha: sha(text) }));
    return { tree, truncated: false };
  },
  "GET /github/raw/:owner/:repo/**"(call, owner, repo) {
    // Drops "github", "raw", the owner and the repository, so what is left starts with the ref.
    const rest = call.segments.slice(4).join("/");
    // Refs may contain slashes, so the longest is tried first. With the refs "feature" and
    // "feature/x", the rest "feature/x/a.txt" must give the file "a.txt" of "feature/x", not
    // "x/a.txt" of "feature".
    const refs = Object.entries(repository(call, owner, repo)).sort(([a], [b]) => b.length - a.length);
    const [ref = "", files] = refs.find(([name]) => rest.startsWith(`${name}/`)) ?? [];
    // The 1 skips the slash after the ref. If no ref matched, `files` is undefined and the answer
    // is 404. An empty file is still served, as `??` lets an empty text through.
    const text = own(files, rest.slice(ref.length + 1)) ?? refuse(404, "not_found", "Not Found");
    return new Reply(200, text, { "content-type": "text/plain" });
  },

  "POST /openai/v1/images/generations"({ headers, body }) {
    // Without a body the first comparison fails, so the later parts never touch undefined. A third
    // member in the body, whatever its name, leads to the 400.
    const isExact = body?.model === "gpt-image-2" && body.prompt && Object.keys(body).length === 2;
    if (!bearer({ headers })) return new Reply(401, { error: { message: "You didn't provide an API key." } });
    if (!isExact) return new Reply(400, { error: { message: 'Wanted: "model" and "prompt".' } });
    return { data: [{ b64_json: PICTURE }] };
  },
  "GET /brand/icon.png": () =>
    new Reply(200, Buffer.from(PICTURE, "base64"), { "content-type": "image/png" }),
};

/** The product's own model service. */
const isOwnService = ({ source }) => source === "tidewell";

function converse(call, providers) {
  const key = bearer(call);
  // An unknown provider id arrives here as an undefined row. The test for an empty key must stay:
  // without it, a missing key could equal the missing `apiKey` of such a row.
  if (!key || !providers.some((row) => row?.apiKey === key)) refuse(401, "invalid_api_key", "Unknown key.");
  if (call.state.quota) return new Reply(429, { error: USAGE_LIMIT });
  const { model, messages = [], stream } = call.body ?? {};
  // Only the last message is echoed. Its content is a text or a list of parts, of which those
  // without text add nothing.
  const last = messages.at(-1)?.content ?? "";
  const said = typeof last === "string" ? last : last.map(({ text = "" }) => text).join("");
  const content = `This is the development gateway. No model was called.\nYou wrote: ${said}`;
  const usage = { prompt_tokens: 1, completion_tokens: 1, total_tokens: 2 };
  // `choice` is spread last, so the first chunk can replace "stop" with null.
  const answer = (object, choice) => ({
    ...{ id: "chatcmpl-dev", object, created: Math.floor(Date.now() / 1000), model },
    ...{ choices: [{ index: 0, finish_reason: "stop", ...choice }], usage },
  });
  const message = { role: "assistant", content };
  if (!stream) return answer("chat.completion", { message });
  // The first chunk carries the whole text, the second only the reason for the end.
  const chunks = [{ delta: message, finish_reason: null }, { delta: {} }];
  const events = chunks.map((choice) => JSON.stringify(answer("chat.completion.chunk", choice)));
  const text = [...events, "[DONE]"].map((data) => `data: ${data}\n\n`).join("");
  return new Reply(200, text, { "content-type": "text/event-stream" });
}

const repository = ({ state }, owner, repo) =>
  own(state.github, `${owner}/${repo}`) ?? refuse(404, "not_found", "Not Found");
