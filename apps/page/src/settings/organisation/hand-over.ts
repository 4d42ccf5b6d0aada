// What an organisation hands out for a sign-in, as one document, and what of it the page remembers.
import type { Memory } from "../../model/memory.ts";
import { isRecord, list, record, text } from "../../server/values.ts";

export interface OfferedPlugin {
  id: string;
  name: string;
  brings: [kind: string, name: string][];
  /** As the server wants it for the installation. */
  body: unknown;
}

export interface HandOver {
  /** Address, token and organisation. */
  session: { baseUrl: string; token: string; orgId: string };
  /** For the agent's way to the organisation's tools. */
  cloud?: unknown;
  /** For Automations on this computer. */
  runner?: unknown;
  /** What the organisation offers, for telling later changes. */
  resources?: unknown;
  plugins: unknown[];
}

/** The whole document, or nothing but its session. */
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
  return {
    session: { baseUrl: text(baseUrl), token: text(token), orgId: text(orgId) },
    ...(isRecord(cloud) && { cloud }),
    ...(isRecord(runner) && { runner }),
    ...(isRecord(resources) && { resources }),
    plugins: list(plugins),
  };
}

const OFFERS = "organisation-plugins";

export function keepOffers(memory: Memory, plugins: readonly unknown[]): void {
  memory.keep(OFFERS, plugins.length > 0 ? JSON.stringify(plugins) : "");
}

export function recallOffers(memory: Memory): OfferedPlugin[] {
  const kept = memory.recall(OFFERS);
  return list(kept ? JSON.parse(kept) : []).map((body) => {
    const { plugin, memberships } = record(record(body).resolved);
    const parts = list(memberships).map((membership) => record(record(membership).configObject));
    return {
      id: text(record(plugin).id),
      name: text(record(plugin).name),
      brings: parts.map(({ objectType, title }) => [text(objectType), text(title)]),
      body,
    };
  });
}
