// Requests and transfers that the page hands to the desktop.
import { rm } from "node:fs/promises";
import { join } from "node:path";
import { ensurePlainObject, isText, textMembers } from "@tidewell/base/values.ts";
import type { WorkspaceStore } from "../../app/components.ts";
import { type CommandHandlers, textOf } from "../../bridge/command-table.ts";
import {
  type DownloadOptions,
  type DownloadRequest,
  downloadBinaryToPath,
  type UploadRequest,
  uploadMultipartFromBytes,
} from "./binary-transfer.ts";
import { desktopFetch, fetchForPage } from "./page-fetch.ts";
import { createDesktopTransferRegistry, type TransferSender } from "./transfer-registry.ts";

export interface TransferNeeds {
  userData: string;
  store: Pick<WorkspaceStore, "listLocalWorkspacePaths" | "listRemoteWorkspaceUrlPrefixes">;
}

/**
 * The handlers share one registry, so a page's fetches, uploads and downloads draw on the same set
 * of ids: while an upload runs as "a", a download under "a" from that page is refused, and
 * __cancelTransfer reaches whichever of them holds the id.
 */
export function transferCommands({
  userData,
  store,
}: TransferNeeds): CommandHandlers<
  "__fetch" | "__uploadMultipart" | "__downloadBinary" | "__cancelTransfer"
> {
  const transfers = createDesktopTransferRegistry();
  const stagingDir = join(userData, "binary-transfers");
  let emptied: Promise<unknown> | undefined;

  // Looks up the allowed folders and addresses afresh for each transfer, so a change to the list
  // of workspaces counts from the next transfer on. The lookup happens inside the registry's run,
  // which means the id is already taken and can be cancelled meanwhile.
  const runDesktopTransfer = <T>(
    sender: TransferSender,
    transferId: unknown,
    operation: (options: DownloadOptions) => Promise<T>,
  ) =>
    transfers.run(sender, textOf(transferId), async (signal) => {
      // Once in each run: deletes what a killed run had begun to receive.
      emptied ??= rm(stagingDir, { recursive: true, force: true }).catch(() => {});
      // Waiting for the deletion matters: if it were still going on, it could remove a file that
      // this transfer has just staged. Later transfers wait for the same settled promise, and a
      // failed deletion stops none of them.
      const [authorizedRoots, allowedUrlPrefixes] = await Promise.all([
        store.listLocalWorkspacePaths(),
        store.listRemoteWorkspaceUrlPrefixes(),
        emptied,
      ]);
      return operation({ authorizedRoots, allowedUrlPrefixes, stagingDir, fetcher: desktopFetch, signal });
    });

  return {
    __fetch: (sender, url, options) => fetchForPage(transfers, sender, textOf(url), options),
    __uploadMultipart(sender, input) {
      const request = ensurePlainObject(input);
      return runDesktopTransfer(sender, request.transferId, (options) =>
        uploadMultipartFromBytes(readUpload(request), options),
      );
    },
    __downloadBinary(sender, input) {
      const request = ensurePlainObject(input);
      return runDesktopTransfer(sender, request.transferId, (options) =>
        downloadBinaryToPath(readDownload(request), options),
      );
    },
    __cancelTransfer: (sender, transferId) => transfers.cancel(sender, textOf(transferId)),
  };
}

/**
 * Bytes of another kind become an empty array, which the upload then rejects: with a size of 5 it
 * reports 0 bytes where 5 were expected. A size that is no number becomes NaN and fails the check
 * for a size above zero.
 */
function readUpload(input: Record<string, unknown>): UploadRequest {
  const { url, bytes, filename, size, contentType, fields, headers } = input;
  return {
    url: textOf(url),
    bytes:
      bytes instanceof ArrayBuffer ? new Uint8Array(bytes) : bytes instanceof Uint8Array ? bytes : NO_BYTES,
    filename: String(filename ?? ""),
    size: Number(size),
    contentType: isText(contentType) ? contentType : undefined,
    fields: textMembers(fields),
    headers: textMembers(headers),
  };
}

const NO_BYTES = new Uint8Array();

/**
 * A negative, NaN or non-numeric maxBytes counts as not given, so the general limit applies. Zero
 * is kept, and then the first byte received already exceeds the limit.
 */
function readDownload({ url, destinationPath, maxBytes, headers }: Record<string, unknown>): DownloadRequest {
  return {
    url: textOf(url),
    // Untrimmed: a file's name may end in a blank.
    destinationPath: String(destinationPath ?? ""),
    maxBytes: typeof maxBytes === "number" && maxBytes >= 0 ? maxBytes : undefined,
    headers: textMembers(headers),
  };
}
