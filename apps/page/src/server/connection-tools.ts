// Finds the organisation's connection to which a tool belongs. The tool's own name is made for programs, and two
// accounts of one service hardly differ in it.
import { list, record, text } from "./values.ts";

export interface ConnectionTool {
  /** The organisation's name for the connection. */
  connection: string;
  /** The tool's name there. */
  tool: string;
}

const DIRECT = /^(tidewell-direct-[a-z\d-]+)_/;

/** Returns the name that the tool has at its connection. Other tools keep theirs. */
export function nameAtConnection(tool: string): string {
  return tool.replace(DIRECT, "");
}

/**
 * Returns a function that finds a tool's connection by the tool's own name. `readServers` reads the MCP servers, and is
 * called only for a connection that isn't known yet.
 */
export function connectionToolFinder(readServers: () => Promise<unknown>) {
  let titles = new Map<string, string>();
  return async (name: string): Promise<ConnectionTool | undefined> => {
    const [, entry] = DIRECT.exec(name) ?? [];
    if (!entry) return undefined;
    if (!titles.has(entry)) {
      // Without an answer, the person still sees the name for programs.
      const { items } = record(await readServers().catch(() => undefined));
      titles = new Map(
        list(items)
          .map(record)
          .map((item) => [text(item.name), text(item.title)]),
      );
    }
    const connection = titles.get(entry);
    return connection ? { connection, tool: nameAtConnection(name) } : undefined;
  };
}
