// Ends the programs that search for the agent's tools with the turn. The engine leaves them running: one that waits for
// a pipe would stay for good, and one that reads a file without an end takes more and more memory.
import { readFileSync, readlinkSync } from "node:fs";
import { resolve } from "node:path";
import { canonicalPath, liesWithin } from "@tidewell/base/contain.ts";
import { processFields } from "@tidewell/base/process-alive.ts";
import { asText, type JsonRecord } from "@tidewell/base/values.ts";
import { endPrograms, programsBelow } from "../../engine/process/started-programs.ts";

const TOOLS = new Set(["grep", "glob"]);
const PROGRAM = "rg\n";
/** A search that somebody else has begun, such as the person for a file's name, has ended by then. */
const PATIENCE_MS = 1000;

/** Those whose turns search at the moment, by the workspace's folder. One engine serves all workspaces. */
const active = new Map<string, LeftSearches>();

export class LeftSearches {
  readonly #directory: string;
  /** Sessions in whose turn the agent has searched. */
  readonly #searching = new Set<string>();
  /** Folders in which they search, as the person may have allowed others than the workspace's. */
  readonly #places = new Set<string>();

  constructor(directory: string) {
    this.#directory = directory;
  }

  async beforeTool(tool: string, args: JsonRecord, sessionId: string): Promise<void> {
    if (!TOOLS.has(tool)) return;
    this.#searching.add(sessionId);
    active.set(this.#directory, this);
    this.#places.add(await canonicalPath(resolve(this.#directory, asText(args.path))));
  }

  onIdle(sessionId: string): void {
    // Nothing tells whose a search is. So the last of the sessions that search at the same time ends them all.
    if (!this.#searching.delete(sessionId) || this.#searching.size > 0) return;
    active.delete(this.#directory);
    const left = programsBelow(process.pid).filter(({ pid }) => this.#isOwnSearch(pid));
    this.#places.clear();
    if (left.length > 0) setTimeout(() => endPrograms(left), PATIENCE_MS).unref();
  }

  #searchesIn(place: string): boolean {
    return liesWithin(this.#directory, place) || this.#places.has(place);
  }

  /** The engine searches for other folders, too. The agent's commands may search as well, below a shell. */
  #isOwnSearch(pid: number): boolean {
    try {
      const [, parent] = processFields(pid);
      const isSearch =
        Number(parent) === process.pid && readFileSync(`/proc/${pid}/comm`, "utf8") === PROGRAM;
      const place = readlinkSync(`/proc/${pid}/cwd`);
      return (
        isSearch && this.#searchesIn(place) && ![...active.values()].some((one) => one.#searchesIn(place))
      );
    } catch {
      return false;
    }
  }
}
