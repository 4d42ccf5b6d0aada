// What the settings ask of the local server. Some of it only the host may do: without the host's token such a request
// fails before it is sent, and the person is asked for the token, which is kept for as long as the page lives.
import { write } from "./own-writes.ts";
import { ask, Refusal, type RequestOptions, type ServerAddress } from "./request.ts";
import { record } from "./values.ts";

/** Fails what needs the host's token while there is none, or a wrong one. */
export class HostTokenMissing extends Error {
  readonly wasRefused: boolean;

  constructor(wasRefused: boolean) {
    super("This needs the host token of the server.");
    this.wasRefused = wasRefused;
  }
}

/** What the engine has read when it began with a workspace. The first three hold in all of them. */
const READ_ONCE =
  /^(\/workspace\/[^/]+)\/(?:(authorized-folders|plugins|disabled-providers)|cloud-plugins|claude-plugins)(?:\/|$)/;

export interface SettingsClient {
  read(path: string): Promise<unknown>;
  /** A request that changes nothing, but carries something. */
  ask(method: string, path: string, body?: unknown): Promise<unknown>;
  /** A request that changes something. The person has asked for it, so nobody else is asked. */
  change(
    method: string,
    path: string,
    body?: unknown,
    options?: Pick<RequestOptions, "limitMs">,
  ): Promise<unknown>;
  /** What the host alone may do. */
  asHost(method: string, path: string, body?: unknown): Promise<unknown>;
  useHostToken(token: string): void;
}

/** `address` is the server as it is at the moment; `isOwner` says whether its token may decide on writes. */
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
  /** A wrong token is asked for again, not repeated. */
  const checked = async (request: Promise<unknown>) => {
    const used = typedToken;
    try {
      return await request;
    } catch (error) {
      const isRefused = error instanceof Refusal && error.status === 401;
      // The answer may be late, and a better one typed meanwhile.
      if (!isRefused || typedToken !== used) throw error;
      typedToken = "";
      throw new HostTokenMissing(true);
    }
  };
  /** The engine finishes what it is at; nobody waits for it. */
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
      // Where everything is allowed nobody has to be the host.
      const isFree = isOwner() || (await asksNobody(current()));
      const headers = isFree ? {} : hostHeaders();
      // With a wrong token the write would not be refused, but wait for the host.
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

async function asksNobody(address: ServerAddress): Promise<boolean> {
  const { approvals } = record(await ask(address, "GET", "/capabilities"));
  return record(approvals).mode === "auto";
}
