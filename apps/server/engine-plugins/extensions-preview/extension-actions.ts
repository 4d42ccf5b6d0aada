// Makes a tool of each extension action that the server offers.

import { asText, ensurePlainObject, isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import * as z from "zod";
import { askServer } from "../local-service.ts";
import type { PluginTool } from "../plugin-host.ts";
import { callAction } from "./call-action.ts";
import { DRAFT_ACTION, type GmailDrafts } from "./gmail-drafts.ts";
import { askForFiles } from "./sent-files.ts";

/** A short limit, as the engine waits for its plugins when it opens a workspace. */
const LIST_MS = 2000;

/** Makes the tools. Without an answer of the server there are none; the next reload of the engine asks again. */
export async function actionTools(
  directory: string,
  drafts: GmailDrafts,
): Promise<Record<string, PluginTool>> {
  const answer = await askServer("/experimental/extensions/actions", { ms: LIST_MS }).catch(() => undefined);
  const { actions } = ensurePlainObject(answer);
  const listed = Array.isArray(actions) ? actions.filter(isRecord) : [];
  return Object.fromEntries(
    listed.map((one) => [`${one.extensionId}_${one.action}`, actionTool(one, directory, drafts)]),
  );
}

function actionTool(listed: JsonRecord, directory: string, drafts: GmailDrafts): PluginTool {
  const [extensionId, action] = [asText(listed.extensionId), asText(listed.action)];
  return {
    description: asText(listed.description),
    args: argsOf(listed.inputSchema),
    async run(given, call) {
      const { sessionID, signal } = call;
      const args = await askForFiles(ensurePlainObject(given), call, directory);
      const answer =
        action === DRAFT_ACTION
          ? drafts.create(sessionID, args)
          : callAction({ extensionId, action, args, context: { directory } }, signal);
      return JSON.stringify(await answer);
    },
  };
}

function argsOf(inputSchema: unknown): z.ZodRawShape {
  const schema = z.fromJSONSchema(ensurePlainObject(inputSchema));
  return schema instanceof z.ZodObject ? schema.shape : {};
}
