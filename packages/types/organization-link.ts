// The proof that this installation belongs to an organisation. The desktop writes it when the link is completed. The
// server then trusts the named control plane with the member's credentials.

/** Key of the record in `desktop-bootstrap.json`. */
export const ORGANIZATION_LINK_KEY = "organizationLink";

export interface OrganizationLink {
  /** Time in ISO 8601. Without it, the link counts as not completed. */
  completedAt: string;
  /** Address of the control plane, with https. */
  baseUrl: string;
}
