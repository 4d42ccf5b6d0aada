// Reads from a connection before it is handed on.
import { once } from "node:events";
import type { Socket } from "node:net";

/** Returns the next bytes. Fails when the connection ends first. */
export async function readSome(socket: Socket): Promise<Buffer> {
  for (;;) {
    const chunk: unknown = socket.read();
    if (Buffer.isBuffer(chunk)) return chunk;
    if (socket.readableEnded || socket.destroyed) throw new Error("The proxy hung up");
    await Promise.race([once(socket, "readable"), once(socket, "close")]);
  }
}
