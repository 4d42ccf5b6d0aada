import { once } from "node:events";
import { createServer } from "node:net";

/** One that the system gives to nobody by itself, for a program that takes it only later. */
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
