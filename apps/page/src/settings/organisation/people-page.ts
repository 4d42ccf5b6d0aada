// Opens the organisation's page for people, where they may also enter secrets.
import type { SettingsNeeds } from "../entry.ts";
import type { KnownOrganisation } from "./hand-over.ts";
import { isOfLinkedCloud } from "./required-sign-in.ts";

/**
 * Opens the page. The link that has set up the app names one, but may have come from another organisation than the
 * sign-in.
 */
export async function openPeoplePage(
  { workbench, desktop }: Pick<SettingsNeeds, "workbench" | "desktop">,
  { address }: Pick<KnownOrganisation, "address">,
): Promise<void> {
  const config = await desktop?.invokeDesktop("getDesktopBootstrapConfig");
  const isLinked = config?.fromFile && isOfLinkedCloud({ baseUrl: address }, config);
  await workbench.openLink(isLinked ? config.baseUrl : address);
}
