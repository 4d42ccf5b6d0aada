// One instance for each profile. The first instance listens; later ones hand over their command line and end.
import { hash, randomUUID } from "node:crypto";
import { constants } from "node:fs";
import { access, chmod, link, mkdir, realpath, rename, rm } from "node:fs/promises";
import { connect, createServer, type Server, type Socket } from "node:net";
import { dirname, join } from "node:path";
import { errorCode } from "@tidewell/base/errors.ts";
import { makeClosedFolder } from "@tidewell/base/own-files.ts";
import { isRecord, parseJsonOrNothing, textsIn } from "@tidewell/base/values.ts";

export interface Launch {
  argv: string[];
  cwd: string;
}

export interface InstanceLock {
  release(): void;
}

const ATTEMPTS = 20;
const RETRY_MS = 50;
/** After this wait, the running instance counts as told even without an answer: it is busy, and holds the profile. */
const ANSWER_MS = 5_000;
const MAX_LAUNCH_BYTES = 1024 * 1024;
/** The system cuts longer paths of sockets without an error, and two profiles would share one socket. */
const MAX_SOCKET_PATH = 100;

/** Returns undefined if another process holds the profile. That process has then been told of this start. */
export async function takeInstanceLock(
  userData: string,
  launch: Launch,
  onLaunch: (launch: Launch) => void,
): Promise<InstanceLock | undefined> {
  await makeFolder(userData);
  const path = await socketPath(await realpath(userData));
  for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
    const server = await listen(path, onLaunch);
    if (server) return { release: () => server.close() };
    const outcome = await announce(path, launch);
    if (outcome === "heard") return undefined;
    if (outcome === "nobody") await clearAway(path);
    // The other instance is just ending, and will be gone in a moment.
    else await new Promise((resolve) => setTimeout(resolve, RETRY_MS));
  }
  throw new Error(`Could not find out whether ${userData} is in use`);
}

async function makeFolder(folder: string): Promise<void> {
  try {
    await mkdir(folder, { recursive: true, mode: 0o700 });
  } catch (error) {
    // On a read-only disk Node reports ENOENT here. Asking for the folder above gives the real reason.
    if (errorCode(error) === "ENOENT") await access(await nearestFolder(folder), constants.W_OK);
    throw error;
  }
}

async function nearestFolder(path: string): Promise<string> {
  const above = dirname(path);
  const isThere = await access(above).then(
    () => true,
    () => false,
  );
  return isThere || above === path ? above : nearestFolder(above);
}

async function socketPath(folder: string): Promise<string> {
  if (process.platform === "win32") return `\\\\.\\pipe\\tidewell-${hash("sha256", folder).slice(0, 32)}`;
  const path = join(folder, "instance.sock");
  if (Buffer.byteLength(path) <= MAX_SOCKET_PATH) return path;
  const shared = `/tmp/tidewell-${process.getuid?.()}`;
  // Refuse another user's folder: anyone may write to /tmp, and that user would receive our command lines.
  if (!(await makeClosedFolder(shared))) throw new Error(`${shared} is not a private folder`);
  return join(shared, `${hash("sha256", folder).slice(0, 32)}.sock`);
}

/** Returns undefined if the path is taken, by an instance or by the socket of a killed one. */
async function listen(path: string, onLaunch: (launch: Launch) => void): Promise<Server | undefined> {
  const server = createServer((socket) => hear(socket, onLaunch));
  try {
    await new Promise<void>((resolve, reject) => {
      server.once("error", reject);
      server.listen(path, resolve);
    });
  } catch (error) {
    if (errorCode(error) === "EADDRINUSE") return undefined;
    throw error;
  }
  if (process.platform !== "win32") await chmod(path, 0o600);
  server.unref();
  return server;
}

function hear(socket: Socket, onLaunch: (launch: Launch) => void): void {
  socket.on("error", () => {});
  let text = "";
  socket.setEncoding("utf8").on("data", (part: string) => {
    text += part;
    if (text.length > MAX_LAUNCH_BYTES) socket.destroy();
    if (!text.endsWith("\n")) return;
    const launch = readLaunch(text);
    socket.end("heard");
    if (launch) onLaunch(launch);
  });
}

function readLaunch(text: string): Launch | undefined {
  const value = parseJsonOrNothing(text);
  if (!isRecord(value) || typeof value.cwd !== "string" || !Array.isArray(value.argv)) return undefined;
  return { cwd: value.cwd, argv: textsIn(value.argv) };
}

function announce(path: string, launch: Launch): Promise<"heard" | "nobody" | "leaving"> {
  return new Promise((resolve) => {
    const socket = connect(path, () => socket.write(`${JSON.stringify(launch)}\n`));
    socket.setTimeout(ANSWER_MS, () => {
      resolve("heard");
      socket.destroy();
    });
    socket.on("data", () => {
      resolve("heard");
      socket.end();
    });
    socket.on("error", (error) => resolve(errorCode(error) === "ECONNREFUSED" ? "nobody" : "leaving"));
    socket.on("close", () => resolve("leaving"));
  });
}

/**
 * Removes the socket that a killed instance has left. Another start may have done the same, and be listening there by
 * now. So the socket is first moved away, and put back if somebody answers.
 */
async function clearAway(path: string): Promise<void> {
  const aside = `${path}.${randomUUID().slice(0, 4)}`;
  try {
    await rename(path, aside);
  } catch (error) {
    if (errorCode(error) === "ENOENT") return;
    throw error;
  }
  if (await answers(aside)) await link(aside, path).catch(() => {});
  await rm(aside, { force: true });
}

function answers(path: string): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(path, () => {
      resolve(true);
      socket.destroy();
    });
    socket.on("error", () => resolve(false));
  });
}
