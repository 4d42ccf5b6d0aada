// Reads the document that an organisation hands out for a sign-in, and remembers the parts that the page needs later.
import { type Memory, recallJson } from "../../model/memory.ts";
import { isRecord, list, number, record, text } from "../../server/values.ts";

export interface OfferedPlugin {
  id: string;
  name: string;
  brings: [kind: string, name: string][];
  /** The plugin in the form that the server needs to install it. */
  body: unknown;
}

export interface HandOver {
  /** Address, token and organisation of the sign-in. */
  session: { baseUrl: string; token: string; orgId: string };
  /** Gives the agent access to the organisation's tools. */
  cloud?: unknown;
  /** Lets Automations run on this computer. */
  runner?: unknown;
  /** What the organisation offers, to recognise later changes. */
  resources?: unknown;
  plugins: unknown[];
}

/** Reads the whole document, or one that holds nothing but its session. */
export function readHandOver(document: string): HandOver {
  let value: unknown;
  try {
    value = JSON.parse(document);
  } catch {
    throw new Error(
      "This is not the document that an organisation hands out: it has to begin with { and end with }.",
    );
  }
  const { session = value, cloud, runner, resources, plugins } = record(value);
  const { baseUrl, token, orgId } = record(session);
  if (!text(baseUrl) || !text(token) || !text(orgId)) {
    throw new Error("The document lacks the address, the token or the organisation's id.");
  }
  if (!/^https?:\/\//i.test(text(baseUrl)) || !URL.canParse(text(baseUrl))) {
    throw new Error("The document's address can't be used. Ask your organisation for a new document.");
  }
  return {
    session: { baseUrl: text(baseUrl), token: text(token), orgId: text(orgId) },
    ...(isRecord(cloud) && { cloud }),
    ...(isRecord(runner) && { runner }),
    ...(isRecord(resources) && { resources }),
    plugins: list(plugins),
  };
}

/** The organisation to which the person belongs. */
export interface KnownOrganisation {
  id: string;
  name: string;
  /** Address of the organisation's page for people, or empty. */
  address: string;
  /** Whether it has handed out tools for the agent. */
  hasTools: boolean;
  /** Whether it has handed out a credential for Automations. */
  hasAutomations: boolean;
  /** Number of sign-outs that the server knew before this sign-in. */
  signOuts: number;
}

const ORGANISATION = "organisation";
const OFFERS = "organisation-plugins";

export function keepHandOver(
  memory: Memory,
  { session, cloud, runner, resources, plugins }: HandOver,
  signOuts: number,
): void {
  const { baseUrl, orgId } = session;
  const name = organisationIn({ session, cloud });
  const address = new URL(baseUrl).origin;
  const brought = { hasTools: isRecord(cloud), hasAutomations: isRecord(runner) };
  const organisation: KnownOrganisation = { id: orgId, name, address, ...brought, signOuts };
  memory.keep(ORGANISATION, JSON.stringify(organisation));
  const offered = offeredIds(resources);
  const current = plugins.filter((plugin) => !offered || offered.has(readOffer(plugin).id));
  memory.keep(OFFERS, current.length > 0 ? JSON.stringify(current) : "");
}

/** Returns the organisation's name in the document, or its host. */
export function organisationIn({ session, cloud }: Pick<HandOver, "session" | "cloud">): string {
  return text(record(record(cloud).org).name) || new URL(session.baseUrl).host;
}

export function forgetHandOver(memory: Memory): void {
  for (const name of [ORGANISATION, OFFERS]) memory.keep(name, "");
}

export function recallOrganisation(memory: Memory): KnownOrganisation | undefined {
  const { id, name, address, hasTools, hasAutomations, signOuts } = record(recallJson(memory, ORGANISATION));
  if (!text(id)) return undefined;
  return {
    ...{ id: text(id), name: text(name), address: text(address) },
    ...{ hasTools: hasTools === true, hasAutomations: hasAutomations === true, signOuts: number(signOuts) },
  };
}

/** Returns the ids of the plugins on offer. Withdrawn ones may still lie in the document. */
function offeredIds(resources: unknown): Set<string> | undefined {
  if (!isRecord(resources)) return undefined;
  const marketplaces = Object.values(record(record(resources.resources).marketplaces)).map(record);
  return new Set(
    marketplaces.flatMap(({ plugins }) => list(plugins)).map((one) => text(record(one).pluginId)),
  );
}

export function recallOffers(memory: Memory): OfferedPlugin[] {
  return list(recallJson(memory, OFFERS)).map(readOffer);
}

function readOffer(body: unknown): OfferedPlugin {
  const { plugin, memberships } = record(record(body).resolved);
  const parts = list(memberships).map((membership) => record(record(membership).configObject));
  return {
    id: text(record(plugin).id),
    name: text(record(plugin).name),
    brings: parts.map(({ objectType, title }) => [text(objectType), text(title)]),
    body,
  };
}
