// Adds up the processor time of programs with all that they have started, for comparisons run by hand on Linux.
import { execFileSync } from "node:child_process";
import { readdir, readFile } from "node:fs/promises";

const TICKS_A_SECOND = Number(execFileSync("getconf", ["CLK_TCK"], { encoding: "utf8" }));

/** Follows one program. Processes that have lost their parent still count if an earlier reading has seen them. */
export class ProcessorTime {
  #known;

  constructor(pid) {
    this.#known = new Set([pid]);
  }

  /**
   * Returns seconds since the program's start, for each name that `nameOf` gives to a command line. The time of an ended
   * process counts for the process that has waited for it.
   * @param {(command: string) => string} nameOf
   * @returns {Promise<Record<string, number>>}
   */
  async read(nameOf) {
    const processes = await readProcesses();
    for (let size = 0; size < this.#known.size; ) {
      size = this.#known.size;
      for (const { pid, parent } of processes) if (this.#known.has(parent)) this.#known.add(pid);
    }
    const seconds = {};
    for (const { pid, ticks } of processes) {
      if (!this.#known.has(pid)) continue;
      const name = nameOf(await readFile(`/proc/${pid}/cmdline`, "utf8").catch(() => ""));
      seconds[name] = (seconds[name] ?? 0) + ticks / TICKS_A_SECOND;
    }
    return seconds;
  }
}

async function readProcesses() {
  const pids = (await readdir("/proc")).filter((name) => /^\d+$/.test(name));
  const texts = await Promise.all(pids.map((pid) => readFile(`/proc/${pid}/stat`, "utf8").catch(() => "")));
  return texts.flatMap((text, index) => {
    // The name in front may hold blanks and brackets.
    const fields = text.slice(text.lastIndexOf(")") + 2).split(" ");
    const ticks = fields.slice(11, 15).reduce((sum, field) => sum + Number(field), 0);
    return text ? [{ pid: Number(pids[index]), parent: Number(fields[1]), ticks }] : [];
  });
}
