// What the engine keeps in memory for one directory, from the first call to a dispose.
import { existsSync } from "node:fs";
import { dirname, join } from "node:path";
import { McpClients } from "./mcp.mjs";
import { Plugins } from "./plugins.mjs";
import { Requests } from "./requests.mjs";

export class Instance {
  #source;
  #streams;
  #profile;

  /** `source` has the `config` of the directory, its `plugins`, and `interpret`, which makes a profile of a config. */
  constructor(directory, source, { store, streams }) {
    this.directory = directory;
    this.worktree = repositoryOf(directory);
    this.#source = source;
    this.#streams = streams;
    const onEnded = (server) => this.emit("mcp.tools.changed", { server });
    this.mcp = new McpClients({ directory, store, onEnded });
    this.requests = new Requests((type, properties) => this.emit(type, properties));
    const providers = async () => ({ data: { providers: (await this.profile()).providers } });
    const input = { directory, worktree: this.worktree, client: { config: { providers } } };
    this.plugins = new Plugins(source.plugins, input);
  }

  /** Agents, providers and commands, after the plugins have had their say. */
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

/** Outside a repository it is the root of the file system. */
function repositoryOf(folder) {
  const isTop = dirname(folder) === folder || existsSync(join(folder, ".git", "HEAD"));
  return isTop ? folder : repositoryOf(dirname(folder));
}
