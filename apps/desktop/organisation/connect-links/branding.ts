// Takes an organisation's settings and brand from a connect link into this machine's configuration.

import { nonBlank } from "@tidewell/base/values.ts";
import type { BrandIconResult, ConnectLinkClaims, DesktopBootstrapConfig } from "@tidewell/types";
import type { WorkspaceStore } from "../../app/components.ts";

export type ApplyBrandIcon = (url: string) => Promise<BrandIconResult>;

/** Stores what the link says, then shows the icon. Returns the stored configuration. */
export async function persistConnectLinkBranding(
  { orvik, brand, requireSignin }: ConnectLinkClaims,
  store: Pick<WorkspaceStore, "linkOrganization">,
  applyBrandIcon: ApplyBrandIcon,
): Promise<DesktopBootstrapConfig> {
  const { appName, logoUrl, iconUrl } = brand;
  const config = await store.linkOrganization({
    ...orvik,
    requireSignin,
    ...(appName && { brandAppName: appName }),
    ...(logoUrl && { brandLogoUrl: logoUrl }),
    ...(iconUrl && { brandIconUrl: iconUrl }),
  });
  await applyDesktopBootstrapBrandIcon(config, applyBrandIcon);
  return config;
}

/** Shows the organisation's icon. Returns null if the configuration names none; the present icon then stays. */
export async function applyDesktopBootstrapBrandIcon(
  { brandIconUrl }: Partial<DesktopBootstrapConfig>,
  apply: ApplyBrandIcon,
): Promise<BrandIconResult | null> {
  const url = nonBlank(brandIconUrl);
  return url ? apply(url) : null;
}
