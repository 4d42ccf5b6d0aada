// How a browser that opens the web app gets the client token: as a rule with the page, or once for the address that
// the start prints.

import { equalSecrets, shortId } from "@tidewell/base/digests.ts";
import { envText } from "@tidewell/base/env.ts";
import { loopbackServerUrl } from "@tidewell/base/http-url.ts";
import type { ServerConfig } from "../platform/model/types.ts";

export function pageCarriesToken(): boolean {
  const setting = envText("TIDEWELL_WEB_BOOTSTRAP_TOKEN")?.toLowerCase();
  return setting !== "0" && setting !== "false";
}

/** For a server that is about to start. */
export function webSignInCode(): string | undefined {
  return envText("TIDEWELL_WEB_ROOT") && !pageCarriesToken() ? shortId() : undefined;
}

export function webSignInUrl({ host, port, webSignInCode }: ServerConfig): string | undefined {
  return webSignInCode && `${loopbackServerUrl(host, port)}/?code=${webSignInCode}`;
}

/** True for the first request with the code, and for no other. */
export function redeemSignInCode(request: Request, config: ServerConfig): boolean {
  const given = new URL(request.url).searchParams.get("code");
  if (!given || !config.webSignInCode || !equalSecrets(given, config.webSignInCode)) return false;
  config.webSignInCode = undefined;
  return true;
}
