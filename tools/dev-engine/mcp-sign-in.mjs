// The sign-in to an MCP server: the engine opens the browser itself, and waits for its return.
import { spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { createServer } from "node:http";
import { asRecord } from "./records.mjs";
import { within } from "./within.mjs";

const RETURN_MS = 300_000;

/** `auth` is the SDK's. The real engine listens on one fixed port; tests run side by side, so here any will do. */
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

/** The SDK's view of one stored sign-in. It counts only for the address that it was made for. */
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
