// Gives the agent the tools of the app around it: extension actions, window, browser, and the organisation's offers.
import { definePlugin } from "../plugin-host.ts";
import { appTools } from "./app-tools.ts";
import { browserTools } from "./browser-tools.ts";
import { actionTools } from "./extension-actions.ts";
import { GmailDrafts } from "./gmail-drafts.ts";
import { Guidance } from "./guidance.ts";
import { mcpApps } from "./mcp-apps.ts";
import { MissingServers } from "./missing-servers.ts";

export default definePlugin(async (engine) => {
  const { directory } = engine;
  const drafts = new GmailDrafts(engine);
  const guidance = new Guidance(directory);
  const missing = new MissingServers(directory);
  return {
    tools: { ...appTools(directory), ...browserTools(), ...(await actionTools(directory, drafts)) },
    guidance: () => guidance.text(),
    beforeStoring(parts) {
      // Ask for the guidance now, though it is needed later. If the cloud is silent, both waits then run at the same
      // time.
      void guidance.text();
      return missing.addNote(parts);
    },
    afterTool: drafts.afterTool,
    ...mcpApps(directory),
    onIdle(sessionID) {
      drafts.end(sessionID);
      guidance.forget();
    },
  };
});
