// What the calls of both generations do alike: sessions, prompts, and answers to waiting requests.
import { readFileSync, realpathSync, statSync } from "node:fs";
import { isAbsolute, relative, resolve } from "node:path";
import { fileURLToPath } from "node:url";
import { checked, HttpError, Reply } from "../http.mjs";

const MAX_ATTACHED_BYTES = 64 * 1024 * 1024;
const PROMPT_OPTIONS = { model: "object?", agent: "string?", variant: "string?", messageID: "string?" };

/** The directory's real path; the working directory when none is named. */
export function realDirectory(directory) {
  const path = resolve(directory || ".");
  try {
    return realpathSync(path);
  } catch {
    return path;
  }
}

export function sessionRoutes(agent, store) {
  function find(id) {
    const session = store.session(id);
    if (!session) throw new HttpError(404, `Session not found: ${id}`);
    return session;
  }
  return {
    find,
    prompt(id, body) {
      const session = find(id);
      const { parts, ...options } = readPrompt(body);
      return agent.prompt(session, { ...options, parts: parts.map((part) => withContent(part, session)) });
    },
    command: (id, body) => agent.prompt(find(id), readCommand(body)),
    create(directory, title) {
      const session = store.createSession(directory, title);
      agent.emit(session, "session.created", { session });
      return session;
    },
    change(id, body) {
      const { title, time } = checked(body, { title: "string?", time: "object?" });
      const archived = time?.archived;
      if (archived != null && typeof archived !== "number")
        throw new HttpError(400, '"archived" must be a number');
      const session = store.updateSession(find(id).id, (stored) => {
        if (title !== undefined) stored.title = title;
        if (archived !== undefined) stored.time.archived = archived ?? undefined;
      });
      agent.emit(session, "session.changed", { session });
      return session;
    },
    async remove(id) {
      const session = find(id);
      await agent.abort(id);
      store.removeSession(id);
      agent.emit(session, "session.removed", { session });
    },
  };
}

/** The POST routes below `path` that answer waiting requests of a kind. */
export function answerRoutes(agent, kind, path) {
  const answer = (reply, ids) => agent.reply(kind, reply, ...ids.reverse());
  return {
    [`POST ${path}/:request/reply`]: ({ body }, ...ids) => answer(readReply(kind, body), ids),
    [`POST ${path}/:request/reject`]: (_call, ...ids) => answer("reject", ids),
  };
}

/** A page of `items`, which come newest first, and the headers that lead to older ones. */
export function toPage(items, { query }) {
  const idOf = (item) => item.id ?? item.info.id;
  const limit = query.has("limit") ? Number(query.get("limit")) : items.length;
  const cursor = query.get("cursor");
  const from = cursor ? items.findIndex((item) => idOf(item) === cursor) + 1 : 0;
  if (!Number.isInteger(limit) || limit < 0) throw new HttpError(400, '"limit" must be a whole number');
  if (cursor && from === 0) throw new HttpError(400, "Unknown cursor");
  const shown = items.slice(from, from + limit);
  if (shown.length === 0 || from + limit >= items.length) return new Reply(200, shown);
  const next = new URLSearchParams(query);
  next.set("cursor", idOf(shown.at(-1)));
  return new Reply(200, shown, { "X-Next-Cursor": next.get("cursor"), Link: `<?${next}>; rel="next"` });
}

/** {parts, …} or, as the second generation has it, {text, …}. */
function readPrompt(body) {
  const { parts, text, ...options } = checked(body, { parts: "array?", text: "string?", ...PROMPT_OPTIONS });
  if (!parts && text === undefined) throw new HttpError(400, "The prompt is missing");
  for (const part of parts ?? [])
    checked(part, { type: "string", url: "string?", text: part?.type === "text" ? "string" : "string?" });
  return { ...options, parts: parts ?? [{ type: "text", text }], model: readModel(options.model) };
}

/** An attached file of the workspace becomes part of the message, as it is now. */
function withContent(part, { directory }) {
  if (part.type !== "file" || !part.url?.startsWith("file:")) return part;
  const path = realDirectory(fileURLToPath(part.url));
  const inside = relative(directory, path);
  const file = statSync(path, { throwIfNoEntry: false });
  if (inside.startsWith("..") || isAbsolute(inside) || !file?.isFile() || file.size > MAX_ATTACHED_BYTES)
    throw new HttpError(400, `${path} is no file of the workspace, or too large`);
  return { ...part, url: `data:${part.mime};base64,${readFileSync(path, "base64")}` };
}

function readCommand(body) {
  const shape = { command: "string", arguments: "string?", ...PROMPT_OPTIONS };
  const { command, arguments: rest = "", ...options } = checked(body, shape);
  return {
    ...options,
    parts: [{ type: "text", text: `/${command} ${rest}` }],
    model: readModel(options.model),
  };
}

const readModel = (model) => model && checked(model, { providerID: "string", modelID: "string" });

function readReply(kind, body) {
  if (kind === "question") return checked(body, { answer: "string" });
  const { reply } = checked(body, { reply: "string" });
  if (!["once", "always", "reject"].includes(reply)) throw new HttpError(400, "Unknown reply");
  return reply;
}
