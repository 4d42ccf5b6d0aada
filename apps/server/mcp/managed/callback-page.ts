// Shows a person in the browser how a sign-in at a provider has ended. After a failure, programs get the error itself.
import { ApiError, errorMessage } from "@tidewell/base/errors.ts";
import { createServerLogger } from "../../platform/log/logger.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { cleanConnectionError } from "./connection-status.ts";
import { noteRefusedSignIn } from "./sign-in.ts";

interface Visit {
  config: ServerConfig;
  request: Request;
  url: URL;
}

interface Words {
  title: string;
  text: string;
}

const AGAIN = "To try again, go back to TideWell and choose Sign in.";
const REFUSED = { title: "Not connected", text: `Access was refused at the provider. ${AGAIN}` };
const FAILED = { title: "Not connected", text: `The sign-in could not be completed. ${AGAIN}` };

/** Explanations by the code of the error. */
const WORDS: Record<string, Words> = {
  managed_mcp_oauth_callback_invalid: {
    title: "Nothing to connect",
    text: `This address did not come from the provider that TideWell has asked. ${AGAIN}`,
  },
  managed_mcp_oauth_state_invalid: {
    title: "This sign-in has ended",
    text: `It has expired, was completed already, or belongs to another start of TideWell. ${AGAIN}`,
  },
  managed_mcp_not_found: {
    title: "This connection is gone",
    text: "It was removed while you signed in. To have it again, add it anew in TideWell.",
  },
  managed_mcp_connection_failed: {
    title: "Not connected",
    text: `You have signed in, but the server did not answer as it should. ${AGAIN}`,
  },
};

/** Wraps the handler of the address to which providers send people back. */
export function speakingToPeople<V extends Visit>(
  complete: (visit: V) => Promise<Response>,
): (visit: V) => Promise<Response> {
  return async (visit) => {
    const { config, request, url } = visit;
    const refusal = url.searchParams.get("error");
    if (refusal) await noteRefusedSignIn(config, url.searchParams.get("state") ?? "", refusal);
    try {
      return await complete(visit);
    } catch (error) {
      if (!request.headers.get("accept")?.includes("text/html")) throw error;
      if (error instanceof ApiError) {
        return page(error.status, refusal ? REFUSED : (WORDS[error.code] ?? FAILED));
      }
      // Show a plain page for any other failure, as the error itself doesn't help a person in a browser.
      createServerLogger(config).log("error", "The sign-in to an MCP server failed.", {
        "error.message": cleanConnectionError(errorMessage(error)),
      });
      return page(502, FAILED);
    }
  };
}

/** Shows that the connection works. The name needs no escapes, as it only has letters, digits, "_" and "-". */
export function connectedPage(name: string): Response {
  const text = `${name} is ready in TideWell. You can close this window.`;
  return page(200, { title: "Connected", text }, "<script>setTimeout(() => window.close(), 1200)</script>\n");
}

function page(status: number, { title, text }: Words, script = ""): Response {
  const html = `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<title>${title}</title>
<style>body { font: 16px system-ui, sans-serif; max-width: 560px; margin: 4rem auto; padding: 0 1rem }</style>
<h1>${title}</h1>
<p>${text}</p>
${script}</html>
`;
  const headers = { "content-type": "text/html; charset=utf-8", "cache-control": "no-store" };
  return new Response(html, { status, headers });
}
