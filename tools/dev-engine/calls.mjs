// The common part of both generations' calls: sessions, prompts, and answers to waiting requests.
import { realpathSync } from "node:fs";
import { resolve } from "node:path";
import { checked, HttpError } from "../http.mjs";

const PROMPT_OPTIONS = { agent: "string?", variant: "string?", messageID: "string?" };
const MESSAGE_ID = /^msg[\w-]{0,125}$/;

/** Returns the directory's real path, or the working directory if none is named. */
export function realDirectory(directory) {
  const path = resolve(directory || ".");
  try {
    return realpathSync(path);
  } catch {
    return path;
  }
}

export function sessionCalls(agent, store) {
  function find(id) {
    const session = store.session(id);
    if (!session) throw new HttpError(404, `Session not found: ${id}`);
    return session;
  }
  function tell(type, info) {
    agent.instance(info.directory).emit(type, { sessionID: info.id, info });
    return info;
  }
  return {
    find,
    create: (directory, title) => tell("session.created", store.createSession(directory, title)),
    change(id, body) {
      const { title, time } = checked(body, { title: "string?", time: "object?" });
      const { archived } = checked(time, { archived: "number?" });
      const session = store.updateSession(find(id).id, (stored) => {
        if (title !== undefined) stored.title = title;
        if (archived !== undefined) stored.time.archived = archived;
      });
      return tell("session.updated", session);
    },
    /** Removes a session. Its turn goes on. */
    remove(id) {
      const session = find(id);
      store.removeSession(id);
      tell("session.deleted", session);
    },
  };
}

/** Checks a body with this shape, plus the options that every kind of prompt has. */
export function readPrompt(body, shape) {
  const prompt = checked(body, { ...shape, ...PROMPT_OPTIONS });
  if (!MESSAGE_ID.test(prompt.messageID ?? "msg")) throw new HttpError(400, 'A message id begins with "msg"');
  if (typeof prompt.model === "object") checked(prompt.model, { providerID: "string", modelID: "string" });
  return prompt;
}

export function replyToPermission({ requests }, id, body) {
  const reply = checked(body, { reply: "string", message: "string?" });
  if (!["once", "always", "reject"].includes(reply.reply)) throw new HttpError(400, "Unknown reply");
  requests.replyToPermission(id, reply);
}

export function answerQuestion({ requests }, id, body) {
  const { answers } = checked(body, { answers: "array" });
  if (!answers.every(Array.isArray)) throw new HttpError(400, "Each answer is a list of labels");
  requests.answerQuestion(id, answers);
}
