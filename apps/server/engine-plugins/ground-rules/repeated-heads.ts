// Has the engine read the heads of agents, commands and skills (their front matter) alike each time. If a value holds a
// colon, the engine repairs the head, but only the first time that it reads the file. After a reload it would take the
// head for a part of the text, and an agent would have lost its bans, a skill its name.
import { withPlainYaml } from "@tidewell/base/front-matter.ts";

/** The engine's own module for files. Its tools read in another way, and get each text as it is. */
const files = process.getBuiltinModule("node:fs").promises;

const TEXT = /[\\/](?:agent|mode|command|skill)s?[\\/].*\.md$/i;

/** Call this before the engine's own program runs. */
export function repairHeadsEachTime(): void {
  const repairHead: ProxyHandler<typeof files.readFile> = {
    async apply(read, self, args: unknown[]) {
      const text: unknown = await Reflect.apply(read, self, args);
      return typeof text === "string" && TEXT.test(String(args[0])) ? withPlainYaml(text) : text;
    },
  };
  files.readFile = new Proxy(files.readFile, repairHead);
}
