// Loads and calls the configured plugins, in the way that agent engines do. They run in this process, and each hook has
// a time limit. A plugin that can't be loaded is left out.
import { statSync } from "node:fs";
import { fileURLToPath } from "node:url";
import { within } from "./within.mjs";

const LOAD_MS = 10_000;
/** Long, as reading a large PDF takes its time. */
const HOOK_MS = 60_000;

export class Plugins {
  #urls;
  #input;
  #loaded;

  /** `input` is passed to each plugin at its start. */
  constructor(urls, input) {
    this.#urls = urls;
    this.#input = input;
  }

  /** Returns the plugins' tools by their ids. */
  async tools() {
    return new Map((await this.#load()).flatMap(({ tool = {} }) => Object.entries(tool)));
  }

  /** Calls the hook of each plugin in turn, which reads `input` and changes `output`. */
  async trigger(name, input, output) {
    for (const hooks of await this.#load()) await within(HOOK_MS, hooks[name]?.(input, output));
  }

  tell(event) {
    if (this.#loaded) this.trigger("event", { event }).catch(say);
  }

  /** Loads the plugins when they are first needed, as many instances never need them. */
  #load() {
    this.#loaded ??= Promise.all(
      this.#urls.map((url) =>
        within(LOAD_MS, start(url, this.#input)).catch((error) => {
          say(`The plugin ${url} was not loaded: ${error.message}`);
          return {};
        }),
      ),
    );
    return this.#loaded;
  }
}

/** Starts a plugin. The address contains the file's time, so that a changed file is loaded again. */
async function start(url, input) {
  const { mtimeMs } = statSync(fileURLToPath(url));
  const plugin = await import(`${url}?changed=${mtimeMs}`);
  return plugin.default(input);
}

const say = (text) => void process.stderr.write(`${text}\n`);
