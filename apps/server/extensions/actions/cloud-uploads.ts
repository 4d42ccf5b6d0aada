// Uploads workspace files to the member's Google Workspace through the organisation's cloud. The files never pass
// through the model's context, and no Google credential of this machine is used.
import { basename } from "node:path";
import { ApiError } from "@tidewell/base/errors.ts";
import { readBoundedRegularFile } from "@tidewell/base/read-file.ts";
import { externalFetch, type Transport } from "@tidewell/base/transports.ts";
import { type JsonRecord, nonBlank } from "@tidewell/base/values.ts";
import { lookup } from "mime-types";
import { readConnectCloudMcp } from "../../organisation/cloud/entry/connect-state.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import type { ActionCall, ExtensionAction } from "./contracts.ts";
import { cloudUploadEndpoint, postDirectUpload } from "./direct-upload.ts";
import { DIRECT_UPLOAD_MAX_BYTES, resolveAuthorizedFile } from "./workspace-files.ts";

export const TIDEWELL_CLOUD_UPLOADS_EXTENSION_ID = "tidewell-cloud-uploads";
const DRIVE_SUFFIX = "/v1/direct-uploads/google-workspace/drive-files";
const GMAIL_SUFFIX = "/v1/direct-uploads/google-workspace/gmail-drafts";
/**
 * The schema and the check share this number, but the description and the error message spell out
 * "ten" and must be changed with it.
 */
const MAX_ATTACHMENTS = 10;
/**
 * Kept as a string because JSON Schema takes patterns that way; the check compiles the same text.
 * The anchors make it cover the whole value: `emc_a1` passes, `emc_` alone doesn't.
 */
const CONNECTION_ID = "^(google-workspace|emc_[A-Za-z0-9]+)$";

/** Endings of files that are sent with their type. Others are sent as plain bytes. */
const TYPED = /\.(pdf|docx|xlsx|pptx|csv|txt|json|png|jpe?g)$/i;

const text = (description: string) => ({ type: "string", description });
const PATH = text("Workspace-relative path or absolute path under an authorized workspace root.");

/**
 * The registry looks up an action here before it runs the handler, so a name must match a branch
 * of `callTideWellCloudUploadAction` exactly. An entry without a branch ends as a 501 error.
 */
export const TIDEWELL_CLOUD_UPLOAD_ACTIONS: readonly ExtensionAction[] = [
  {
    extensionId: TIDEWELL_CLOUD_UPLOADS_EXTENSION_ID,
    action: "drive_upload_file",
    title: "Upload a workspace file to Google Drive",
    description:
      "Upload a workspace file of up to 4 MiB to Google Drive through Velmora Cloud, outside the model's context. The bytes, the base name and the source MIME type are preserved; Office files are not converted. The member's default Google Workspace connection is used. This Drive bridge cannot select a different named connection: do not use it for a requested account unless that account is confirmed to be the default.",
    inputSchema: {
      type: "object",
      properties: { path: PATH, folderId: text("Optional Google Drive parent folder id.") },
      required: ["path"],
      additionalProperties: false,
    },
  },
  {
    extensionId: TIDEWELL_CLOUD_UPLOADS_EXTENSION_ID,
    action: "gmail_create_draft_with_attachments",
    title: "Create a Gmail draft with workspace attachments",
    description:
      "Create a reviewable Gmail draft with up to 4 MiB of attachments, uploaded from authorized workspace paths through Velmora Cloud outside the model's context. It does not send email. Pass connectionId to preserve the selected Google Workspace connection; without connectionId the member's default connection is used.",
    inputSchema: {
      type: "object",
      properties: {
        to: text("Recipient email address."),
        cc: text("Optional comma-separated Cc recipients."),
        bcc: text("Optional comma-separated Bcc recipients."),
        subject: text("Draft subject."),
        body: text("Plain-text draft body."),
        threadId: text("Optional Gmail thread id for a reply draft."),
        connectionId: {
          type: "string",
          pattern: CONNECTION_ID,
          description: "Optional selected native Google Workspace connection namespace.",
        },
        paths: {
          type: "array",
          items: PATH,
          minItems: 1,
          maxItems: MAX_ATTACHMENTS,
          description: "One to ten authorized workspace file paths.",
        },
      },
      required: ["to", "subject", "body", "paths"],
      additionalProperties: false,
    },
  },
];

export interface CloudUploadOptions {
  /** Cancels the creation of a Gmail draft. Other uploads don't stop. */
  signal?: AbortSignal;
  /**
   * Returns the cloud's MCP entry. Its shape is unknown here; `cloudUploadEndpoint` checks it and
   * throws a 409 error if address or credential is missing.
   */
  readCloudMcp?: (config: ServerConfig) => Promise<unknown>;
  fetchImpl?: Transport;
}

/**
 * Picks the upload by the action's name. An unknown name gives `undefined`, which the registry
 * takes to mean "not implemented", so a finished upload must return something else.
 */
export async function callTideWellCloudUploadAction(
  config: ServerConfig,
  { action, args, context }: ActionCall,
  options: CloudUploadOptions = {},
): Promise<unknown> {
  const { signal, readCloudMcp = readConnectCloudMcp, fetchImpl = externalFetch } = options;
  const upload = { config, context, readCloudMcp, fetchImpl };
  // `upload` carries no signal at this point, so a Drive upload passes each cancellation check and
  // runs on when the client leaves.
  if (action === "drive_upload_file") return uploadDriveFile(upload, args);
  if (action === "gmail_create_draft_with_attachments") {
    return createGmailDraftWithAttachments({ ...upload, signal }, args);
  }
  return undefined;
}

/**
 * What each step of one upload needs. `send` also hands it whole to `postDirectUpload`, which
 * takes `fetchImpl` and `signal` from it, so those two names must stay the same.
 */
interface Upload {
  config: ServerConfig;
  context: JsonRecord;
  readCloudMcp: (config: ServerConfig) => Promise<unknown>;
  fetchImpl: Transport;
  signal?: AbortSignal;
}

async function uploadDriveFile(upload: Upload, args: JsonRecord): Promise<unknown> {
  const path = nonBlank(args.path);
  if (!path) throw new ApiError(400, "invalid_payload", "path is required.");
  const form = new FormData();
  await appendWorkspaceFiles(form, upload, [path]);
  const folderId = nonBlank(args.folderId);
  // A blank folder id is left out of the form, not sent as an empty field.
  if (folderId) form.append("folderId", folderId);
  return send(upload, DRIVE_SUFFIX, form);
}

async function createGmailDraftWithAttachments(upload: Upload, args: JsonRecord): Promise<unknown> {
  const { connectionId, body } = args;
  // The type is tested first because `test` turns its argument into a string: the array
  // `["google-workspace"]` would otherwise match. Only `undefined` counts as "not given"; `null`
  // and an empty string are refused.
  const isConnection = typeof connectionId === "string" && new RegExp(CONNECTION_ID).test(connectionId);
  if (connectionId !== undefined && !isConnection) {
    const message = "connectionId must be a native Google Workspace connection namespace.";
    throw new ApiError(400, "invalid_payload", message);
  }
  const given: unknown[] = Array.isArray(args.paths) ? args.paths : [];
  // Blank entries are dropped before the count, so twelve entries of which two are blank still
  // pass as ten. Anything but an array counts as no paths. Duplicates stay, and each is attached
  // and counted again.
  const paths = given.filter((path): path is string => nonBlank(path) !== undefined);
  if (paths.length < 1 || paths.length > MAX_ATTACHMENTS) {
    throw new ApiError(400, "invalid_payload", "paths must contain between one and ten workspace files.");
  }
  const form = new FormData();
  await appendWorkspaceFiles(form, upload, paths);
  // JSON omits the fields that are undefined.
  const payload = {
    to: nonBlank(args.to) ?? "",
    cc: nonBlank(args.cc),
    bcc: nonBlank(args.bcc),
    subject: nonBlank(args.subject) ?? "",
    body: typeof body === "string" ? body : "",
    threadId: nonBlank(args.threadId),
    connectionId,
  };
  // `body` is tested by its type alone, so its white space reaches the draft unchanged, while the
  // other text fields pass through `nonBlank`.
  form.append("payload", JSON.stringify(payload));
  return send(upload, GMAIL_SUFFIX, form);
}

/**
 * Reads the files one by one and adds them to the form in the order given. A failure at any file
 * throws before `send` is reached, so no partial set is uploaded.
 */
async function appendWorkspaceFiles(
  form: FormData,
  { config, context, signal }: Upload,
  paths: readonly string[],
): Promise<void> {
  let total = 0;
  for (const requested of paths) {
    assertGmailUploadActive(signal);
    const { path, root } = await resolveAuthorizedFile(config, context, requested);
    // The limit here holds for one file, and `within` ties the read to the root under which the
    // path was authorised.
    const bytes = await readBoundedRegularFile(path, { maxBytes: DIRECT_UPLOAD_MAX_BYTES, within: root });
    // Checked again because the signal may have fired during the two awaits above.
    assertGmailUploadActive(signal);
    total += bytes.length;
    // The sum has to be checked as well: two files of three quarters of the limit each pass the
    // read, but the second brings the total to one and a half times the limit. A total of exactly
    // the limit is allowed.
    if (total > DIRECT_UPLOAD_MAX_BYTES) {
      const message = `Direct uploads support ${DIRECT_UPLOAD_MAX_BYTES} bytes per request.`;
      throw new ApiError(413, "files_too_large", message);
    }
    // `append` adds to the field `file` and replaces nothing, so several attachments share that
    // name. Only the base name of the resolved path is sent, not its folders.
    form.append("file", new File([new Uint8Array(bytes)], basename(path), { type: mimeTypeForPath(path) }));
  }
}

/**
 * Reads the cloud entry only once the form is complete, so bad arguments or files fail first.
 */
async function send(upload: Upload, suffix: string, form: FormData): Promise<unknown> {
  const { config, readCloudMcp, signal } = upload;
  assertGmailUploadActive(signal);
  const target = cloudUploadEndpoint(await readCloudMcp(config), suffix);
  // The last point at which a cancellation gives the 499 error. From here on `postDirectUpload`
  // watches the signal and throws the signal's own reason.
  assertGmailUploadActive(signal);
  return postDirectUpload(target, form, upload);
}

/** Only the call for a draft can be cancelled, so all others have no signal. */
function assertGmailUploadActive(signal: AbortSignal | undefined): void {
  // A missing signal and one that hasn't fired both return here. The error below replaces the
  // signal's reason, so callers can rely on its code to know that nothing was sent.
  if (!signal?.aborted) return;
  const message = "Gmail attachment upload cancelled before dispatch.";
  throw new ApiError(499, "gmail_attachment_cancelled", message);
}

function mimeTypeForPath(path: string): string {
  // `lookup` gives `false` for an ending it doesn't know, hence `||`. `a.CSV` matches despite its
  // capitals and becomes `text/csv`; `a.html` isn't in `TYPED`, so it goes as plain bytes although
  // `lookup` knows it.
  return (TYPED.test(path) && lookup(path)) || "application/octet-stream";
}
