// Reads the changes by other programs that wait for the person.
import type { Client } from "../server/client.ts";
import type { Store } from "./state.ts";

export async function readApprovals(store: Store, client: Client | undefined): Promise<void> {
  const { isOwner, phase, approvals } = store.get();
  if (!isOwner || phase.name !== "ready" || !client || document.hidden) return;
  // Ignore a failure: the next look comes soon, and a lost server is reported elsewhere.
  const waiting = await client.approvals().catch(() => approvals);
  if (waiting.length > 0 || approvals.length > 0) store.set({ approvals: waiting });
}
