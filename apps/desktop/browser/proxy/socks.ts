// The greeting of a SOCKS 5 proxy (RFC 1928), with a name and password (RFC 1929).
import type { Socket } from "node:net";
import { readSome } from "./read-some.ts";

const VERSION = 5;
const NO_LOGIN = 0;
const PASSWORD = 2;

/** Asks the proxy for a connection. Afterwards, the socket leads to the host. */
export async function greetSocks(
  socket: Socket,
  credentials: { username: string; password: string } | undefined,
  host: string,
  port: number,
): Promise<void> {
  const read = byteReader(socket);
  socket.write(Buffer.from([VERSION, 2, NO_LOGIN, PASSWORD]));
  const [, method] = await read(2);
  if (method === PASSWORD) {
    const { username = "", password = "" } = credentials ?? {};
    socket.write(Buffer.concat([Buffer.from([1]), counted(username), counted(password)]));
    const [, refusal] = await read(2);
    if (refusal !== 0) throw new Error("The proxy refused the login");
  } else if (method !== NO_LOGIN) throw new Error("The proxy wants another kind of login");

  const CONNECT_TO_NAME = [VERSION, 1, 0, 3];
  socket.write(
    Buffer.concat([Buffer.from(CONNECT_TO_NAME), counted(host), Buffer.from([port >> 8, port & 255])]),
  );
  const [, failure, , kind] = await read(4);
  if (failure !== 0) throw new Error("The proxy could not reach the host");
  // Skip the proxy's own address, of which only the length matters.
  const length = kind === 1 ? 4 : kind === 4 ? 16 : ((await read(1))[0] ?? 0);
  await read(length + 2);
}

function counted(text: string): Buffer {
  const bytes = Buffer.from(text);
  if (bytes.length > 255) throw new Error("Too long for the proxy");
  return Buffer.concat([Buffer.from([bytes.length]), bytes]);
}

/** Reads exactly `count` bytes, and leaves the rest in the socket. */
function byteReader(socket: Socket): (count: number) => Promise<Buffer> {
  return async (count) => {
    let bytes = Buffer.alloc(0);
    while (bytes.length < count) bytes = Buffer.concat([bytes, await readSome(socket)]);
    if (bytes.length > count) socket.unshift(bytes.subarray(count));
    return bytes.subarray(0, count);
  };
}
