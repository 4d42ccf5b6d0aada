// Signs in to an MCP server. The engine itself opens the browser, and waits for the browser to return.
import { spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { createServer } from "node:http";
import { asRecord } from "./records.mjs";
import { within } from "./within.mjs";

const RETURN_MS = 300_000;

/**
 * Runs the sign-in with `auth` of the SDK. The real engine listens on one fixed port. Here any port will do, as tests
 * run side by side.
 */
export async function signInWithBrowser(auth, provider, serverUrl) {
  const server = createServer();
  await once(server.listen(0, "127.0.0.1"), "listening");
  try {
    const redirectUrl = `http://127.0.0.1:${Object(server.address()).port}/mcp/oauth/callback`;
    const browsing = {
      ...provider,
      redirectUrl,
      clientMetadata: { ...provider.clientMetadata, redirect_uris: [redirectUrl] },
      state: randomUUID,
      tokens: () => undefined,
      redirectToAuthorization: ({ href }) =>
        void spawn("xdg-open", [href], { stdio: "ignore" }).on("error", () => {}),
    };
    await auth(browsing, { serverUrl });
    const [request, response] = await within(RETURN_MS, once(server, "request"));
    response.end("You can close this window.");
    const authorizationCode = new URL(request.url, redirectUrl).searchParams.get("code");
    if (!authorizationCode) throw new Error("The sign-in was refused");
    await auth(browsing, { serverUrl, authorizationCode });
  } finally {
    server.close();
  }
}

/** Makes the SDK's provider for a stored sign-in, which counts only for its own address. */
export function signInOf(store, name, { url, oauth }) {
  const read = () => {
    const stored = store.record("mcp-auth", name);
    return stored?.url === url ? stored : {};
  };
  const save = (change) => store.saveRecord("mcp-auth", name, { ...read(), url, ...change });
  const {
    clientId,
    client_id = clientId,
    clientSecret,
    client_secret = clientSecret,
    scope,
  } = asRecord(oauth);
  return {
    redirectUrl: "http://127.0.0.1/mcp/oauth/callback",
    clientMetadata: { client_name: "Development engine", redirect_uris: [], scope },
    clientInformation: () => (client_id ? { client_id, client_secret } : read().client),
    saveClientInformation: (client) => save({ client }),
    tokens: () => read().tokens,
    saveTokens: (tokens) => save({ tokens }),
    codeVerifier: () => read().verifier,
    saveCodeVerifier: (verifier) => save({ verifier }),
    redirectToAuthorization: () => {},
  };
}
