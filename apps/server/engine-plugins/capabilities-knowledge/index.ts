// Lets the agent look up what the app can do, instead of guessing. The built plugin also contains the ground rules, as
// the engine's configuration has a fixed list of plugins, without a place for another one.
import { workspaceConversationFilesDir } from "@tidewell/paths";
import * as z from "zod";
import { keepTemporaryFolder } from "../../engine/process/temporary-folder.ts";
import { canOpenPrograms, groundRules } from "../ground-rules/index.ts";
import { definePlugin, defineTool } from "../plugin-host.ts";
import { searchManual } from "./search-manual.ts";

/** The pages of the manual by file name. The build inserts them. */
declare const MANUAL_PAGES: Record<string, string>;

/** Left out where the agent can open nothing on the person's screen. */
const OPENING = `
- To open a file or a folder for the user, run \`xdg-open\`. Where they want a certain program, see that it is installed, and start it with \`>/dev/null 2>&1 &\` behind it. Otherwise it would end with your command, and with it what they have written there.`;

const guidanceFor = (directory: string) => `## What the app can do

- When the user asks whether the app can do something, or how, look it up with \`tidewell_docs_search\` first and answer from what it returns, in the user's language.
- What the manual doesn't mention, the app can't do. Say so; never invent a menu, a button or a setting.
- When one of your tools does what the user wants, do it instead of explaining it.

## The user's files

- Of files that the user attaches from elsewhere you get copies in \`${workspaceConversationFilesDir(directory)}\`. Leave them as they are: save what you make of one as a new file in the workspace's folder, where the user looks for it. From then on, work in that file, as the user may have changed it: never save over it from the copy.
- Where you move or copy a file, another one may have its name: use \`mv -n\` and \`cp -n\`, and see that all went.${canOpenPrograms ? OPENING : ""}

## Your commands

- Put what is to run on, such as a server, in brackets, its \`cd\` too, with an output of its own: \`(cd web && npm start) >server.log 2>&1 &\`. Otherwise your command lasts until its time limit, and the server ends with it.
- Nobody can type into what you run: give all answers beforehand, as in \`GIT_EDITOR=true git rebase --continue\`.`;

export default definePlugin(async (engine) => {
  // Make the folder now, as the workspace's MCP servers need it before the agent uses its first tool. If this fails,
  // the first tool tries again, and reports the failure.
  await keepTemporaryFolder(process.env).catch(() => {});
  const rules = groundRules(engine);
  return {
    ...rules,
    guidance: async () => guidanceFor(engine.directory),
    tools: {
      ...rules.tools,
      tidewell_docs_search: defineTool({
        description:
          "Searches the manual of the Velmora app: what the app can do, how it is used, and what to do when something doesn't work.",
        args: { query: z.string().describe("What to look for, in a few English words") },
        run: async ({ query }) => searchManual(MANUAL_PAGES, query),
      }),
    },
  };
});
