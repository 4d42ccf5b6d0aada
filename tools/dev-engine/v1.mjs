// The first generation's calls.
import { isAbsolute } from "node:path";
import { checked, HttpError, Reply } from "../http.mjs";
import { answerQuestion, readPrompt, realDirectory, replyToPermission, sessionCalls } from "./calls.mjs";
import { expand } from "./commands.mjs";
import { createConfigReader, parseModel } from "./config.mjs";
import { notFound } from "./errors.mjs";
import { mapRecord } from "./records.mjs";
import { toolIds } from "./tools.mjs";

/**
 * Applied after the filters, so it counts matching sessions only. It holds just when the query
 * gives no limit.
 */
const SESSIONS_LISTED = 100;
/**
 * Fields that a message part needs besides `type`. A type that isn't listed adds none, so such a
 * part passes with its `type` alone.
 */
const PARTS = { text: { text: "string" }, file: { mime: "string", url: "string" } };
const CONNECTED = { type: "server.connected", properties: {} };

/**
 * The agent is handed in only when the routes are made, so `scope` and `hooks` don't depend on it.
 */
export function createGeneration({ store, streams, env, version }) {
  const hooks = { readConfig: createConfigReader(env, store) };
  return { scope, hooks, routes: (agent) => createRoutes({ agent, store, streams, version }) };
}

/**
 * Finds the directory of a call. The header is encoded only if the path isn't ASCII. Then it doesn't begin like a path.
 */
function scope({ query, headers }) {
  const header = headers["x-opencode-directory"];
  // The query wins over the header, and an empty query value counts as none. "/home/a" is absolute
  // and used as it stands, while "%2Fhome%2F%C3%A9" isn't and becomes "/home/é".
  return realDirectory(
    query.get("directory") || (header && !isAbsolute(header) ? decodeURIComponent(header) : header),
  );
}

/**
 * Builds one table from "METHOD /path" to handler. A handler gets the call, then the path's
 * parameters in their order. Scoped handlers also find `call.instance`, which the unscoped ones
 * must do without.
 */
function createRoutes({ agent, store, streams, version }) {
  const unscoped = {
    "GET /global/health": () => ({ healthy: true, version }),
    "GET /global/event": (call) =>
      streams.open(call, {
        first: { payload: CONNECTED },
        form: (directory, payload) => ({ directory, payload }),
      }),
    // The event is published only once all instances are disposed of. If that fails, none is sent.
    async "POST /global/dispose"() {
      await agent.disposeAll();
      streams.publish("global", { type: "global.disposed", properties: {} });
    },
    "PUT /auth/:provider"(call, provider) {
      const { type, key } = checked(jsonOf(call), { type: "string", key: "string" });
      if (type !== "api") throw new HttpError(400, '"type" must be "api"');
      // Keeps these two fields only, whatever else the body holds. The store encodes the
      // provider's name for use as a file name.
      return store.saveRecord("auth", provider, { type, key });
    },
    "DELETE /auth/:provider": (_call, provider) => store.removeRecord("auth", provider),
  };
  const scoped = {
    "POST /instance/dispose": ({ directory }) => agent.dispose(directory),
    "GET /event": (call) =>
      streams.open(call, {
        directory: call.directory,
        first: CONNECTED,
        form: (_directory, payload) => payload,
      }),
    ...sessionRoutes(agent, store),
    ...REQUEST_ROUTES,
    ...PROFILE_ROUTES,
    ...mapRecord(MCP_ROUTES, afterPlugins),
  };
  // Looks the instance up at each call, since one table serves all directories. It must be the
  // outer wrapper of the MCP routes, because `afterPlugins` already reads `call.instance`.
  const withInstance =
    (handler) =>
    (call, ...params) =>
      handler({ ...call, instance: agent.instance(call.directory) }, ...params);
  return { ...unscoped, ...mapRecord(scoped, withInstance) };
}

function sessionRoutes(agent, store) {
  // The handlers use the result of `find` straight away, so they rely on it to throw for an
  // unknown id.
  const { find, create, change, remove } = sessionCalls(agent, store);
  function readMessage(call) {
    const prompt = readPrompt(jsonOf(call), { parts: "array", model: "object?" });
    // The part's own type selects the further fields: one of type "file" must also have `mime` and
    // `url` as strings. The `?.` leaves it to `checked` to judge a part that is null.
    for (const part of prompt.parts) checked(part, { type: "string", ...PARTS[part?.type] });
    return prompt;
  }
  return {
    "POST /session": ({ directory, body }) => create(directory, checked(body, { title: "string?" }).title),
    "GET /session": ({ directory, query }) => listSessions(store.sessions(), directory, query),
    "GET /experimental/session": ({ query }) => listByFolder(store.sessions(), query),
    "GET /api/session": ({ query }) => listMadeBefore(store.sessions(), query),
    "GET /session/status": ({ directory }) => agent.status(directory),
    "GET /session/:id": (_call, id) => find(id),
    "PATCH /session/:id": (call, id) => change(id, jsonOf(call)),
    "DELETE /session/:id": (_call, id) => remove(id),
    "GET /session/:id/message": ({ query }, id) => pageOf(store.messages(find(id).id), query),
    "GET /session/:id/message/:message"(_call, id, messageId) {
      // The store returns undefined for a malformed id as well as for a missing file, so both end
      // as 404.
      const message = store.message(find(id).id, messageId);
      if (!message) throw new HttpError(404, `Message not found: ${messageId}`);
      return message;
    },
    "GET /session/:id/todo": (_call, id) => find(id) && [],
    "POST /session/:id/prompt_async"(call, id) {
      // Both run before the reply, so that an unknown session or a malformed body still fails the
      // call itself. The 204 therefore says that the prompt was accepted, not that its turn
      // succeeded.
      const [session, prompt] = [find(id), readMessage(call)];
      // The answer comes first. Later failures are only told by an event.
      setImmediate(() => agent.prompt(session, prompt).catch(() => {}));
      return new Reply(204);
    },
    "POST /session/:id/message": async (call, id) => (await agent.prompt(find(id), readMessage(call))).done,
    async "POST /session/:id/command"(call, id) {
      const shape = { command: "string", arguments: "string", model: "string?", parts: "array?" };
      const {
        command: name,
        arguments: given,
        model,
        parts = [],
        ...options
      } = readPrompt(jsonOf(call), shape);
      const command = (await call.instance.profile()).commands.find((one) => one.name === name);
      if (!command) throw agent.fail(find(id), new Error(`Command not found: "${name}"`));
      // Plugins may change this object in place, so it is read again only after the trigger. The
      // command's expanded text comes before the parts that were sent along.
      const output = { parts: [{ type: "text", text: expand(command, given) }, ...parts] };
      const input = { command: name, sessionID: id, arguments: given };
      await call.instance.plugins.trigger("command.execute.before", input, output);
      // `output` is spread last, so that what the plugins left there wins over the call's options.
      // The model is a string here, unlike in a plain message, and has to be parsed if given.
      const prompt = { ...options, model: model && parseModel(model), ...output };
      return (await agent.prompt(find(id), prompt)).done;
    },
    "POST /session/:id/abort": (_call, id) => agent.abort(id),
  };
}

const REQUEST_ROUTES = {
  "GET /permission": ({ instance }) => instance.requests.answerList("permission"),
  "GET /question": ({ instance }) => instance.requests.answerList("question"),
  "POST /permission/:id/reply": (call, id) => replyToPermission(call.instance, id, jsonOf(call)),
  "POST /question/:id/reply": (call, id) => answerQuestion(call.instance, id, jsonOf(call)),
  "POST /question/:id/reject": ({ instance }, id) => instance.requests.rejectQuestion(id),
  // Routes of the second generation, which never list the first one's requests.
  "GET /api/permission/request": () => ({ data: [] }),
  "GET /api/question/request": () => ({ data: [] }),
  "GET /api/session/:id/permission": () => ({ data: [] }),
};

/**
 * These handlers take everything from the call's instance, so one constant table does for all
 * agents.
 */
const PROFILE_ROUTES = {
  "GET /config": async ({ instance }) => (await instance.profile()).config,
  "GET /agent": async ({ instance }) => (await instance.profile()).agents,
  "GET /command": async ({ instance }) => (await instance.profile()).commands,
  async "GET /config/providers"({ instance }) {
    const { providers } = await instance.profile();
    return { providers, default: firstModels(providers) };
  },
  async "GET /provider"({ instance }) {
    const { providers } = await instance.profile();
    // Every provider of the profile is reported as connected, so `all` and `connected` name the
    // same ones.
    return { all: providers, default: firstModels(providers), connected: providers.map(({ id }) => id) };
  },
  "GET /experimental/tool/ids": ({ instance }) => toolIds(instance),
  "GET /experimental/tool": async ({ instance }) => (await toolIds(instance)).map((id) => ({ id })),
};

const MCP_ROUTES = {
  async "GET /mcp"({ instance: { mcp } }) {
    await mcp.connectConfigured();
    // An entry that is still connecting is reported as switched off.
    return mapRecord(mcp.statuses(), (state) =>
      state.status === "pending" ? { status: "disabled" } : state,
    );
  },
  async "POST /mcp"(call) {
    const { name, config } = checked(jsonOf(call), { name: "string", config: "object" });
    await call.instance.mcp.replace(name, config);
    // Calls the bare handler, as the wrappers have already run for this call. The answer covers
    // all entries, not just the new one.
    return MCP_ROUTES["GET /mcp"](call);
  },
  "POST /mcp/:name/connect": (call, name) => known(call, name).switchTo(name, true),
  "POST /mcp/:name/disconnect": (call, name) => known(call, name).switchTo(name, false),
  "POST /mcp/:name/auth/authenticate": (call, name) => known(call, name).authenticate(name),
  "DELETE /mcp/:name/auth"(call, name) {
    known(call, name).signOut(name);
    return { success: true };
  },
};

/** Makes a handler wait until the plugins are loaded, as they may change the configuration. */
const afterPlugins =
  (handler) =>
  async (call, ...params) => {
    // Awaited for its effect only. If loading fails, the handler doesn't run.
    await call.instance.profile();
    return handler(call, ...params);
  };

/**
 * Returns the whole MCP object, so that a route can check the name and act in one expression.
 * Adding an entry skips this check, as its name may be new.
 */
function known({ instance: { mcp } }, name) {
  if (name in mcp.statuses()) return mcp;
  throw notFound("McpServerNotFoundError", `MCP server not found: ${name}`);
}

function jsonOf({ headers, body }) {
  // A missing header counts as JSON, and a suffix such as "; charset=utf-8" is accepted.
  const type = headers["content-type"] ?? "application/json";
  if (!type.startsWith("application/json")) throw new HttpError(415, `Unsupported content-type: ${type}`);
  return body;
}

/** Lists the sessions of one folder, or of all if the query names none. */
function listByFolder(sessions, query) {
  const wanted = query.get("archived") === "true" ? sessions : sessions.filter(({ time }) => !time.archived);
  // Without a directory in the query this passes `false`, which `listSessions` takes as a match
  // for every folder.
  return listSessions(wanted, query.has("directory") && realDirectory(query.get("directory")), query);
}

function listSessions(sessions, folder, query) {
  const search = query.get("search")?.toLowerCase() ?? "";
  // Keeps the given order, last changed first, so the limit drops those left unchanged the
  // longest. A missing `start` becomes 0 and excludes nothing.
  return sessions
    .filter(
      ({ directory, title }) => [directory, false].includes(folder) && title.toLowerCase().includes(search),
    )
    .filter(({ time }) => time.updated >= Number(query.get("start")))
    .slice(0, Number(query.get("limit") ?? SESSIONS_LISTED));
}

/** Lists the sessions of all folders, the newest first, from the cursor's time on. */
function listMadeBefore(sessions, query) {
  // The cursor is base64url of JSON such as {"anchor":{"time":5000}}, which admits a session made
  // at 4999 but not one made at 5000. Without a cursor, "{}" leaves the time unbounded.
  const { anchor } = JSON.parse(Buffer.from(query.get("cursor") ?? "", "base64url").toString() || "{}");
  const before = sessions.filter(({ time }) => time.created < (anchor?.time ?? Number.POSITIVE_INFINITY));
  // The store sorts by last change, so this sorts anew by creation. `filter` has made a new array,
  // so the caller's keeps its order.
  const shown = before.sort((a, b) => b.time.created - a.time.created).slice(0, Number(query.get("limit")));
  return { data: shown.map(({ directory, ...session }) => ({ ...session, location: { directory } })) };
}

/** The newest ones before the cursor, oldest first, and the headers that lead to older ones. */
function pageOf(messages, query) {
  const limit = Number(query.get("limit"));
  const before = query.get("before");
  const time = before ? Number(Buffer.from(before, "base64url").toString()) : Number.POSITIVE_INFINITY;
  // A missing limit becomes 0, which means no limit. A cursor needs a limit above 0 and must
  // decode to a number other than 0; NaN is refused here too.
  if (!Number.isInteger(limit) || limit < 0 || (before && !(limit && time)))
    throw new HttpError(400, 'A wrong "limit" or "before"');
  const older = messages.filter(({ info }) => info.time.created < time);
  if (!limit || older.length <= limit) return older;
  const shown = older.slice(-limit);
  // The oldest message shown becomes the next bound, and `<` keeps it from being repeated. With
  // times 10 to 50 in tens and a limit of 2, the pages are 40 and 50, then 20 and 30, then 10
  // without a cursor.
  const cursor = Buffer.from(String(shown[0].info.time.created)).toString("base64url");
  return new Reply(200, shown, {
    "X-Next-Cursor": cursor,
    Link: `<?limit=${limit}&before=${cursor}>; rel="next"`,
  });
}

/**
 * Maps each provider's id to the first key of its `models`, or to undefined if it has none.
 */
const firstModels = (providers) =>
  Object.fromEntries(providers.map(({ id, models }) => [id, Object.keys(models)[0]]));
