// Puts attached files where the agent can read them. A file of the workspace stays where it is: the person expects what
// the agent changes there, not in a copy.
import { type AttachedFile, requireReadable } from "../server/client.ts";
import type { Workspace } from "../server/shapes.ts";
import { fileUrl } from "../server/values.ts";
import { pause } from "./arrival.ts";
import type { Attempt } from "./attempt.ts";
import type { Connection } from "./connection.ts";
import { likenessOf } from "./likeness.ts";
import { addressHolding, smallerPicture } from "./smaller-picture.ts";
import type { Store } from "./state.ts";

const LOOK_AGAIN_MS = 100;

export interface Inbox {
  /**
   * Stores a file. If that fails, tells the person and returns undefined. `isOnDisk` is false for a file that lies nowhere
   * yet, such as a pasted picture.
   */
  put(file: File, isOnDisk?: boolean): Promise<AttachedFile | undefined>;
  takeOut(file: AttachedFile): void;
}

/**
 * `pathOf` tells where a chosen file lies on this computer, if it does. The page stands still while it is asked, and loses
 * the keys that are pressed meanwhile.
 */
export function createInbox(
  store: Store,
  connection: Pick<Connection, "client">,
  attempt: Attempt,
  pathOf: (file: File) => string = () => "",
): Inbox {
  return {
    async put(file, isOnDisk = true) {
      let attached: AttachedFile | undefined;
      await attempt(async () => {
        const { workspaceId, workspaces } = store.get();
        const workspace = workspaces.find(({ id }) => id === workspaceId);
        const place = isOnDisk ? pathOf(file) : "";
        const own = workspace && placeIn(workspace, place);
        // Wait for the server, as the message waits for its files.
        while (!connection.client) await pause(LOOK_AGAIN_MS);
        const { client } = connection;
        const bring = async () => {
          if (!own) return client.upload(workspaceId, file, place);
          await requireReadable(file);
          return own;
        };
        const shrinking = smallerPicture(file);
        const [path, smaller, likeness] = await Promise.all([
          bring(),
          shrinking,
          // Drawn from the smaller picture, as reading a photograph takes most of the time.
          shrinking.then((small) => likenessOf(small ?? file)),
        ]);
        attached = {
          name: file.name,
          type: file.type || "application/octet-stream",
          url: fileUrl(path),
          workspaceId,
          ...(own && { isOwn: true }),
          ...likeness,
          ...(smaller && { smaller: () => addressHolding(smaller) }),
        };
      });
      return attached;
    },
    takeOut(file) {
      if (!file.isOwn) void connection.client?.removeUpload(file).catch(() => {});
    },
  };
}

/** Returns the path by which the agent knows a file of the workspace, or undefined for any other file. */
function placeIn({ folder, path: named, isRemote }: Workspace, path: string): string | undefined {
  const root = [folder, named].find((one) => path.startsWith(`${one}/`));
  return root && !isRemote ? folder + path.slice(root.length) : undefined;
}
