// The fixed set of actions that the server runs for its clients. Each needs a credential of this machine, the
// workspaces' files or the organisation's cloud.

import { ApiError } from "@tidewell/base/errors.ts";
import { ensurePlainObject, isRecord, nonBlank } from "@tidewell/base/values.ts";
import {
  type ConnectSnapshot,
  googleWorkspaceCloudRequired,
} from "../../organisation/cloud/connect-snapshot.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import type { EnvService } from "../../platform/store/env-store.ts";
import {
  callTideWellCloudUploadAction,
  TIDEWELL_CLOUD_UPLOAD_ACTIONS,
  TIDEWELL_CLOUD_UPLOADS_EXTENSION_ID,
} from "./cloud-uploads.ts";
import type { ActionCall, ExtensionAction } from "./contracts.ts";
import {
  callOpenAiImageGenerationExtensionAction,
  OPENAI_IMAGE_GENERATION_EXTENSION_ACTIONS,
  OPENAI_IMAGE_GENERATION_EXTENSION_ID,
} from "./image-generation.ts";

export const TIDEWELL_EXPERIMENTAL_EXTENSION_ACTIONS: readonly ExtensionAction[] = [
  ...OPENAI_IMAGE_GENERATION_EXTENSION_ACTIONS,
  ...TIDEWELL_CLOUD_UPLOAD_ACTIONS,
];

/** An extension that used to run on this machine. The organisation's cloud now does its work. */
const RETIRED_EXTENSION_ID = "google-workspace";

export interface ExtensionServices {
  config: ServerConfig;
  env: EnvService;
  /** Connect's state for the workspace that the call names. */
  connectSnapshot?: ConnectSnapshot;
  /** Fires when the client goes away. */
  signal?: AbortSignal;
}

type Handler = (services: ExtensionServices, call: ActionCall) => Promise<unknown>;

const HANDLERS = new Map<string, Handler>([
  [
    OPENAI_IMAGE_GENERATION_EXTENSION_ID,
    ({ config, env }, call) => callOpenAiImageGenerationExtensionAction(config, env, call),
  ],
  [
    TIDEWELL_CLOUD_UPLOADS_EXTENSION_ID,
    ({ config, signal }, call) => callTideWellCloudUploadAction(config, call, { signal }),
  ],
]);

/** Lists the actions of an extension, or all for a blank id. */
export function listExperimentalExtensionActions(extensionId: string): ExtensionAction[] {
  const wanted = extensionId.trim();
  return TIDEWELL_EXPERIMENTAL_EXTENSION_ACTIONS.filter((one) => !wanted || one.extensionId === wanted);
}

export async function callExperimentalExtensionAction(
  services: ExtensionServices,
  input: unknown,
): Promise<unknown> {
  if (!isRecord(input)) {
    throw new ApiError(400, "invalid_payload", "Expected extension action call payload");
  }
  const extensionId = nonBlank(input.extensionId);
  const action = nonBlank(input.action);
  if (!extensionId || !action) {
    throw new ApiError(400, "invalid_payload", "extensionId and action are required");
  }
  if (extensionId === RETIRED_EXTENSION_ID) {
    return googleWorkspaceCloudRequired(services.connectSnapshot?.cloudHealth ?? null);
  }
  const registered = TIDEWELL_EXPERIMENTAL_EXTENSION_ACTIONS.find(
    (one) => one.extensionId === extensionId && one.action === action,
  );
  if (!registered) {
    throw new ApiError(404, "extension_action_not_found", "TideWell extension action not found");
  }
  const args = ensurePlainObject(input.args);
  const context = ensurePlainObject(input.context);
  const answer = await HANDLERS.get(extensionId)?.(services, { action, args, context });
  if (answer !== undefined) return answer;
  const message = `${registered.title} is registered but not implemented on tidewell-server yet.`;
  throw new ApiError(501, "extension_action_not_implemented", message, { extensionId, action, args });
}
