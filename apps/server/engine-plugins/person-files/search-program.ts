// Runs `rg`, the program with which the engine searches.
import { spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync } from "node:fs";
import { delimiter, join } from "node:path";
import { text } from "node:stream/consumers";
import { opencodeCacheDirs } from "@tidewell/paths";

const ALWAYS = ["--no-config", "--no-messages", "--color=never"];

/** Returns undefined if it is missing. The engine then fetches it with its first search. */
export function searchProgram(): string | undefined {
  const fetched = opencodeCacheDirs().map((folder) => join(folder, "bin"));
  const folders = [...(process.env.PATH ?? "").split(delimiter).filter(Boolean), ...fetched];
  return folders.map((folder) => join(folder, "rg")).find(existsSync);
}

export interface Search {
  /** The folder that is searched. */
  cwd: string;
  args: readonly string[];
  /** Ends the program with the turn. */
  signal: AbortSignal;
  /** What ends each record that the program prints. */
  end?: string;
  /** Records that count. All others are left out. */
  isWanted?: (record: string) => boolean;
  most?: number;
}

/** Returns what the program prints, with its bytes as characters. Throws if it refuses its arguments. */
export async function search({
  cwd,
  args,
  signal,
  end = "\n",
  isWanted = () => true,
  most = Number.POSITIVE_INFINITY,
}: Search): Promise<string[]> {
  signal.throwIfAborted();
  const program = spawn(searchProgram() ?? "rg", [...ALWAYS, ...args], {
    cwd,
    stdio: ["ignore", "pipe", "pipe"],
  });
  const closed = once(program, "close");
  closed.catch(() => {});
  const stop = () => program.kill();
  signal.addEventListener("abort", stop);
  try {
    const failure = text(program.stderr);
    const found: string[] = [];
    let rest = "";
    for await (const piece of program.stdout.setEncoding("latin1")) {
      const records = (rest + piece).split(end);
      rest = records.pop() ?? "";
      found.push(...records.filter(isWanted));
      if (found.length >= most) break;
    }
    stop();
    const [code] = await closed;
    signal.throwIfAborted();
    // The program ends with 2 also when it could not read a single file.
    if (code === 2 && found.length === 0 && (await failure)) throw new Error(await failure);
    return found.slice(0, most);
  } finally {
    signal.removeEventListener("abort", stop);
  }
}
