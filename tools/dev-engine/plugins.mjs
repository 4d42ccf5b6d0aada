// The plugins that the configuration lists, loaded and called in the way that agent engines have. They run in this
// process, each hook within a limit; one that can't be loaded is left out.
import { statSync } from "node:fs";
import { fileURLToPath } from "node:url";
import { within } from "./within.mjs";

const LOAD_MS = 10_000;
/** Reading a large PDF takes its time. */
const HOOK_MS = 60_000;

export class Plugins {
  #urls;
  #input;
  #loaded;

  /** `input` is what each plugin gets at its start. */
  constructor(urls, input) {
    this.#urls = urls;
    this.#input = input;
  }

  /** Tools by their id. */
  async tools() {
    return new Map((await this.#load()).flatMap(({ tool = {} }) => Object.entries(tool)));
  }

  /** Lets each plugin in turn see `input` and change `output`. */
  async trigger(name, input, output) {
    for (const hooks of await this.#load()) await within(HOOK_MS, hooks[name]?.(input, output));
  }

  tell(event) {
    if (this.#loaded) this.trigger("event", { event }).catch(say);
  }

  /** Only when they are needed: many instances never ask for them. */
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

/** A file that has changed since is another module. */
async function start(url, input) {
  const { mtimeMs } = statSync(fileURLToPath(url));
  const plugin = await import(`${url}?changed=${mtimeMs}`);
  return plugin.default(input);
}

const say = (text) => void process.stderr.write(`${text}\n`);
