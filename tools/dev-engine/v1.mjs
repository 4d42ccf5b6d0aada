// The first generation's calls.
import { isAbsolute } from "node:path";
import { checked, HttpError, Reply } from "../http.mjs";
import { answerRoutes, realDirectory, sessionRoutes, toPage } from "./calls.mjs";
import { readProfile } from "./config.mjs";
import { toolIds } from "./scripts.mjs";

export function createGeneration({ store, streams, env, version }) {
  const hooks = { openProfile: (directory) => readProfile(directory, env, store) };
  return { scope, hooks, routes: (agent) => createRoutes({ agent, store, streams, version }) };
}

/** The header is encoded only when the path isn't ASCII, and then it doesn't begin like a path. */
function scope({ query, headers }) {
  const header = headers["x-opencode-directory"];
  return realDirectory(
    query.get("directory") || (header && !isAbsolute(header) ? decodeURIComponent(header) : header),
  );
}

function createRoutes({ agent, store, streams, version }) {
  const { find, prompt, command, ...session } = sessionRoutes(agent, store);
  const directoryStream = (call) =>
    streams.open(call, (directory, payload) => (directory === call.directory ? payload : undefined));

  const unscoped = {
    "GET /global/health": () => ({ healthy: true, version, engine: "development" }),
    "GET /global/event": (call) => streams.open(call, (directory, payload) => ({ directory, payload })),
    "PUT /auth/:provider"({ body }, provider) {
      const { type, key } = checked(body, { type: "string", key: "string" });
      if (type !== "api") throw new HttpError(400, '"type" must be "api"');
      return store.saveRecord("auth", provider, { type, key });
    },
    "DELETE /auth/:provider": (_call, provider) => store.removeRecord("auth", provider),
    // Needs no instance: it must also work while a configuration file does not parse.
    "POST /instance/dispose": ({ directory }) => agent.dispose(directory),
  };

  const scoped = {
    "POST /session": ({ directory, body }) =>
      session.create(directory, checked(body, { title: "string?" }).title),
    "GET /session": (call) =>
      toPage(
        store.sessions().filter((one) => one.directory === call.directory),
        call,
      ),
    "GET /session/status": ({ directory }) => agent.status(directory),
    "GET /session/:id": (_call, id) => find(id),
    "PATCH /session/:id": ({ body }, id) => session.change(id, body),
    "DELETE /session/:id": (_call, id) => session.remove(id),
    "GET /session/:id/message"(call, id) {
      const { status, body, headers } = toPage(store.messages(find(id).id).reverse(), call);
      return new Reply(status, body.reverse(), headers);
    },
    "GET /session/:id/todo": (_call, id) => find(id) && [],
    "POST /session/:id/prompt_async"({ body }, id) {
      prompt(id, body);
      return new Reply(204);
    },
    "POST /session/:id/message": ({ body }, id) => prompt(id, body).done,
    "POST /session/:id/command": ({ body }, id) => command(id, body).done,
    "POST /session/:id/abort": (_call, id) => agent.abort(find(id).id),

    "GET /event": directoryStream,
    "GET /api/event": directoryStream,
    "GET /config": ({ instance }) => instance.profile.config,
    "GET /agent": ({ instance }) => instance.profile.agents,
    "GET /provider": ({ instance }) => ({ all: instance.profile.providers }),
    "GET /experimental/tool/ids": ({ instance }) => toolIds(instance),
    async "GET /experimental/tool"({ instance, query }) {
      const model = { providerID: query.get("provider"), modelID: query.get("model") };
      return instance.profile.hasModel(model) ? (await toolIds(instance)).map((id) => ({ id })) : [];
    },

    async "GET /mcp"({ instance }) {
      await instance.mcp.connect();
      return instance.mcp.statuses();
    },
    async "POST /mcp"({ instance, body }) {
      const { name, config } = checked(body, { name: "string", config: "object" });
      await (await instance.mcp.push(name, config)).connect();
      return instance.mcp.statuses(name);
    },
    "POST /mcp/:name/disconnect": ({ instance }, name) => instance.mcp.disconnect(name),
    "POST /mcp/:name/auth": ({ instance }, name) => instance.mcp.signIn(name),
    "POST /mcp/:name/auth/callback": ({ instance, body }, name) =>
      instance.mcp.finishSignIn(name, checked(body, { code: "string" }).code),
    "DELETE /mcp/:name/auth"(_call, name) {
      if (!store.record("mcp-auth", name)?.tokens) throw new HttpError(404, "No sign-in is stored");
      return store.removeRecord("mcp-auth", name);
    },
  };
  for (const kind of ["permission", "question"]) {
    const waiting = ({ directory }) => agent.requests(kind, directory);
    scoped[`GET /${kind}`] = waiting;
    scoped[`GET /api/${kind}/request`] = (call) => ({ items: waiting(call) });
    scoped[`GET /api/session/:id/${kind}`] = (call, id) =>
      waiting(call).filter((one) => one.sessionID === id);
    Object.assign(
      scoped,
      answerRoutes(agent, kind, `/${kind}`),
      answerRoutes(agent, kind, `/api/session/:id/${kind}`),
    );
  }

  for (const [route, handler] of Object.entries(scoped)) {
    scoped[route] = (call, ...params) => {
      call.instance = agent.instance(call.directory);
      return handler(call, ...params);
    };
  }
  return { ...unscoped, ...scoped };
}
