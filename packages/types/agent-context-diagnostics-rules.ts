// Rules between the fields of a diagnostics request or report: the verdict must follow from the checks, and every claim
// needs evidence.

export interface Refusal {
  path: readonly (string | number)[];
  message: string;
}

interface Rule extends Refusal {
  holds: boolean;
}

interface ConnectionsProbe {
  status: "observed" | "unavailable" | "skipped";
  code: string | null;
  totalCount: number;
  truncated: boolean;
}

interface ObservedConnections {
  organizationConnectionsProbe: ConnectionsProbe;
  organizationConnections: readonly unknown[];
}

interface Check {
  id: string;
  status: string;
  evidenceKind: string;
}

interface Report extends ObservedConnections {
  overall: string;
  firstFailedCheck: string | null;
  checks: readonly Check[];
  agent: { evidenceSource: string };
  mcps: readonly { source: string; name: string; path: string | null }[];
  observedCloudToolIds: readonly string[];
  safety: {
    cloudCatalogToolsListPerformed: boolean;
    cloudSessionCleanupRequested: boolean;
    credentialFreeTransportProbePerformed: boolean;
    engineApiReadPerformed: boolean;
    engineBootstrapMayHaveRun: boolean;
  };
}

export function probeRules({ status, code, totalCount, truncated }: ConnectionsProbe): Refusal[] {
  return broken([
    {
      holds: status !== "observed" || code === null,
      path: ["code"],
      message: "observed probes cannot have an error code",
    },
    {
      holds: status !== "unavailable" || code === "list_failed",
      path: ["code"],
      message: "unavailable probes require list_failed",
    },
    {
      holds: status !== "skipped" || (code !== null && code !== "list_failed"),
      path: ["code"],
      message: "skipped probes require a skipped code",
    },
    {
      holds: status === "observed" || (totalCount === 0 && !truncated),
      path: ["totalCount"],
      message: "unobserved probes cannot report connection counts",
    },
  ]);
}

export function connectionRules(document: ObservedConnections): Refusal[] {
  const { status, totalCount, truncated } = document.organizationConnectionsProbe;
  const rows = document.organizationConnections.length;
  const observed = status === "observed";
  return broken([
    {
      holds: observed || rows === 0,
      path: ["organizationConnections"],
      message: "organization connection rows require an observed organization probe",
    },
    {
      holds: !observed || totalCount >= rows,
      path: ["organizationConnectionsProbe", "totalCount"],
      message: "observed totalCount cannot be smaller than the reported rows",
    },
    {
      holds: !observed || truncated === totalCount > rows,
      path: ["organizationConnectionsProbe", "truncated"],
      message: "truncated must describe whether observed rows were omitted",
    },
  ]);
}

export function reportRules(report: Report, order: readonly string[]): Refusal[] {
  return [
    ...broken(verdictRules(report, order)),
    ...connectionRules(report),
    ...broken([observedToolsRule(report), ...engineRules(report), cloudEntryRule(report)]),
  ];
}

function verdictRules({ checks, overall, firstFailedCheck }: Report, order: readonly string[]): Rule[] {
  const ids = new Set(checks.map(({ id }) => id));
  const firstFailed = checks.find(({ status }) => status === "failed")?.id ?? null;
  const warns = checks.some(({ status }) => status === "warning");
  return [
    {
      holds: ids.size === order.length && order.every((id) => ids.has(id)),
      path: ["checks"],
      message: "checks must contain each diagnostic check exactly once",
    },
    ...checks.map(({ id }, index) => ({
      holds: id === order[index],
      path: ["checks", index, "id"],
      message: "checks must use canonical diagnostic order",
    })),
    {
      holds: overall === (firstFailed !== null ? "failed" : warns ? "warning" : "passed"),
      path: ["overall"],
      message: "overall must match the highest-severity check",
    },
    {
      holds: firstFailedCheck === firstFailed,
      path: ["firstFailedCheck"],
      message: "firstFailedCheck must identify the first failed check",
    },
  ];
}

function engineRules({ checks, agent, mcps, safety }: Report): Rule[] {
  const engineWasRead = safety.engineApiReadPerformed;
  const isEffective = agent.evidenceSource === "effective-engine";
  const config = checks.find(({ id }) => id === "engine-config");
  const agents = checks.find(({ id }) => id === "engine-agent");
  return [
    ...checks.map((check, index) => ({
      holds:
        engineWasRead ||
        (check !== config && check !== agents) ||
        (check.status === "warning" && check.evidenceKind === "unavailable"),
      path: ["checks", index],
      message: "engine config and agent checks require unavailable warnings when no engine API read ran",
    })),
    {
      holds: !isEffective || engineWasRead,
      path: ["agent", "evidenceSource"],
      message: "effective engine evidence requires an engine API read",
    },
    {
      holds: !isEffective || (config?.status === "passed" && config.evidenceKind === "observed"),
      path: ["checks"],
      message: "effective engine evidence requires an observed engine configuration",
    },
    {
      holds: !isEffective || agents?.evidenceKind === "observed",
      path: ["checks"],
      message: "effective engine evidence requires an observed agent response",
    },
    {
      holds: isEffective || !mcps.some(({ source }) => source === "engine.config"),
      path: ["mcps"],
      message: "engine configuration MCP sources require effective engine evidence",
    },
    {
      holds: safety.engineBootstrapMayHaveRun === engineWasRead,
      path: ["safety", "engineBootstrapMayHaveRun"],
      message: "engine bootstrap possibility must track whether an engine API read was attempted",
    },
  ];
}

function observedToolsRule({ observedCloudToolIds, safety }: Report): Rule {
  return {
    holds: observedCloudToolIds.length === 0 || safety.cloudCatalogToolsListPerformed,
    path: ["observedCloudToolIds"],
    message: "observed cloud tools require a completed cloud tools/list request",
  };
}

function cloudEntryRule({ mcps, safety }: Report): Rule {
  const wasContacted =
    safety.cloudCatalogToolsListPerformed ||
    safety.cloudSessionCleanupRequested ||
    safety.credentialFreeTransportProbePerformed;
  const isCloudEntry = ({ source, name, path }: Report["mcps"][number]) =>
    source === "config.remote" && name === "tidewell-cloud" && path !== null;
  return {
    holds: !wasContacted || mcps.some(isCloudEntry),
    path: ["mcps"],
    message: "cloud handshake evidence requires the retained runtime TideWell Cloud entry",
  };
}

function broken(rules: readonly Rule[]): Refusal[] {
  return rules.filter(({ holds }) => !holds).map(({ path, message }) => ({ path, message }));
}
