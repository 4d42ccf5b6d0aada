// Puts attached files where the agent can read them.
import type { AttachedFile } from "../server/client.ts";
import { fileUrl } from "../server/values.ts";
import type { Attempt } from "./attempt.ts";
import type { Connection } from "./connection.ts";
import { likenessOf } from "./likeness.ts";
import { addressHolding, smallerPicture } from "./smaller-picture.ts";
import type { Store } from "./state.ts";

export interface Inbox {
  /** Stores a file. If that fails, tells the person and returns undefined. */
  put(file: File): Promise<AttachedFile | undefined>;
  takeOut(file: AttachedFile): void;
}

export function createInbox(store: Store, connection: Pick<Connection, "client">, attempt: Attempt): Inbox {
  return {
    async put(file) {
      let attached: AttachedFile | undefined;
      await attempt(async () => {
        const { workspaceId, workspaces } = store.get();
        const folder = workspaces.find(({ id }) => id === workspaceId)?.folder;
        if (!connection.client) throw new Error("The engine isn't ready yet.");
        const shrinking = smallerPicture(file);
        const [path, smaller, likeness] = await Promise.all([
          connection.client.upload(workspaceId, file),
          shrinking,
          // Drawn from the smaller picture, as reading a photograph takes most of the time.
          shrinking.then((small) => likenessOf(small ?? file)),
        ]);
        attached = {
          name: file.name,
          type: file.type || "application/octet-stream",
          url: fileUrl(`${folder}/.opencode/tidewell/inbox/${path}`),
          workspaceId,
          ...likeness,
          ...(smaller && { smaller: () => addressHolding(smaller) }),
        };
      });
      return attached;
    },
    takeOut: (file) => void connection.client?.removeUpload(file).catch(() => {}),
  };
}
