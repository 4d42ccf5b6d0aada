// An instance: everything that the engine keeps in memory for one directory, from the first call until a dispose.
import { existsSync } from "node:fs";
import { dirname, join } from "node:path";
import { McpClients } from "./mcp.mjs";
import { Plugins } from "./plugins.mjs";
import { Requests } from "./requests.mjs";

export class Instance {
  #source;
  #streams;
  #profile;

  /** `source` has the directory's `config` and `plugins`, and `interpret`, which turns a config into a profile. */
  constructor(directory, source, { store, streams }) {
    this.directory = directory;
    this.worktree = repositoryOf(directory);
    this.#source = source;
    this.#streams = streams;
    const onEnded = (server) => this.emit("mcp.tools.changed", { server });
    this.mcp = new McpClients({ directory, store, onEnded });
    this.requests = new Requests((type, properties) => this.emit(type, properties));
    const providers = async () => ({ data: { providers: (await this.profile()).providers } });
    const get = async ({ url }) => {
      if (url === "/agent") return { data: (await this.profile()).agents };
      const [, session] = /^\/session\/([^/]+)\/message\?limit=1$/.exec(url) ?? [];
      return session ? { data: store.messages(session).slice(-1) } : {};
    };
    const client = { config: { providers }, _client: { get } };
    const input = { directory, worktree: this.worktree, client };
    this.plugins = new Plugins(source.plugins, input);
  }

  /** Returns agents, providers and commands, after the plugins have changed them. */
  profile() {
    const { config, interpret } = this.#source;
    this.#profile ??= this.plugins.trigger("config", config).then(() => {
      this.mcp.configure(config.mcp);
      return interpret(config);
    });
    return this.#profile;
  }

  emit(type, properties) {
    const event = { type, properties };
    this.#streams.publish(this.directory, event);
    this.plugins.tell(event);
  }
}

/** Returns the repository's folder, or the root of the file system if there is no repository. */
function repositoryOf(folder) {
  const isTop = dirname(folder) === folder || existsSync(join(folder, ".git", "HEAD"));
  return isTop ? folder : repositoryOf(dirname(folder));
}
