// Commands of the page about the organisation to which this computer belongs.
import { ensurePlainObject } from "@tidewell/base/values.ts";
import type { WorkspaceStore } from "../app/components.ts";
import type { CommandHandlers } from "../bridge/command-table.ts";
import type { ConnectLinks } from "./connect-links/index.ts";
import type { OrganisationSession } from "./session.ts";

type OrganisationCommand =
  | "getDesktopBootstrapConfig"
  | "debugDesktopBootstrapConfig"
  | "clearDesktopBootstrapConfig"
  | "setDesktopBootstrapConfig"
  | "connectLinkVerify"
  | "connectLinkAccept"
  | "organisationSessionRead"
  | "organisationSessionKeep";

/**
 * Joins each command to the store, the connect links or the session. Handlers that use an argument
 * check or convert it first, since its type isn't known here; the first parameter isn't needed by
 * any of them.
 */
export function organisationCommands(
  store: WorkspaceStore,
  connectLinks: ConnectLinks,
  session: OrganisationSession,
): CommandHandlers<OrganisationCommand> {
  return {
    getDesktopBootstrapConfig: () => store.getDesktopBootstrapConfig(),
    debugDesktopBootstrapConfig: () => store.debugDesktopBootstrapConfig(),
    clearDesktopBootstrapConfig: () => store.clearDesktopBootstrapConfig(),
    setDesktopBootstrapConfig: (_, config) => store.setDesktopBootstrapConfig(ensurePlainObject(config)),
    // A missing link becomes an empty text, not the word "undefined", and is then judged like any
    // other link.
    connectLinkVerify: (_, link) => connectLinks.connectLinkVerify(String(link ?? "")),
    connectLinkAccept: (_, link) => connectLinks.connectLinkAccept(String(link ?? "")),
    organisationSessionRead: () => session.read(),
    // Whatever isn't a text becomes null, while an empty text is passed on as it is.
    organisationSessionKeep: (_, text) => session.keep(typeof text === "string" ? text : null),
  };
}
