// Lets the engine reach the Computer Use helper through a private socket: its tools, and nothing else. The helper's
// questions to the person go to the app's window alone.
import { createHash, randomUUID } from "node:crypto";
import { once } from "node:events";
import { chmod, lstat, mkdir, rm } from "node:fs/promises";
import { createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { isRecord } from "@tidewell/base/values.ts";
import type { ComputerUseControl, ComputerUseState } from "@tidewell/types";
import { HelperConnection } from "./helper-connection.ts";

export interface ComputerUseHostOptions {
  /** The profile's folder. Each profile has a socket of its own. */
  profile: string;
  /** The helper's program. */
  executable: string;
}

export interface ComputerUseHost {
  socketPath: string;
  /** What the helpers show or ask, in the order in which they were connected. */
  state(): ComputerUseState[];
  /** Hands the person's decision to a helper. Callers make sure that it comes from the person. */
  action(value: unknown): void;
  close(): Promise<void>;
}

const MAX_CONNECTIONS = 16;
const ACTIONS = new Set<unknown>(["approve", "deny", "resume", "stop", "hide", "show"]);

export async function createComputerUseHost({
  profile,
  executable,
}: ComputerUseHostOptions): Promise<ComputerUseHost> {
  const socketPath = join(await privateFolder(profile), "host.sock");
  await rm(socketPath, { force: true });
  const connections = new Map<string, HelperConnection>();
  const server = createServer((socket) => {
    if (connections.size >= MAX_CONNECTIONS) {
      socket.destroy();
      return;
    }
    const id = randomUUID();
    connections.set(id, new HelperConnection(id, socket, executable, () => connections.delete(id)));
  });
  await once(server.listen(socketPath), "listening");
  await chmod(socketPath, 0o600);

  return {
    socketPath,
    state: () => [...connections.values()].flatMap(({ ui }) => (ui ? [ui] : [])),
    action(value) {
      if (!isControl(value)) throw new Error("Invalid Computer Use control.");
      const connection = connections.get(value.connectionId);
      if (!connection || connection.ui?.id !== value.id) {
        throw new Error("This Computer Use request has ended.");
      }
      connection.decide(value);
    },
    async close() {
      for (const connection of connections.values()) connection.close();
      await new Promise((resolve) => server.close(resolve));
    },
  };
}

function isControl(value: unknown): value is ComputerUseControl {
  if (!isRecord(value)) return false;
  const { connectionId, id, action } = value;
  return typeof connectionId === "string" && typeof id === "string" && ACTIONS.has(action);
}

/** Makes a folder that only this user can enter: another user could have put a folder or a link there first. */
async function privateFolder(profile: string): Promise<string> {
  const name = createHash("sha256").update(profile).digest("hex").slice(0, 16);
  const folder = join(tmpdir(), `tw-computer-${name}`);
  await mkdir(folder, { recursive: true, mode: 0o700 });
  const info = await lstat(folder);
  const isOurs = process.getuid === undefined || info.uid === process.getuid();
  if (!info.isDirectory() || !isOurs || (info.mode & 0o077) !== 0) {
    throw new Error("Computer Use control directory is not private.");
  }
  return folder;
}
