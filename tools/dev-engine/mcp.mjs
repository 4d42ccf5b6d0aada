// The clients of MCP servers, one set for each instance. The SDK is loaded only when an entry connects, as loading it
// takes longer than all the rest of the engine's start.
import { HttpError } from "../http.mjs";
import { signInOf, signInWithBrowser } from "./mcp-sign-in.mjs";
import { asRecord, mapRecord } from "./records.mjs";
import { within } from "./within.mjs";

const CONNECT_MS = 30_000;
const CLOSE_MS = 500;
const CALL_MS = 600_000;

/** @returns {Promise<typeof import("./mcp-client.mjs")>} */
const loadSdk = () => import(new URL("dist/mcp-client.mjs", import.meta.url).href);

export class McpClients {
  #entries = new Map();
  #isClosed = false;
  #configured = [];
  #context;

  constructor(context) {
    this.#context = context;
  }

  configure(entries) {
    this.#configured = Object.entries(asRecord(entries)).map(([name, config]) =>
      this.#add(name, asRecord(config)),
    );
  }

  /** Connects the entries that were never tried. Settles when each has a status. */
  async connect() {
    await Promise.all([...this.#entries.values()].map((entry) => entry.connect()));
  }

  async connectConfigured() {
    await Promise.all(this.#configured.map((entry) => entry.connect()));
  }

  /**
   * Replaces an entry as the second generation does: the old one is closed at once, and the new one connects
   * afterwards.
   */
  async push(name, config) {
    const previous = this.#entries.get(name);
    const entry = this.#add(name, checkedConfig(config));
    await previous?.close();
    entry.connect();
  }

  /** Replaces an entry as the first generation does: the old one works on until the new one has a status. */
  async replace(name, config) {
    const entry = this.#create(name, checkedConfig(config));
    if (!this.#entries.has(name)) this.#entries.set(name, entry);
    await entry.connect();
    const previous = this.#entries.get(name);
    this.#entries.set(name, entry);
    if (this.#isClosed) await entry.close();
    // A previous entry that is still connecting is left alone. It will take its place back.
    if (previous !== entry && previous?.state.status !== "pending") await previous?.close();
  }

  switchTo(name, enabled) {
    return this.replace(name, { ...this.#entries.get(name).config, enabled });
  }

  async remove(name) {
    const entry = this.#entries.get(name);
    this.#entries.delete(name);
    await entry?.close();
    return entry !== undefined;
  }

  /** Returns {name: {status, error?}}. */
  statuses() {
    return mapRecord(Object.fromEntries(this.#entries), (entry) => entry.state);
  }

  toolIds() {
    return [...this.#entries.values()].flatMap((entry) => [...entry.tools.keys()]);
  }

  /** Calls a tool, and returns its result exactly as the server has sent it. */
  call(id, input, signal) {
    const entry = [...this.#entries.values()].find(({ tools }) => tools.has(id));
    const request = { name: entry.tools.get(id), arguments: input };
    return entry.client.callTool(request, undefined, { signal, timeout: CALL_MS });
  }

  /** Signs in, and returns the entry's status once the browser has returned. */
  async authenticate(name) {
    const { config } = this.#entries.get(name);
    if (!config.url || config.oauth === false) throw new HttpError(400, `${name} does not support OAuth`);
    try {
      await signInWithBrowser(
        (await loadSdk()).auth,
        signInOf(this.#context.store, name, config),
        config.url,
      );
    } catch (error) {
      return { status: "failed", error: error.message };
    }
    await this.switchTo(name, true);
    return this.statuses()[name];
  }

  /** Deletes the stored sign-in. An open connection stays. */
  signOut(name) {
    this.#context.store.removeRecord("mcp-auth", name);
  }

  async close() {
    this.#isClosed = true;
    await Promise.all([...this.#entries.values()].map((entry) => entry.close()));
  }

  #create(name, config) {
    return new Entry(name, config, this.#context, signInOf(this.#context.store, name, config));
  }

  #add(name, config) {
    const entry = this.#create(name, config);
    this.#entries.set(name, entry);
    return entry;
  }
}

class Entry {
  tools = new Map();
  #name;
  #directory;
  #onEnded;
  #signIn;
  #transport;
  #connected;
  #isClosed = false;
  /** HTTP status of a remote server's last answer. */
  #answered;

  constructor(name, config, { directory, onEnded }, signIn) {
    this.config = config;
    this.state = { status: config.enabled === false ? "disabled" : "pending" };
    this.#name = name;
    this.#directory = directory;
    this.#onEnded = onEnded;
    this.#signIn = signIn;
  }

  /** Connects once. Never throws: `state` tells the outcome. */
  connect() {
    this.#connected ??= this.config.enabled === false || this.#isClosed ? Promise.resolve() : this.#connect();
    return this.#connected;
  }

  /**
   * Closes the connection. A local server that doesn't end by itself is killed, as it must not outlive the instance.
   */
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
      // The server has ended meanwhile.
    }
  }

  async #connect() {
    // Load the SDK first. On a busy machine this takes seconds, which must not count towards the server's time.
    const { Client } = await loadSdk();
    const deadline = Date.now() + CONNECT_MS;
    try {
      this.tools = await within(CONNECT_MS, this.#open(Client));
      this.state = { status: "connected" };
      this.client.onclose = () => this.#end();
    } catch (error) {
      const isSignIn = this.#answered === 401 && this.config.oauth !== false;
      this.state = isSignIn
        ? await this.#askForSignIn(deadline - Date.now())
        : { status: "failed", error: this.#describe(error) };
      await this.close();
    }
    // The entry was replaced or removed while it was connecting.
    if (this.#isClosed) await this.close();
  }

  /** Notes that the server has closed the connection by itself. Nobody connects again. */
  #end() {
    if (this.#isClosed) return;
    this.tools = new Map();
    this.state = { status: "failed", error: "Connection closed" };
    this.#onEnded(this.#name);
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
    const cwd = this.config.cwd ?? this.#directory;
    return new StdioClientTransport({ command, args, env, cwd, stderr: "ignore" });
  }

  async #openRemote() {
    const { StreamableHTTPClientTransport } = await loadSdk();
    const url = new URL(this.config.url);
    return new StreamableHTTPClientTransport(url, {
      requestInit: { headers: this.config.headers },
      authProvider: this.config.oauth !== false && this.#signIn.tokens() ? this.#signIn : undefined,
      fetch: async (input, init) => {
        const response = await fetch(input, init);
        if (String(input) === url.href) this.#answered = response.status;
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
      status: "failed",
      error: "Incompatible auth server: does not support dynamic client registration",
    };
  }

  /** Describes the failure in the engine's words, which contain none of the server's. */
  #describe({ syscall, message }) {
    const { type, url, command } = this.config;
    if (type === "local")
      return syscall?.startsWith("spawn") ? `Executable not found in $PATH: "${command[0]}"` : message;
    if (!URL.canParse(url)) return `Invalid MCP URL for "${this.#name}"`;
    if (this.#answered) return `SSE error: Non-200 status code (${this.#answered})`;
    return "SSE error: Unable to connect. Is the computer able to access the url?";
  }
}

function checkedConfig(config) {
  const { type, url, command } = config;
  if (type === "remote" ? typeof url === "string" : type === "local" && Array.isArray(command)) return config;
  throw new HttpError(400, '"config" needs a "url" (remote) or a "command" (local)');
}
