// Changes windows of other programs on an X display. A dialog is tied to the app's window: otherwise it could end up
// behind that window, and the app would seem to hang. A window of Chromium gets its title before its page has one.
import { readFile } from "node:fs/promises";
import { connect, type Socket } from "node:net";
import { homedir } from "node:os";
import { join } from "node:path";
import { sleep, withDeadline } from "@tidewell/base/deadline.ts";

/** Long, as windows take their time on a busy computer. A window that comes even later is left as it is. */
const LIMIT_MS = 120_000;
const LOOK_AGAIN_MS = 50;
/** Matches a file's name. Any other text is a title, such as the name that an organisation has given the app. */
const FILE_NAME = /^\w+\.html(?:\?|$)/;
/** How long to watch the window. After that, the app's page has replaced the one with which the window opens. */
const REST_MS = 10_000;
const COOKIE = "MIT-MAGIC-COOKIE-1";

const CHANGE_ATTRIBUTES = 2;
const INTERN_ATOM = 16;
const CHANGE_PROPERTY = 18;
const GET_PROPERTY = 20;
/** Codes of the display's messages: two kinds of answers, then two kinds of events. */
const [FAILED, ANSWERED, CREATED, CHANGED] = [0, 1, 16, 28];
/** Code of the attribute that selects events, and the events for new windows and changed properties. */
const EVENT_MASK = 0x800;
const [NEW_WINDOWS, NEW_PROPERTIES] = [0x80000, 0x400000];
/** Atoms with fixed numbers, which need not be asked for. */
const WINDOW = 33;
const WM_NAME = 39;
const WM_TRANSIENT_FOR = 68;

interface Display {
  socket: Socket;
  read(length: number): Promise<Buffer>;
  /** The root window, which contains all others. */
  root: number;
}

/** Ties a dialog to a window. Both are given by their process. If this fails, the dialog is only not tied. */
export function tieWindow(dialog: number, owner: () => number | undefined, env = process.env): Promise<void> {
  return withDisplay(env, async (display, signal) => {
    const windowOf = await searcher(display);
    for (;;) {
      const child = await windowOf(dialog);
      const parent = await windowOf(owner());
      if (child !== undefined && parent !== undefined) {
        const value = Buffer.alloc(4);
        value.writeUInt32LE(parent);
        return void display.socket.write(changeProperty(child, WM_TRANSIENT_FOR, WINDOW, value));
      }
      if (!isRunning(dialog)) return;
      await sleep(LOOK_AGAIN_MS, signal);
    }
  });
}

/**
 * Names the next window that Chromium opens with the page at `path`. Until a page has a title, its window bears the
 * file's name. Chromium sets two names, `WM_NAME` and the newer `_NET_WM_NAME`. Only the newer one is changed, as
 * desktops show that. The older one keeps telling what Chromium has set.
 */
export function nameWindow(path: string, title: string, restMs = REST_MS, env = process.env): Promise<void> {
  return withDisplay(env, async (display) => {
    const { socket, read, root } = display;
    const newer = await atom(display, "_NET_WM_NAME");
    const iconName = await atom(display, "_NET_WM_ICON_NAME");
    const text = await atom(display, "UTF8_STRING");
    const asked: { window: number; property: number }[] = [];
    const askName = (window: number, property: number) => {
      asked.push({ window, property });
      socket.write(getProperty(window, property));
    };
    const rename = (window: number, name: string) => {
      for (const one of [newer, iconName]) socket.write(changeProperty(window, one, text, Buffer.from(name)));
    };
    let own: number | undefined;
    socket.write(hearOf(root, NEW_WINDOWS));
    for (;;) {
      const told = await read(32);
      const kind = (told[0] ?? 0) & 0x7f;
      if (kind === CREATED) {
        const window = told.readUInt32LE(8);
        socket.write(hearOf(window, NEW_PROPERTIES));
        askName(window, WM_NAME);
      } else if (kind === CHANGED) {
        const property = told.readUInt32LE(8);
        if (property === WM_NAME || property === newer) askName(told.readUInt32LE(4), property);
      } else if (kind === FAILED && told[10] === GET_PROPERTY) {
        asked.shift();
      } else if (kind === ANSWERED) {
        const value = await read(told.readUInt32LE(4) * 4);
        const name = value.toString("utf8", 0, told.readUInt32LE(16));
        const { window, property } = asked.shift() ?? {};
        if (name.includes(path)) own ??= window;
        if (own === undefined || window !== own) continue;
        const isFile = name.includes(path) || FILE_NAME.test(name);
        if (property === newer) {
          if (isFile) rename(own, title);
        } else if (isFile) {
          askName(own, newer);
        } else if (name) {
          // Chromium has set the real title. Write it again, as our name may just have replaced it.
          rename(own, name);
          setTimeout(() => socket.destroy(), restMs);
        }
      }
    }
  });
}

async function withDisplay(
  env: NodeJS.ProcessEnv,
  work: (display: Display, signal: AbortSignal) => Promise<void>,
): Promise<void> {
  const number = /^(?:unix)?:(\d+)/.exec(env.DISPLAY ?? "")?.[1];
  if (number === undefined) return;
  const socket = connect(`/tmp/.X11-unix/X${number}`);
  // Ignored here: the next read fails with the same error.
  socket.on("error", () => {});
  try {
    await withDeadline(LIMIT_MS, async (signal) => {
      const read = reader(socket);
      socket.write(greeting(await cookieOf(number, env)));
      const head = await read(8);
      const setup = await read(head.readUInt16LE(6) * 4);
      if (head[0] !== 1) throw new Error("The display refuses the connection");
      // The description of the first screen follows the vendor's name and the formats of pictures.
      const root = setup.readUInt32LE(32 + padded(setup.readUInt16LE(16)) + 8 * (setup[21] ?? 0));
      await work({ socket, read, root }, signal);
    });
    socket.end();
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

/** Returns a function that finds the topmost window of a process. */
async function searcher(display: Display): Promise<(pid: number | undefined) => Promise<number | undefined>> {
  const numbers = async (window: number, property: number) => {
    const { rest } = await ask(display, getProperty(window, property));
    return Array.from({ length: rest.length / 4 }, (_, index) => rest.readUInt32LE(index * 4));
  };
  const stacking = await atom(display, "_NET_CLIENT_LIST_STACKING");
  const process = await atom(display, "_NET_WM_PID");
  return async (pid) => {
    if (pid === undefined) return undefined;
    for (const window of (await numbers(display.root, stacking)).reverse())
      if ((await numbers(window, process))[0] === pid) return window;
    return undefined;
  };
}

async function ask({ socket, read }: Display, request: Buffer) {
  socket.write(request);
  const answer = await read(32);
  return { answer, rest: answer[0] === ANSWERED ? await read(answer.readUInt32LE(4) * 4) : Buffer.alloc(0) };
}

async function atom(display: Display, name: string): Promise<number> {
  return (await ask(display, internAtom(name))).answer.readUInt32LE(8);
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

function changeProperty(window: number, property: number, type: number, value: Buffer): Buffer {
  const request = Buffer.alloc(24 + padded(value.length));
  const bits = type === WINDOW ? 32 : 8;
  request[0] = CHANGE_PROPERTY;
  request.writeUInt16LE(request.length / 4, 2);
  request.writeUInt32LE(window, 4);
  request.writeUInt32LE(property, 8);
  request.writeUInt32LE(type, 12);
  request[16] = bits;
  request.writeUInt32LE((value.length * 8) / bits, 20);
  value.copy(request, 24);
  return request;
}

function hearOf(window: number, events: number): Buffer {
  const request = Buffer.alloc(16);
  request[0] = CHANGE_ATTRIBUTES;
  request.writeUInt16LE(4, 2);
  request.writeUInt32LE(window, 4);
  request.writeUInt32LE(EVENT_MASK, 8);
  request.writeUInt32LE(events, 12);
  return request;
}

/**
 * Reads the key to the display from the X authority file. Each record holds family, address, display, name and value,
 * with their lengths.
 */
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
