// Lets people try the import without their own browser: with profiles made for the purpose, and a site that tells who
// is signed in.
import { once } from "node:events";
import { lstat } from "node:fs/promises";
import { createServer, type Server } from "node:http";
import { tmpdir } from "node:os";
import { basename, dirname, resolve } from "node:path";
import { liesWithin, realTarget } from "@tidewell/base/contain.ts";
import { ensureDir } from "@tidewell/base/own-files.ts";
import { ifMissing } from "@tidewell/base/read-file.ts";
import { asText, ensurePlainObject, nonBlank } from "@tidewell/base/values.ts";
import { type FirefoxStoreCookie, writeFirefoxStore } from "@tidewell/browser-logins/files";
import { type LoginSources, type PublicSource, publicSource } from "./sources.ts";

/** Value of the `sid` cookie after the person has signed in again. */
export const REFRESHED_SID = "refreshed";

export class LoginEvaluation {
  readonly #sources: LoginSources;
  #witness: Promise<Server> | undefined;

  constructor(sources: LoginSources) {
    this.#sources = sources;
  }

  /** Writes a profile, only in a temporary folder: a person's own profile is never written. */
  async writeTestStore({ path, cookies }: { path?: unknown; cookies?: unknown }): Promise<PublicSource> {
    const given = nonBlank(path);
    if (!given) throw new Error("A file path is required.");
    // Resolve links before anything is made there.
    const folder = await realTarget(dirname(resolve(given)));
    const allowed = process.platform === "win32" ? [tmpdir()] : [tmpdir(), "/tmp"];
    const roots = await Promise.all(allowed.map((root) => realTarget(root)));
    if (!roots.some((root) => liesWithin(root, folder))) {
      throw new Error("Eval browser login stores must stay inside a temporary directory.");
    }
    await ensureDir(folder);
    const file = resolve(folder, basename(given));
    if ((await lstat(file).catch(ifMissing))?.isSymbolicLink()) {
      throw new Error("Eval browser login stores cannot be symbolic links.");
    }
    writeFirefoxStore(file, Array.isArray(cookies) ? cookies.map(storeCookieOf) : []);
    const profile = basename(folder);
    const source = { id: `firefox:${profile}`, browser: "firefox", label: "Firefox", profile, path: file };
    this.#sources.add(source);
    return publicSource(source);
  }

  async testWitnessUrl(): Promise<string> {
    this.#witness ??= startWitness();
    const address = (await this.#witness).address();
    if (address && typeof address === "object") return `http://127.0.0.1:${address.port}`;
    this.close();
    throw new Error("The browser login witness did not bind a port.");
  }

  close(): void {
    void this.#witness?.then((server) => {
      server.closeAllConnections();
      server.close();
    });
    this.#witness = undefined;
  }
}

function storeCookieOf(given: unknown): FirefoxStoreCookie {
  const { name, value, host, path, expiresAt, lastAccessedAt, secure, httpOnly, sameSite } =
    ensurePlainObject(given);
  return {
    name: asText(name),
    value: asText(value),
    host: asText(host),
    path: nonBlank(path),
    expiresAt: Number(expiresAt ?? 0),
    lastAccessedAt: Number(lastAccessedAt ?? 0),
    secure: Boolean(secure),
    httpOnly: Boolean(httpOnly),
    sameSite: Number(sameSite ?? 0),
  };
}

async function startWitness(): Promise<Server> {
  const server = createServer(({ headers }, response) => {
    const [, sid] = /(?:^|; )sid=([^;]*)/.exec(headers.cookie ?? "") ?? [];
    const [state, text] =
      sid === undefined
        ? ["signed-out", "Signed out"]
        : sid === REFRESHED_SID
          ? ["signed-in-v2", "Signed in · refreshed"]
          : ["signed-in-v1", "Signed in"];
    response.writeHead(200, { "cache-control": "no-store", "content-type": "text/html; charset=utf-8" });
    response.end(
      `<!doctype html><title>login witness</title><body data-login-state="${state}">${text}</body>`,
    );
  });
  server.listen(0, "127.0.0.1");
  await once(server, "listening");
  return server.unref();
}
