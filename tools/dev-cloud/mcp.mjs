// MCP over Streamable HTTP: the organisation's cloud endpoint with its connections, and remote servers, with and
// without Apps. Each request gets a new server of the library, which answers from the present state.
import { setTimeout as sleep } from "node:timers/promises";
import { Server } from "@modelcontextprotocol/sdk/server/index.js";
import { SSEServerTransport } from "@modelcontextprotocol/sdk/server/sse.js";
import { WebStandardStreamableHTTPServerTransport } from "@modelcontextprotocol/sdk/server/webStandardStreamableHttp.js";
import {
  CallToolRequestSchema,
  ListResourcesRequestSchema,
  ListToolsRequestSchema,
  McpError,
  ReadResourceRequestSchema,
} from "@modelcontextprotocol/sdk/types.js";
import { SKILL_INDEX_SCHEMA } from "../../packages/types/skill-index.js";
import { Reply, STREAMING } from "../http.mjs";
import { checkMcpToken, refuse } from "./access.mjs";
import { challenge } from "./oauth.mjs";
import { own } from "./state.mjs";

const INVALID_PARAMS = -32602;
const RESOURCE_NOT_FOUND = -32002;
const CONNECTION_INDEX = "tidewell://connect/mcp-servers/index.json";

export const mcpServers = {
  "ANY /mcp/agent": (call) => serve(call, cloudEndpoint(call, checkMcpToken(call))),
  "ANY /mcp/agent/connections/:id"(call, id) {
    // The token is checked before the lookup, so a caller without one can't learn which
    // connections exist.
    const reader = checkMcpToken(call);
    const connection = own(call.state.connections, id) ?? refuse(404, "not_found", "Not found.");
    // A connection without `apps` of its own shares those at the top of the state.
    const apps = connection.apps ?? call.state.apps;
    // A tool that states no visibility counts as `["model"]`. One with `["app"]` reaches the App
    // host but not a member.
    const isVisible = ({ _meta }) =>
      reader === "appHost" || (_meta?.ui?.visibility ?? ["model"]).includes("model");
    // Filtering the offer also blocks the call, because `createServer` refuses tools that aren't
    // in its list.
    return serve(call, appServer({ ...apps, tools: apps.tools.filter(isVisible) }));
  },
  "ANY /mcp": (call) => challenge(call) ?? serve(call, remoteServer(call)),
  "ANY /open/mcp": (call) => serve(call, remoteServer(call)),
  "ANY /apps/mcp": (call) => serve(call, appServer(call.state.apps)),
  async "GET /legacy/mcp"(call) {
    const transport = new SSEServerTransport("/legacy/messages", call.res);
    // Stored before `connect`, which sends the client the address for its messages. The first one
    // may follow at once and must find its session.
    legacySessions.set(transport.sessionId, transport);
    call.res.once("close", () => legacySessions.delete(transport.sessionId));
    // One server lasts for the whole session here, while `serve` makes one for each request.
    await createServer(remoteServer(call)).connect(transport);
    return STREAMING;
  },
  async "POST /legacy/messages"({ query, req, res, body }) {
    const session = legacySessions.get(query.get("sessionId"));
    if (!session) refuse(404, "not_found", "No such session.");
    // `readCall` has already consumed the request's stream, so the parsed body must be passed
    // along. The transport writes the response itself.
    await session.handlePostMessage(req, res, body);
    return STREAMING;
  },
};

/**
 * Shared by all clouds in this process. The handlers above use it only when a request comes, so it
 * may be declared after them.
 */
const legacySessions = new Map();

/** Answers with `offer`: {tools, call(name, input), resources, pageSize}, each optional. */
async function serve({ state, origin, path, method, headers, body, res }, offer) {
  // There is no separate stream for messages from the server; clients get their answers through
  // POST.
  if (method === "GET") return new Reply(405, undefined, { allow: "POST, DELETE" });
  // Without a generator for session ids the transport keeps no session, which suits a server that
  // lives for one request. The JSON answer can be read whole and wrapped below.
  const transport = new WebStandardStreamableHTTPServerTransport({ enableJsonResponse: true });
  await createServer(offer).connect(transport);
  // Has no body, as that was read before; `parsedBody` supplies it.
  const request = new Request(`${origin}${path}`, { method, headers });
  const response = await transport.handleRequest(request, { parsedBody: body });
  const text = await response.text();
  // Only a successful `initialize` has a version in its result. Any other answer goes out without
  // the two session headers.
  const version = body?.method === "initialize" && JSON.parse(text).result?.protocolVersion;
  const agreed = version && { "mcp-session-id": "dev-session", "mcp-protocol-version": version };
  const answer = new Reply(response.status, text || undefined, {
    ...Object.fromEntries(response.headers),
    ...agreed,
  });
  // Answers without text, as for a notification, and failed ones stay plain whatever `stream`
  // says. Of the rest, "json" keeps them plain and "noisy" chooses the difficult stream.
  return text && response.ok && state.stream !== "json"
    ? stream(res, answer, state.stream === "noisy")
    : answer;
}

/**
 * Sends the answer as a stream. A noisy one contains what clients must cope with: another message first, a line end in
 * two pieces, and no end.
 */
async function stream(res, { body, headers }, isNoisy) {
  // Names from `Headers` are in lower case, so this content type replaces the transport's own
  // instead of standing beside it.
  res.writeHead(200, { ...headers, "content-type": "text/event-stream" });
  if (isNoisy) {
    // The body fits in one `data:` line because JSON escapes line breaks inside strings.
    res.write(`data: {"jsonrpc":"2.0","method":"notifications/noise"}\r\n\r\ndata: ${body}\r`);
    // The pause makes it likely that the two pieces arrive separately.
    await sleep(20);
    res.write("\n\r\n");
  } else res.end(`event: message\ndata: ${body}\n\n`);
  return STREAMING;
}

function createServer({ tools = [], call, resources = {}, pageSize = 100 }) {
  const about = { name: "dev-cloud", version: "1.0.0" };
  const server = new Server(about, { capabilities: { tools: {}, resources: {} } });
  // The cursor is the index of the next item as text. With 250 tools and pages of 100, the cursors
  // are "100" and "200", and the third page has none.
  const page = (name, list, start = 0) => {
    const end = start + pageSize;
    return { [name]: list.slice(start, end), ...(end < list.length && { nextCursor: String(end) }) };
  };
  server.setRequestHandler(ListToolsRequestSchema, ({ params }) =>
    page("tools", tools, Number(params?.cursor ?? 0)),
  );
  server.setRequestHandler(ListResourcesRequestSchema, ({ params }) => {
    const list = Object.entries(resources).map(([uri, { mimeType }]) => ({ uri, name: uri, mimeType }));
    return page("resources", list, Number(params?.cursor ?? 0));
  });
  server.setRequestHandler(ReadResourceRequestSchema, ({ params: { uri } }) => {
    const content = own(resources, uri);
    if (!content) throw new McpError(RESOURCE_NOT_FOUND, `No resource ${uri}`);
    return { contents: [{ uri, ...content }] };
  });
  server.setRequestHandler(CallToolRequestSchema, ({ params: { name, arguments: input = {} } }) => {
    // Also protects offers without `call`, such as the App host's: they have no tools, so the line
    // below isn't reached.
    if (!tools.some((tool) => tool.name === name)) throw new McpError(INVALID_PARAMS, `No tool ${name}`);
    return call(name, input);
  });
  return server;
}

const says = (value) => ({
  content: [{ type: "text", text: typeof value === "string" ? value : JSON.stringify(value) }],
});

/** Returns the offer for a member's token, or for that of an App host. */
function cloudEndpoint({ state, origin }, reader) {
  const json = (value) => ({ mimeType: "application/json", text: JSON.stringify(value) });
  // The App host gets the index of connections and no tools; it then reads each connection at the
  // URL given there.
  if (reader === "appHost")
    return { resources: { [CONNECTION_INDEX]: json(connectionIndex(state, origin)) } };
  const entries = Object.entries(state.skills);
  // The index lists a skill without its text, which is a resource of its own under the skill's
  // URL.
  const skills = entries.map(([url, { text, ...entry }]) => ({ ...entry, url }));
  const texts = entries.map(([uri, { text }]) => [uri, { mimeType: "text/markdown", text }]);
  const list = state.automations;
  const automations = { fetchedAt: Date.now(), total: list.length, omitted: 0, automations: list };
  return {
    tools: state.agentTools,
    // Each tool in `agentTools` other than `search_capabilities` ends in `execute`.
    call: (name, input) =>
      name === "search_capabilities" ? search(state, input) : execute(state, input, automations),
    resources: {
      "skill://index.json": json({ $schema: SKILL_INDEX_SCHEMA, skills }),
      "automation://index.json": json(automations),
      ...Object.fromEntries(texts),
    },
  };
}

function connectionIndex({ connections }, origin) {
  // A connection's own fields replace the defaults, even the URL. Its `apps` are taken out, as
  // they are served at that URL.
  const servers = Object.entries(connections).map(([connectionId, { apps, ...connection }]) => ({
    ...{ connectionId, description: null, exposeDirectly: false },
    ...{ url: `${origin}/mcp/agent/connections/${connectionId}`, ...connection },
  }));
  return { schemaVersion: "tidewell.connect/mcp-servers/1", servers };
}

function search({ skills }, { query = "" }) {
  const offered = [
    ...Object.values(skills).map(({ capability, description }) => ({ name: capability, description })),
    { name: "listAutomations", description: "Lists the Automations" },
    { name: "gmail.drafts.create", description: "Writes a draft of a mail" },
  ];
  // Searches the JSON of an entry, without regard to case. An empty query fits all entries, and so
  // does "name", since it is a key in each.
  const fits = (one) => JSON.stringify(one).toLowerCase().includes(query.toLowerCase());
  return says(offered.filter(fits));
}

function execute({ skills }, { name, ...input }, automations) {
  // Skills come first, so one whose capability is "listAutomations" would hide the built-in one.
  const skill = Object.values(skills).find(({ capability }) => capability === name);
  if (skill) return says(skill.text);
  if (name === "listAutomations") return says(automations);
  // An unknown capability is a tool result with `isError`, which a model can read, and not a
  // protocol error.
  if (name !== "gmail.drafts.create") return { ...says(`No capability ${name}`), isError: true };
  // Looks for a list that isn't empty, at any depth: `"attachments":[]` passes as no files,
  // `"attachments":["a"]` counts as files.
  const hasFiles = /"attachments":\[[^\]]/.test(JSON.stringify(input));
  return says(hasFiles ? { error: "file_input_requires_host", created: false } : { draftId: "draft_1" });
}

const remoteServer = ({ state, origin }) => ({
  tools: state.remoteTools,
  // Any listed tool other than "echo" and "refuse" answers that a sign-in is needed, with a link
  // to this cloud.
  call(name, { text = "" }) {
    if (name === "echo") return says(text);
    if (name === "refuse") throw new McpError(INVALID_PARAMS, "Refused on request");
    return { ...says(`Authorization required: ${origin}/authorize?connection=dev`), isError: true };
  },
});

const appServer = (apps) => ({
  ...apps,
  // `result` is spread last, so the state can replace the text and the structured content, or add
  // `isError`.
  call: (name, input) => ({
    ...says(`The tool ${name} was called`),
    structuredContent: input,
    ...apps.result,
  }),
});
