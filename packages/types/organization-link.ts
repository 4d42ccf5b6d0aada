// The proof that this installation belongs to an organisation: the desktop writes it when the link completes,
// the server trusts the named control plane with the member's credentials.

/** Where the record stands in `desktop-bootstrap.json`. */
export const ORGANIZATION_LINK_KEY = "organizationLink";

export interface OrganizationLink {
  /** ISO 8601; without it the link counts as not completed. */
  completedAt: string;
  /** The control plane's https address. */
  baseUrl: string;
}
