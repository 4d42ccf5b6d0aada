// The server asks its host about every write of a client. What the person has just done here is decided already, so
// the page answers that question itself: each of its writes goes under a name that nobody else can know.
import { ask, type ServerAddress } from "./request.ts";
import { list, record, text } from "./values.ts";

const LOOK_MS = 100;
const names = new Set<string>();

export function isOwnWrite(approval: unknown): boolean {
  return names.has(text(record(record(approval).actor).clientId));
}

/** `headers` must give the right to decide. */
export async function write(
  address: ServerAddress,
  method: string,
  path: string,
  { body, headers, limitMs }: { body?: unknown; headers: Record<string, string>; limitMs?: number },
): Promise<unknown> {
  const name = Array.from(crypto.getRandomValues(new Uint32Array(4)), (part) => part.toString(36)).join("-");
  names.add(name);
  const own = { ...headers, "X-TideWell-Client-Id": name };
  const answer = ask(address, method, path, { body, headers: own, ...(limitMs && { limitMs }) });
  let isOver = false;
  const over = answer
    .catch(() => {})
    .then(() => {
      isOver = true;
      names.delete(name);
    });
  while (!isOver) {
    await Promise.race([over, new Promise((resolve) => setTimeout(resolve, LOOK_MS))]);
    if (!isOver) await allow(address, headers, name).catch(() => {});
  }
  return answer;
}

async function allow(address: ServerAddress, headers: Record<string, string>, name: string): Promise<void> {
  const { items } = record(await ask(address, "GET", "/approvals", { headers }));
  for (const item of list(items).map(record)) {
    if (text(record(item.actor).clientId) !== name) continue;
    const path = `/approvals/${encodeURIComponent(text(item.id))}`;
    await ask(address, "POST", path, { body: { reply: "allow" }, headers });
  }
}
