// Gives the client token to a browser that opens the web app. On this computer, the page usually carries it. On others,
// the address that the server prints at its start gives the token once.
import { networkInterfaces } from "node:os";
import { equalSecrets, shortId } from "@tidewell/base/digests.ts";
import { envText } from "@tidewell/base/env.ts";
import { ANY_ADDRESS, loopbackServerUrl, serverUrl } from "@tidewell/base/http-url.ts";
import type { ServerConfig } from "../platform/model/types.ts";
import { isLoopbackHost } from "./bootstrap-host.ts";

export function pageCarriesToken(): boolean {
  const setting = envText("TIDEWELL_WEB_BOOTSTRAP_TOKEN")?.toLowerCase();
  return setting !== "0" && setting !== "false";
}

/** Makes a code for a server that is about to start, if its web app needs one. */
export function webSignInCode(host: string): string | undefined {
  const isNeeded = !pageCarriesToken() || !isLoopbackHost(host);
  return envText("TIDEWELL_WEB_ROOT") && isNeeded ? shortId() : undefined;
}

export function webSignInUrl({ host, port, webSignInCode }: ServerConfig): string | undefined {
  if (!webSignInCode) return undefined;
  // If the page carries the token on this computer, only other computers need the code.
  const isForOthers = pageCarriesToken() && ANY_ADDRESS.has(host);
  const url = isForOthers ? serverUrl(networkAddress() ?? host, port) : loopbackServerUrl(host, port);
  return `${url}/?code=${webSignInCode}`;
}

function networkAddress(): string | undefined {
  const addresses = Object.values(networkInterfaces()).flatMap((entries) => entries ?? []);
  return addresses.find(({ internal, family }) => !internal && family === "IPv4")?.address;
}

/** Returns true for the first request with the code, and for no other. */
export function redeemSignInCode(request: Request, config: ServerConfig): boolean {
  const given = new URL(request.url).searchParams.get("code");
  if (!given || !config.webSignInCode || !equalSecrets(given, config.webSignInCode)) return false;
  config.webSignInCode = undefined;
  return true;
}
