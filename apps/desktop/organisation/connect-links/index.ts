// Connect links, with which an organisation sets up this machine. Every decision starts from the raw text of the link,
// so that nothing depends on what the page makes of it.

import { externalFetch, type Transport } from "@tidewell/base/transports.ts";
import type { ConnectLinkAcceptResult, ConnectLinkClaims, ConnectLinkOffer } from "@tidewell/types";
import type { WorkspaceStore } from "../../app/components.ts";
import { type ApplyBrandIcon, persistConnectLinkBranding } from "./branding.ts";
import { refusal } from "./claims.ts";
import { resolveConnectExchangeUrl } from "./exchange-link.ts";
import { extractConnectExchange } from "./link.ts";
import type { ConnectLinkReplayGuard } from "./replay-guard.ts";
import { shownAddresses } from "./shown-addresses.ts";
import {
  type ConnectLinkPublicKeys,
  resolveConnectLinkPublicKeys,
  verifyConnectLinkUrl,
} from "./signed-link.ts";

export { type ApplyBrandIcon, applyDesktopBootstrapBrandIcon } from "./branding.ts";
export { createConnectLinkReplayGuard } from "./replay-guard.ts";

export interface ConnectLinkOptions {
  store: Pick<WorkspaceStore, "linkOrganization">;
  replayGuard: ConnectLinkReplayGuard;
  applyBrandIcon: ApplyBrandIcon;
  /** Accepts control planes of this computer without https. */
  isDevMode: boolean;
  fetcher?: Transport;
  publicKeys?: ConnectLinkPublicKeys;
}

export interface ConnectLinks {
  /** Reads the link's offer. Changes nothing, neither here nor at the organisation. */
  connectLinkVerify(rawUrl: string): Promise<ConnectLinkOffer>;
  /** Applies the link. Call this after the person has agreed. */
  connectLinkAccept(rawUrl: string): Promise<ConnectLinkAcceptResult>;
}

const REPLAYED = refusal("replayed", "This connect link was already used on this machine.");
const CHANGED = refusal("malformed_claims", "The connect link says something else than before.");

export function createConnectLinks(options: ConnectLinkOptions): ConnectLinks {
  const { store, replayGuard, isDevMode, fetcher = externalFetch } = options;
  const publicKeys = options.publicKeys ?? resolveConnectLinkPublicKeys();
  const allowInsecureLoopback = isDevMode;
  const resolve = async (rawUrl: string, mode: "preview" | "exchange") =>
    extractConnectExchange(rawUrl)
      ? resolveConnectExchangeUrl(rawUrl, { mode, fetcher, allowInsecureLoopback })
      : verifyConnectLinkUrl(rawUrl, { publicKeys, allowInsecureLoopback });
  const applyBrandIcon: ApplyBrandIcon = (url) =>
    options.applyBrandIcon(url).catch((error) => {
      console.warn("[brand-icon] could not be applied", error);
      return { ok: false, reason: "connect-apply-failed" };
    });

  /**
   * The offer of each link as the person has read it. For a link without a signature, the control plane could say
   * something else afterwards.
   */
  const shown = new Map<string, string>();
  const textOf = ({ org, orvik, requireSignin }: ConnectLinkClaims) =>
    JSON.stringify([org.name, shownAddresses(orvik), requireSignin]);

  return {
    async connectLinkVerify(rawUrl) {
      const result = await resolve(rawUrl, "preview");
      if (!result.ok) return result;
      const isUsed = result.transport === "signed" && (await replayGuard.has(result.claims.jti));
      if (isUsed) return REPLAYED;
      shown.set(rawUrl, textOf(result.claims));
      return { ...result, addresses: shownAddresses(result.claims.orvik) };
    },
    async connectLinkAccept(rawUrl) {
      const result = await resolve(rawUrl, "exchange");
      if (!result.ok) return result;
      const agreed = shown.get(rawUrl);
      if (agreed !== undefined && agreed !== textOf(result.claims)) return CHANGED;
      // Note the link before anything changes: one that cannot be noted could be used again and again.
      const isNew =
        result.transport === "exchange" ||
        (await replayGuard.remember(result.claims.jti).catch((error) => {
          console.warn("[desktop-bootstrap] the connect link could not be noted", error);
          return false;
        }));
      if (!isNew) return REPLAYED;
      return { ok: true, config: await persistConnectLinkBranding(result.claims, store, applyBrandIcon) };
    },
  };
}
