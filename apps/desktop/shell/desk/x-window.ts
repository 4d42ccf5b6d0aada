// Ties a dialog of another program to the app's window on an X display: loose, it could end up behind the window, and the
// app would seem to hang.
import { readFile } from "node:fs/promises";
import { connect, type Socket } from "node:net";
import { homedir } from "node:os";
import { join } from "node:path";
import { sleep, withDeadline } from "@tidewell/base/deadline.ts";

/** On a busy computer both windows take their time. What shows up later stays loose. */
const LIMIT_MS = 120_000;
const LOOK_AGAIN_MS = 50;
const COOKIE = "MIT-MAGIC-COOKIE-1";

const CHANGE_PROPERTY = 18;
const INTERN_ATOM = 16;
const GET_PROPERTY = 20;
/** Names that every display knows by number. */
const WINDOW = 33;
const WM_TRANSIENT_FOR = 68;

/** Both are processes. Where it can't be done, the dialog is there all the same. */
export async function tieWindow(
  dialog: number,
  owner: () => number | undefined,
  env = process.env,
): Promise<void> {
  const display = /^(?:unix)?:(\d+)/.exec(env.DISPLAY ?? "")?.[1];
  if (display === undefined) return;
  const socket = connect(`/tmp/.X11-unix/X${display}`);
  // Whoever reads from it hears of the failure.
  socket.on("error", () => {});
  try {
    await withDeadline(LIMIT_MS, async (signal) => {
      const windowOf = await searcher(socket, await cookieOf(display, env));
      for (;;) {
        const child = await windowOf(dialog);
        const parent = await windowOf(owner());
        if (child !== undefined && parent !== undefined) return socket.end(changeOwner(child, parent));
        if (!isRunning(dialog)) return socket.end();
        await sleep(LOOK_AGAIN_MS, signal);
      }
    });
  } catch {
    socket.destroy();
  }
}

function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}

/** Answers the topmost window of a process. */
async function searcher(
  socket: Socket,
  cookie: Buffer,
): Promise<(pid: number | undefined) => Promise<number | undefined>> {
  const read = reader(socket);
  socket.write(greeting(cookie));
  const head = await read(8);
  const setup = await read(head.readUInt16LE(6) * 4);
  if (head[0] !== 1) throw new Error("The display refuses the connection");
  // The first screen follows the vendor's name and the formats of pictures.
  const root = setup.readUInt32LE(32 + padded(setup.readUInt16LE(16)) + 8 * (setup[21] ?? 0));

  const ask = async (request: Buffer) => {
    socket.write(request);
    const answer = await read(32);
    return { answer, rest: answer[0] === 1 ? await read(answer.readUInt32LE(4) * 4) : Buffer.alloc(0) };
  };
  const atom = async (name: string) => (await ask(internAtom(name))).answer.readUInt32LE(8);
  const numbers = async (window: number, property: number) => {
    const { rest } = await ask(getProperty(window, property));
    return Array.from({ length: rest.length / 4 }, (_, index) => rest.readUInt32LE(index * 4));
  };
  const stacking = await atom("_NET_CLIENT_LIST_STACKING");
  const process = await atom("_NET_WM_PID");
  return async (pid) => {
    if (pid === undefined) return undefined;
    for (const window of (await numbers(root, stacking)).reverse())
      if ((await numbers(window, process))[0] === pid) return window;
    return undefined;
  };
}

function reader(socket: Socket): (length: number) => Promise<Buffer> {
  const parts = socket.iterator({ destroyOnReturn: false });
  let rest = Buffer.alloc(0);
  return async (length) => {
    while (rest.length < length) {
      const { value, done } = await parts.next();
      if (done) throw new Error("The display has closed the connection");
      rest = Buffer.concat([rest, value]);
    }
    const read = rest.subarray(0, length);
    rest = rest.subarray(length);
    return read;
  };
}

function greeting(cookie: Buffer): Buffer {
  const name = cookie.length > 0 ? COOKIE : "";
  const message = Buffer.alloc(12 + padded(name.length) + padded(cookie.length));
  message.write("l");
  message.writeUInt16LE(11, 2);
  message.writeUInt16LE(name.length, 6);
  message.writeUInt16LE(cookie.length, 8);
  message.write(name, 12);
  cookie.copy(message, 12 + padded(name.length));
  return message;
}

function internAtom(name: string): Buffer {
  const request = Buffer.alloc(8 + padded(name.length));
  request[0] = INTERN_ATOM;
  request.writeUInt16LE(request.length / 4, 2);
  request.writeUInt16LE(name.length, 4);
  request.write(name, 8);
  return request;
}

function getProperty(window: number, property: number): Buffer {
  const request = Buffer.alloc(24);
  request[0] = GET_PROPERTY;
  request.writeUInt16LE(6, 2);
  request.writeUInt32LE(window, 4);
  request.writeUInt32LE(property, 8);
  request.writeUInt32LE(1024, 20);
  return request;
}

function changeOwner(window: number, owner: number): Buffer {
  const request = Buffer.alloc(28);
  request[0] = CHANGE_PROPERTY;
  request.writeUInt16LE(7, 2);
  request.writeUInt32LE(window, 4);
  request.writeUInt32LE(WM_TRANSIENT_FOR, 8);
  request.writeUInt32LE(WINDOW, 12);
  request[16] = 32;
  request.writeUInt32LE(1, 20);
  request.writeUInt32LE(owner, 24);
  return request;
}

/** The key to the display. Each record: family, address, display, name and value, with their lengths. */
async function cookieOf(display: string, env: NodeJS.ProcessEnv): Promise<Buffer> {
  const file = await readFile(env.XAUTHORITY || join(env.HOME || homedir(), ".Xauthority")).catch(() =>
    Buffer.alloc(0),
  );
  for (let at = 0; at + 2 < file.length; ) {
    at += 2;
    const fields = Array.from({ length: 4 }, () => {
      const length = file.readUInt16BE(at);
      at += 2 + length;
      return file.subarray(at - length, at);
    });
    const [, number, name, value] = fields;
    const isOfDisplay = number?.length === 0 || number?.toString() === display;
    if (isOfDisplay && name?.toString() === COOKIE && value) return value;
  }
  return Buffer.alloc(0);
}

function padded(length: number): number {
  return Math.ceil(length / 4) * 4;
}
