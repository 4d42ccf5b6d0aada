import { once } from "node:events";
import { createServer } from "node:net";

/** Finds a free port for a program that takes it only later. The system itself gives none of this range to others. */
export async function freePort(): Promise<number> {
  const port = 10_000 + Math.floor(Math.random() * 20_000);
  const listener = createServer().listen(port, "127.0.0.1");
  const isFree = await once(listener, "listening").then(
    () => true,
    () => false,
  );
  listener.close();
  return isFree ? port : freePort();
}
