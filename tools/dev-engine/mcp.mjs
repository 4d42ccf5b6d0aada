// Clients of MCP servers, one set for each instance. The SDK is loaded only when an entry connects: loading it
// takes longer than everything else at the engine's start.
import { setTimeout as sleep } from "node:timers/promises";
import { HttpError } from "../http.mjs";
import { asRecord, mapRecord } from "./config.mjs";

const CONNECT_MS = 10_000;
const CLOSE_MS = 500;
const CALL_MS = 600_000;
const ENGINE_SECRETS = ["OPENCODE_SERVER_USERNAME", "OPENCODE_SERVER_PASSWORD", "OPENCODE_PASSWORD"];
/** Nothing listens there: whoever opens the sign-in page hands the code back by a call. */
const REDIRECT_URL = "http://127.0.0.1/mcp/oauth/callback";

/** @returns {Promise<typeof import("./mcp-client.mjs")>} */
const loadSdk = () => import(new URL("dist/mcp-client.mjs", import.meta.url).href);

export class McpClients {
  #entries = new Map();
  #directory;
  #store;

  constructor(configured, directory, store) {
    this.#directory = directory;
    this.#store = store;
    for (const [name, config] of Object.entries(configured)) this.#add(name, asRecord(config));
  }

  /** Connects the entries that have never been tried; resolves when each has a status. */
  async connect() {
    await Promise.all([...this.#entries.values()].map((entry) => entry.connect()));
  }

  /** Replaces the entry of that name, also by an equal one; `connect()` of the new one says when it is decided. */
  async push(name, config) {
    if (!isUsable(config)) throw new HttpError(400, '"config" needs a "url" (remote) or a "command" (local)');
    const previous = this.#entries.get(name);
    const entry = this.#add(name, config);
    await previous?.close();
    entry.connect();
    return entry;
  }

  async disconnect(name) {
    const entry = this.#entries.get(name);
    if (entry) await this.push(name, { ...entry.config, enabled: false });
  }

  async remove(name) {
    const entry = this.#entries.get(name);
    this.#entries.delete(name);
    await entry?.close();
    return entry !== undefined;
  }

  force(name, state) {
    const entry = this.#entries.get(name) ?? this.#add(name, { enabled: false });
    entry.forced = state;
  }

  /** {name: {status, error?}} of all entries, or of one. */
  statuses(only) {
    const entries = [...this.#entries].filter(([name]) => only === undefined || name === only);
    return mapRecord(Object.fromEntries(entries), (entry) => entry.forced ?? entry.state);
  }

  toolIds() {
    return [...this.#entries.values()].flatMap((entry) => [...entry.tools.keys()]);
  }

  /** Calls a tool and gives its text; the tool's own error text passes unchanged. */
  async call(id, input, signal) {
    await this.connect();
    const entry = [...this.#entries.values()].find(({ tools }) => tools.has(id));
    if (!entry) throw new Error(`No connected MCP entry has the tool ${id}`);
    const request = { name: entry.tools.get(id), arguments: input };
    const result = await entry.client
      .callTool(request, undefined, { signal, timeout: CALL_MS })
      .catch((error) => {
        // Links to open stand in the error's data.
        throw new Error(error.data ? `${error.message} ${JSON.stringify(error.data)}` : error.message);
      });
    const text = (result.content ?? []).map((part) => part.text ?? JSON.stringify(part)).join("\n");
    if (result.isError) throw new Error(text);
    return text;
  }

  /** Where the user signs in. */
  async signIn(name) {
    const { auth, provider, url } = await this.#signInParts(name);
    await auth({ ...provider, tokens: () => undefined }, { serverUrl: url });
    return { authorizationUrl: provider.pages.at(-1) };
  }

  async finishSignIn(name, authorizationCode) {
    const { auth, provider, url, config } = await this.#signInParts(name);
    await auth(provider, { serverUrl: url, authorizationCode });
    await (await this.push(name, config)).connect();
  }

  async close() {
    await Promise.all([...this.#entries.values()].map((entry) => entry.close()));
  }

  async #signInParts(name) {
    const config = this.#entries.get(name)?.config;
    if (!config?.url || config.oauth === false)
      throw new HttpError(404, `No MCP entry ${name} with a sign-in`);
    const { auth } = await loadSdk();
    return { auth, provider: signInOf(this.#store, name, config), url: config.url, config };
  }

  #add(name, config) {
    const entry = new Entry(name, config, this.#directory, signInOf(this.#store, name, config));
    this.#entries.set(name, entry);
    return entry;
  }
}

class Entry {
  tools = new Map();
  #name;
  #directory;
  #signIn;
  #transport;
  #connected;
  #isClosed = false;
  #isRefused = false;
  #said = "";

  constructor(name, config, directory, signIn) {
    this.config = config;
    this.state = { status: config.enabled === false ? "disabled" : "pending" };
    this.#name = name;
    this.#directory = directory;
    this.#signIn = signIn;
  }

  /** Tries once; never fails, the outcome is `state`. */
  connect() {
    this.#connected ??= this.config.enabled === false ? Promise.resolve() : this.#connect();
    return this.#connected;
  }

  /** A local server that does not end by itself is killed: it must not outlive the instance. */
  async close() {
    this.#isClosed = true;
    this.tools = new Map();
    const pid = this.#transport?.pid;
    const hasEnded = await within(CLOSE_MS, this.client?.close()).then(
      () => true,
      () => false,
    );
    try {
      if (!hasEnded && pid) process.kill(pid, "SIGKILL");
    } catch {
      // It has ended meanwhile.
    }
  }

  async #connect() {
    // On a busy machine its loading takes seconds, which are not the server's.
    const { Client } = await loadSdk();
    const deadline = Date.now() + CONNECT_MS;
    try {
      if (!isUsable(this.config))
        throw new Error("Neither a remote entry with a URL nor a local one with a command");
      this.tools = await within(CONNECT_MS, this.#open(Client));
      this.state = { status: "connected" };
    } catch (error) {
      const isSignIn = this.#isRefused && this.config.oauth !== false;
      this.state = isSignIn
        ? await this.#askForSignIn(deadline - Date.now())
        : { status: "failed", error: describe(error, this.#said) };
      await this.close();
    }
    // Replaced or thrown away while it was connecting.
    if (this.#isClosed) await this.close();
  }

  async #open(Client) {
    this.#transport = await (this.config.type === "local" ? this.#openLocal() : this.#openRemote());
    this.client = new Client({ name: "development-engine", version: "1.0.0" });
    await this.client.connect(this.#transport, { timeout: CONNECT_MS });
    const tools = new Map();
    let cursor;
    do {
      const page = this.client.getServerCapabilities()?.tools
        ? await this.client.listTools({ cursor })
        : { tools: [] };
      for (const { name } of page.tools)
        tools.set(`${this.#name}_${name}`.replace(/[^A-Za-z0-9_-]/g, "_"), name);
      cursor = page.nextCursor;
    } while (cursor);
    return tools;
  }

  async #openLocal() {
    const { StdioClientTransport } = await loadSdk();
    const [command, ...args] = this.config.command;
    const env = { ...process.env, ...this.config.environment };
    for (const name of ENGINE_SECRETS) delete env[name];
    const cwd = this.config.cwd ?? this.#directory;
    const transport = new StdioClientTransport({ command, args, env, cwd, stderr: "pipe" });
    transport.stderr?.on("data", (chunk) => {
      this.#said = (this.#said + chunk).slice(-2000);
    });
    return transport;
  }

  async #openRemote() {
    const { StreamableHTTPClientTransport } = await loadSdk();
    const url = new URL(this.config.url);
    return new StreamableHTTPClientTransport(url, {
      requestInit: { headers: this.config.headers },
      authProvider: this.config.oauth !== false && this.#signIn.tokens() ? this.#signIn : undefined,
      fetch: async (input, init) => {
        const response = await fetch(input, init);
        if (String(input) === url.href) this.#isRefused = response.status === 401;
        return response;
      },
    });
  }

  async #askForSignIn(ms) {
    const { discoverOAuthServerInfo } = await loadSdk();
    const found = await within(ms, discoverOAuthServerInfo(this.config.url)).catch(() => undefined);
    const server = found?.authorizationServerMetadata;
    if (!server || server.registration_endpoint || this.#signIn.clientInformation())
      return { status: "needs_auth" };
    return {
      status: "needs_client_registration",
      error: `${server.issuer} does not register clients by itself`,
    };
  }
}

/** The SDK's view of one stored sign-in. It counts only for the address that it was made for. */
function signInOf(store, name, { url, oauth }) {
  const read = () => {
    const stored = store.record("mcp-auth", name);
    return stored?.url === url ? stored : {};
  };
  const save = (change) => store.saveRecord("mcp-auth", name, { ...read(), url, ...change });
  const {
    clientId,
    client_id = clientId,
    clientSecret,
    client_secret = clientSecret,
    scope,
  } = asRecord(oauth);
  const pages = [];
  return {
    pages,
    redirectUrl: REDIRECT_URL,
    clientMetadata: { client_name: "Development engine", redirect_uris: [REDIRECT_URL], scope },
    clientInformation: () => (client_id ? { client_id, client_secret } : read().client),
    saveClientInformation: (client) => save({ client }),
    tokens: () => read().tokens,
    saveTokens: (tokens) => save({ tokens }),
    codeVerifier: () => read().verifier,
    saveCodeVerifier: (verifier) => save({ verifier }),
    redirectToAuthorization: (page) => void pages.push(page.href),
  };
}

function isUsable({ type, url, command, enabled }) {
  if (enabled === false) return true;
  if (type === "remote") return URL.canParse(url);
  return type === "local" && Array.isArray(command) && command.length > 0;
}

/** The peer's own words and the whole chain of causes: callers classify a failure by them. */
function describe(error, said) {
  const texts = [];
  for (let cause = error; cause; cause = cause.cause ?? cause.errors?.[0]) {
    const status = cause.code >= 100 && cause.code <= 599 ? `HTTP ${cause.code} ` : "";
    texts.push(`${status}${cause.message || cause.code}`);
  }
  return [...texts, said.trim()].filter(Boolean).join(": ");
}

/** The promise's outcome, or a failure after `ms`. */
export async function within(ms, promise) {
  const done = new AbortController();
  const late = sleep(ms, undefined, { signal: done.signal }).then(() => {
    throw new Error(`No answer within ${ms} ms`);
  });
  try {
    return await Promise.race([promise, late]);
  } finally {
    done.abort();
  }
}
