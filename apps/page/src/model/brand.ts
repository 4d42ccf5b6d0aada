// Shows the organisation's name and icon on the app.
import type { DesktopBridge } from "../host/bridge.ts";

/** Shows name and icon of this computer's configuration. If it names none, the app's own come back. */
export async function showBrand({ invokeDesktop }: Pick<DesktopBridge, "invokeDesktop">): Promise<void> {
  const { brandAppName, brandIconUrl = null } = await invokeDesktop("getDesktopBootstrapConfig");
  await invokeDesktop("__applyBrandAppName", brandAppName ?? null);
  const { applied, sourceUrl } = await invokeDesktop("__getBrandIconState");
  const isShown = applied === (brandIconUrl !== null) && sourceUrl === brandIconUrl;
  if (!isShown) await invokeDesktop("__applyBrandIcon", brandIconUrl);
}
