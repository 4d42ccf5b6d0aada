// The second generation's calls, with the same core. Its only configuration file may be replaced at any time, so it is
// read at each use.
import { existsSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { checked, HttpError, Reply, STREAMING } from "../http.mjs";
import { answerQuestion, readPrompt, realDirectory, replyToPermission, sessionCalls } from "./calls.mjs";
import { DEV_PROVIDER, readConfigFile } from "./config.mjs";
import { asRecord, mapRecord } from "./records.mjs";
import { readSkills } from "./skills.mjs";

/** Value in the configuration file for a key that the server doesn't have. */
const UNSET_KEY = "tidewell-engine-v2-preview-unset";

/**
 * Ties one configuration file to the routes and hooks of this generation. The path is settled once
 * here, while `readConfig` opens the file anew at each call, so its users must not keep a result.
 * A missing file counts as `{}`, which is why readers below supply defaults for absent members.
 */
export function createGeneration({ store, streams, env, version }) {
  const file = join(env.OPENCODE_CONFIG_DIR || join(homedir(), ".config", "opencode2"), "opencode.json");
  const readConfig = () => (existsSync(file) ? readConfigFile(file) : {});
  const hooks = {
    readConfig: () => ({ config: {}, plugins: [], interpret: () => createProfile(readConfig) }),
    // Saves the outcome before the event goes out, so a client that asks for the session on
    // hearing the event finds the new value. "started" is no outcome and leaves the previous one
    // in place. The event already has its `data` member, hence the `true` that marks it as raw.
    onExecution(word, session) {
      if (word !== "started")
        store.updateSession(session.id, (stored) => Object.assign(stored, { outcome: word }));
      const event = { type: `session.execution.${word}`, data: { sessionID: session.id } };
      streams.publish(session.directory, event, true);
    },
  };
  const scope = ({ query }) => realDirectory(query.get("location[directory]"));
  return { scope, hooks, routes: (agent) => createRoutes({ agent, store, streams, version, readConfig }) };
}

/** Makes the same profile as in the first generation, but reads the file for each answer. */
function createProfile(readConfig) {
  // Renames members, where `action` changes its meaning: `{ action: "shell", resource: "ls *",
  // effect: "allow" }` becomes `{ permission: "shell", pattern: "ls *", action: "allow" }`. The
  // order of the rules is kept.
  const toRule = ({ action, resource, effect }) => ({
    permission: action,
    pattern: resource,
    action: effect,
  });
  return {
    runPermission: "shell",
    defaultAgent: "build",
    rules: () => (readConfig().permissions ?? []).map(toRule),
    // An unknown provider, an absent key and the marker for an unset key all give false.
    hasCredential(providerID) {
      const key = readProviders(readConfig()).find(({ id }) => id === providerID)?.settings.apiKey;
      return Boolean(key) && key !== UNSET_KEY;
    },
    model: ({ providerID, modelID }) =>
      readModels(readConfig()).find(
        (one) => one.providerID === providerID && one.id === modelID && one.enabled,
      ),
  };
}

/**
 * A provider in the file replaces the whole entry of `DEV_PROVIDER` with the same id, as the
 * spread merges only the top level. Without a name, the id serves as one.
 */
const readProviders = ({ providers }) =>
  Object.entries({ ...DEV_PROVIDER, ...providers }).map(([id, { name = id, settings, models }]) => ({
    id,
    name,
    settings: asRecord(settings),
    models: asRecord(models),
  }));

/**
 * Flattens the models of the providers into one list. `id` is the key in the file, and `modelID`
 * differs from it only if the entry names another. Only `disabled: true` itself turns a model off,
 * so an absent member leaves it enabled.
 */
const readModels = (config) =>
  readProviders(config).flatMap(({ id: providerID, models }) =>
    Object.entries(models).map(([id, model]) => ({
      id,
      modelID: model.modelID ?? id,
      providerID,
      name: model.name ?? id,
      capabilities: model.capabilities ?? {},
      limit: model.limit ?? {},
      variants: model.variants ?? [],
      enabled: model.disabled !== true,
    })),
  );

function createRoutes({ agent, store, streams, version, readConfig }) {
  const { find, ...session } = sessionCalls(agent, store);
  const instanceOf = (id) => agent.instance(find(id).directory);
  // `parts` comes after the spread, so nothing in the options can replace the text.
  const say = (id, text, options) => agent.prompt(find(id), { ...options, parts: [{ type: "text", text }] });
  // `body?.text` is evaluated before `readPrompt` checks the body, so it has to bear a body that
  // is null or absent.
  const prompt = (id, body) => say(id, body?.text, readPrompt(body, { text: "string", model: "object?" }));
  const mcp = ({ directory }) => agent.instance(directory).mcp;
  const messages = (_call, id) => store.messages(find(id).id).map(toMessage);
  const instructions = (id) => join("sessions", find(id).id, "instructions");
  const entryPath = "/api/experimental/session/:id/instructions/entries/:key";

  // The order matters, as the router takes the first match: "/api/session/active" must stay above
  // "/api/session/:id", or "active" would be taken for an id.
  const routes = {
    "GET /api/info": () => new Reply(200, { version, pid: process.pid }),
    "GET /api/provider": () => readProviders(readConfig()).map(({ models, ...provider }) => provider),
    "GET /api/model": () => readModels(readConfig()),
    "GET /api/config": readConfig,
    "GET /api/skill": ({ directory }) => readSkills(directory, readConfig().skills ?? []),
    "GET /api/event": (call) => streams.open(call, { form: toEvent }),

    async "PUT /api/experimental/mcp/:name"(call, name) {
      await mcp(call).push(name, checked(call.body, { config: "object" }).config);
      return new Reply(204);
    },
    async "DELETE /api/experimental/mcp/:name"(call, name) {
      // A falsy result of `remove` means that no entry had this name, and becomes a 404.
      if (!(await mcp(call).remove(name))) throw new HttpError(404, `No MCP entry ${name}`);
      return new Reply(204);
    },
    "GET /api/mcp": (call) =>
      Object.entries(mcp(call).statuses()).map(([name, status]) => ({ name, status })),

    "POST /api/session"({ body }) {
      // Checked in two steps, as `checked` looks at one level only: first that `location` is an
      // object, then that its `directory` is a string.
      const { location, title } = checked(body, { location: "object", title: "string?" });
      const { directory } = checked(location, { directory: "string" });
      return toSession(session.create(realDirectory(directory), title));
    },
    "GET /api/session": () => store.sessions().map(toSession),
    "GET /api/session/active": ({ directory }) =>
      mapRecord(agent.status(directory), ({ type }) => ({ type: type === "busy" ? "running" : type })),
    "GET /api/session/:id": (_call, id) => toSession(find(id)),
    "PATCH /api/session/:id": ({ body }, id) => toSession(session.change(id, body)),
    "DELETE /api/session/:id": (_call, id) => agent.abort(id).then(() => session.remove(id)),
    "GET /api/session/:id/message": messages,
    "GET /api/session/:id/context": messages,
    "GET /api/session/:id/message/:message"(_call, id, messageId) {
      const message = store.message(find(id).id, messageId);
      if (!message) throw new HttpError(404, `Message not found: ${messageId}`);
      return toMessage(message);
    },
    "POST /api/session/:id/prompt": async ({ body }, id) => ({ id: (await prompt(id, body)).user.info.id }),
    // Sends the command as plain text with a slash: `write` with the arguments `notes.md Hello`
    // becomes "/write notes.md Hello".
    async "POST /api/session/:id/command"({ body }, id) {
      const options = readPrompt(body, { command: "string", arguments: "string?", model: "object?" });
      return { id: (await say(id, `/${options.command} ${options.arguments ?? ""}`, options)).user.info.id };
    },
    async "POST /api/session/:id/generate"({ body }, id) {
      // Waits twice: first for the prompt to be taken, then through `done` for the finished
      // answer. The prompt route above stops after the first and returns the id of the user's
      // message.
      const { parts } = await (await prompt(id, body)).done;
      // Only the last text part counts, so text before a tool call is left out if more follows. An
      // answer without text gives "".
      return { text: parts.findLast((part) => part.type === "text")?.text ?? "" };
    },
    "POST /api/session/:id/interrupt": (_call, id) => agent.abort(find(id).id),

    [`PUT ${entryPath}`]({ body }, id, key) {
      // The empty shape demands just an object. `value` may be of any JSON type, even null or
      // false, and only its absence is refused.
      const { value } = checked(body, {});
      if (value === undefined) throw new HttpError(400, '"value" is missing');
      // The wrapper object keeps a stored null or false truthy as a record, which the test for a
      // missing entry in the GET route relies on.
      return store.saveRecord(instructions(id), key, { value });
    },
    [`GET ${entryPath}`](_call, id, key) {
      const entry = store.record(instructions(id), key);
      if (!entry) throw new HttpError(404, `No instruction entry ${key}`);
      return entry;
    },

    "GET /api/session/:id/permission": (_call, id) =>
      instanceOf(id)
        .requests.list("permission")
        .filter((request) => request.sessionID === id),
    "GET /api/form/request": ({ directory }) => agent.instance(directory).requests.list("question"),
    "POST /api/session/:id/permission/:request/reply": ({ body }, id, request) =>
      replyToPermission(instanceOf(id), request, body),
    "POST /api/session/:id/form/:request/reply": ({ body }, id, request) =>
      answerQuestion(instanceOf(id), request, body),
  };
  // Wraps plain results as `{ data }`, and lets `Reply` and `STREAMING` through. A handler that
  // returns undefined or null answers `{ data: true }`, whereas false and empty lists stay as they
  // are. Being async, the wrapper also turns a synchronous throw into a rejection.
  return mapRecord(routes, (handler) => async (...args) => {
    const result = await handler(...args);
    return result === STREAMING || result instanceof Reply ? result : { data: result ?? true };
  });
}

const toEvent = (directory, payload, isRaw) =>
  isRaw ? payload : { type: payload.type, data: payload.properties, location: { directory } };

const toSession = ({ directory, ...session }) => ({ ...session, location: { directory } });

function toMessage({ info, parts }) {
  // A message without a `model` of its own gets one built from its `providerID` and `modelID`.
  const { id, role: type, time, finish, error, providerID, modelID, model = { providerID, modelID } } = info;
  // Drops the markers of steps. A part with a tool name keeps its state, and any other keeps only
  // its type and text.
  const content = parts
    .filter((part) => !part.type.startsWith("step-"))
    .map(({ type, text, tool: name, state }) => (name ? { type, name, state } : { type, text }));
  return { id, type, content, time, finish, error, model };
}
