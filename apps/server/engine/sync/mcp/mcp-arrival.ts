// Lets a prompt wait a moment for the MCP tools of its workspace. The engine offers a turn only the tools that it has
// when the turn begins, and a new engine or instance has to start the servers first.
import { withDeadline } from "@tidewell/base/deadline.ts";
import { envNumber } from "@tidewell/base/env.ts";
import { isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import type { ServerConfig, WorkspaceInfo } from "../../../platform/model/types.ts";
import { engineInstanceReaperForConfig } from "../../process/instance-reaper.ts";
import { enginePoolForConfig } from "../../process/pool/for-config.ts";
import type { InstanceKeeper } from "../../proxy/instance-keeper.ts";
import { mcpRegistrationFingerprint } from "./mcp-fingerprint.ts";
import { refreshMcpEvidence, restartEndedServers } from "./mcp-live-status.ts";
import { handOverWorkspaceMcp } from "./mcp-refresh-queue.ts";
import {
  activeEngineMcpServerState,
  type EngineMcpServerState,
  invalidateEngineMcpWorkspace,
  reconcileEngineMcpWorkspaceIdentity,
  type StartingMcpEntry,
  type WorkspaceMcpEvidence,
} from "./mcp-state.ts";

/**
 * How long a turn waits for a server, from the moment when the engine got the entry. The tools of a slower server are
 * missing in the turn.
 */
const PATIENCE_MS = 5000;
/** How long a turn waits for a program on this computer, which may have to be fetched or compiled first. */
const START_PATIENCE_MS = 30_000;
/** How long a turn waits for the folder's instance, which it needs anyway. */
const INSTANCE_MS = 30_000;
/**
 * The least time between two restarts of ended servers. A server may end after every start, but a turn waits for one
 * start only.
 */
const LOOK_AGAIN_MS = 1000;
/** The least time between two restarts of servers that have failed at their start. No turn waits for them. */
const TRY_AGAIN_MS = 30_000;
/**
 * The engine's words for programs that have ended by themselves, or couldn't be run at all. Any other one that failed
 * didn't get ready in time. It would only hang again, and open the web browser again if it waits for a sign-in there.
 */
const HAS_ENDED = /Connection closed$|^Executable not found|^ENOENT|^EACCES/;

export const mcpKeeper: Omit<InstanceKeeper, "signsIn"> = {
  arrivingTools: arrivingMcpEntries,
  instanceLost(config, { id }) {
    const state = activeEngineMcpServerState(config);
    if (state) invalidateEngineMcpWorkspace(state, id);
    // Have the next use of the workspace bring its entries back.
    engineInstanceReaperForConfig(config)?.noteLost(id);
  },
  serversChanged: (config, workspace) => refreshMcpEvidence(config, workspace).catch(() => {}),
};

function arrivingMcpEntries(config: ServerConfig, workspace: WorkspaceInfo): Promise<unknown> | undefined {
  const state = activeEngineMcpServerState(config);
  if (!state || workspace.workspaceType === "remote") return undefined;
  const evidence = reconcileEngineMcpWorkspaceIdentity(config, state, workspace);
  if (!evidence) return undefined;
  const arrival = { config, workspace, state, evidence };
  if (!evidence.isHandedOver) return handOverFirst(arrival);
  tryFailedAgain(arrival);
  return restartEnded(arrival) ?? untilStarted(arrival);
}

interface Arrival {
  config: ServerConfig;
  workspace: WorkspaceInfo;
  state: EngineMcpServerState;
  evidence: WorkspaceMcpEvidence;
}

/** Gives a new instance its entries. */
function handOverFirst({ config, workspace, state, evidence }: Arrival): Promise<void> | undefined {
  // Skip an engine that somebody else runs, unless a refresh is on its way. It keeps the entries that it was given.
  if (!enginePoolForConfig(config) && !state.refreshSyncQueue.isBusy(workspace.id)) return undefined;
  return waitFor(evidence, INSTANCE_MS, () => handOverWorkspaceMcp(config, workspace, state)).then(() => {
    // Set this after a failure, too, so that no prompt tries the delivery twice.
    evidence.isHandedOver = true;
  });
}

function restartEnded({ config, workspace, evidence }: Arrival): Promise<void> | undefined {
  const { changed, lookedAt } = evidence;
  if (changed.size === 0 || performance.now() - lookedAt <= LOOK_AGAIN_MS) return undefined;
  const names = new Set(changed);
  changed.clear();
  const restart = () => restartEndedServers(config, workspace, evidence, (name) => names.has(name));
  return waitFor(evidence, PATIENCE_MS, restart).then(() => {
    evidence.lookedAt = performance.now();
  });
}

/**
 * Has programs started once more that have ended, as the network may be there by now, or the port free. Remote servers
 * are watched elsewhere.
 */
function tryFailedAgain({ config, workspace, evidence }: Arrival): void {
  const now = performance.now();
  if (now - evidence.triedAgainAt <= TRY_AGAIN_MS) return;
  // Leave out what has failed a moment ago, for this very turn.
  const hasFailed = [...evidence.registrations.values()].some(
    ({ status, recordedAt }) => status === "failed" && Date.now() - recordedAt > LOOK_AGAIN_MS,
  );
  if (!hasFailed) return;
  evidence.triedAgainAt = now;
  // The turn itself starts those that worked and have ended.
  const ended = new Set(evidence.changed);
  const hasEnded = (name: string) => HAS_ENDED.test(evidence.registrations.get(name)?.errorSummary ?? "");
  const isMeant = (name: string, { type }: JsonRecord) =>
    type === "local" && !ended.has(name) && hasEnded(name);
  restartEndedServers(config, workspace, evidence, isMeant).catch(() => {});
}

function untilStarted({ state, evidence }: Arrival): Promise<unknown> | undefined {
  const now = performance.now();
  const left = ({ givenAt, mcpConfig }: StartingMcpEntry) =>
    (givenAt() ?? now) + patienceWith(mcpConfig) - now;
  const awaited = [...evidence.starting.values()].filter(
    (entry) => !isKnownToHang(state, entry, left(entry)),
  );
  if (awaited.length === 0) return undefined;
  return Promise.all(awaited.map((entry) => waitFor(evidence, left(entry), () => entry.answer)));
}

/** Ends in time, after a failure, and when the instance is gone. */
async function waitFor(
  { dropped }: WorkspaceMcpEvidence,
  ms: number,
  work: () => Promise<unknown>,
): Promise<void> {
  await withDeadline(ms, work, { signal: dropped.signal }).catch(() => {});
}

function patienceWith(mcpConfig: unknown): number {
  if (!isRecord(mcpConfig) || mcpConfig.type !== "local") return PATIENCE_MS;
  return envNumber("TIDEWELL_MCP_START_WAIT_MS", START_PATIENCE_MS);
}

/**
 * Whether waiting for a server is useless. A server that hangs costs a person's time once, not after each change of the
 * settings.
 */
function isKnownToHang(
  { hanging }: EngineMcpServerState,
  { mcpConfig }: StartingMcpEntry,
  leftMs: number,
): boolean {
  const fingerprint = mcpRegistrationFingerprint(mcpConfig);
  if (leftMs <= 0 && fingerprint) hanging.add(fingerprint);
  return leftMs <= 0 || (fingerprint !== null && hanging.has(fingerprint));
}
