// The settings' client of the local server. Only the host may make some requests. Without the host's token these fail
// before they are sent, and the person is asked for the token, which is kept as long as the page lives.
import { write } from "./own-writes.ts";
import { ask, Refusal, type RequestOptions, type ServerAddress } from "./request.ts";
import { record } from "./values.ts";

/** Thrown if a request needs the host's token and there is none, or a wrong one. */
export class HostTokenMissing extends Error {
  readonly wasRefused: boolean;

  constructor(wasRefused: boolean) {
    super("This needs the host token of the server.");
    this.wasRefused = wasRefused;
  }
}

/**
 * Matches the routes of settings that the engine reads only once, when it begins with a workspace. Those in the second
 * group hold in all workspaces.
 */
const READ_ONCE =
  /^(\/workspace\/[^/]+)\/(?:(authorized-folders|plugins|disabled-providers)|cloud-plugins|claude-plugins)(?:\/|$)/;

export interface SettingsClient {
  read(path: string): Promise<unknown>;
  /** Sends a request with a body that changes nothing. */
  ask(method: string, path: string, body?: unknown): Promise<unknown>;
  /** Sends a request that changes something. The person has asked for it, so nobody is asked again. */
  change(
    method: string,
    path: string,
    body?: unknown,
    options?: Pick<RequestOptions, "limitMs">,
  ): Promise<unknown>;
  /** Sends a request that only the host may make. */
  asHost(method: string, path: string, body?: unknown): Promise<unknown>;
  useHostToken(token: string): void;
}

/**
 * Makes the client. `address` returns the server's present address, and `isOwner` tells whether its token may decide on
 * writes.
 */
export function createSettingsClient(
  address: () => ServerAddress | undefined,
  isOwner: () => boolean,
): SettingsClient {
  let typedToken = "";
  const current = () => {
    const found = address();
    if (!found) throw new Error("The local server isn't running.");
    return found;
  };
  const hostHeaders = () => {
    const token = typedToken || current().hostToken;
    if (!token) throw new HostTokenMissing(false);
    return { "X-TideWell-Host-Token": token };
  };
  /** Forgets a token that was refused, so that the person is asked for another. */
  const checked = async (request: Promise<unknown>) => {
    const used = typedToken;
    try {
      return await request;
    } catch (error) {
      const isRefused = error instanceof Refusal && error.status === 401;
      // The refusal may come late, when a better token has been typed already.
      if (!isRefused || typedToken !== used) throw error;
      typedToken = "";
      throw new HostTokenMissing(true);
    }
  };
  /** Asks for a reload of the engine. The engine finishes its work first, so nobody waits for the reload. */
  const haveReadAgain = (path: string, change: unknown) => {
    const [, base, forAll] = READ_ONCE.exec(path) ?? [];
    if (!base || record(change).dryRun === true) return;
    const body = { allWorkspaces: forAll !== undefined };
    ask(current(), "POST", `${base}/engine/reload`, { body }).catch(() => {});
  };
  return {
    read: async (path) => ask(current(), "GET", path),
    ask: async (method, path, body) => ask(current(), method, path, { body }),
    async change(method, path, body, options) {
      // No host's token is needed if the server allows every write.
      const isFree = isOwner() || (await allowsEveryWrite(current()));
      const headers = isFree ? {} : hostHeaders();
      // Check the token first: with a wrong one, the write would not be refused, but wait for the host.
      if (!isFree) await checked(ask(current(), "GET", "/approvals", { headers }));
      const answer = await write(current(), method, path, { body, headers, ...options });
      haveReadAgain(path, body);
      return answer;
    },
    asHost: async (method, path, body) =>
      checked(ask(current(), method, path, { body, headers: hostHeaders() })),
    useHostToken(token) {
      typedToken = token;
    },
  };
}

async function allowsEveryWrite(address: ServerAddress): Promise<boolean> {
  const { approvals } = record(await ask(address, "GET", "/capabilities"));
  return record(approvals).mode === "auto";
}
