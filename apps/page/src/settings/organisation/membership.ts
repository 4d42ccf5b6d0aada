// Signs the person in to their organisation, and out again, everywhere at once: models and rules, the agent's tools,
// Automations on this computer, crash reports.
import type { State } from "../../model/state.ts";
import { record, text } from "../../server/values.ts";
import { endCrashReports, startCrashReports } from "../app/crash-reports.tsx";
import type { SettingsNeeds } from "../entry.ts";
import { type HandOver, keepOffers } from "./hand-over.ts";

/** A sign-in at the organisation's cloud waits for its answers. */
const DELIVERY_LIMIT_MS = 90_000;

const entryOf = (workspaceId: string) => `/workspace/${encodeURIComponent(workspaceId)}/mcp/tidewell-cloud`;

/** Gives what did not come along, in words; fails when the sign-in itself does. */
export async function signIn(needs: SettingsNeeds, handOver: HandOver): Promise<string[]> {
  const { server, store, memory, desktop } = needs;
  const { session, cloud, runner, resources, plugins } = handOver;
  const problems: string[] = [];
  const attempt = async (what: string, act: () => Promise<unknown>) => {
    const problem = await act().then(
      (answer) => text(record(record(answer).firstFailure).message),
      (error: unknown) => (error instanceof Error ? error.message : String(error)),
    );
    if (problem) problems.push(`${what}: ${problem}`);
  };

  await server.asHost("PUT", "/orvik-session", session);
  if (desktop) {
    await desktop.invokeDesktop("organisationSessionKeep", JSON.stringify({ ...session, runner }));
  }
  keepOffers(memory, plugins);
  for (const { id, name } of cloud ? store.get().workspaces : []) {
    const path = `${entryOf(id)}/reconcile`;
    await attempt(`Tools in ${name}`, () =>
      server.change("POST", path, cloud, { limitMs: DELIVERY_LIMIT_MS }),
    );
  }
  if (resources) {
    const { workspaceId } = store.get();
    const path = `/workspace/${encodeURIComponent(workspaceId)}/desktop-cloud-sync`;
    await attempt("Offers", () => server.change("POST", path, { snapshot: resources }));
  }
  if (desktop && runner) {
    await attempt("Automations", () => desktop.invokeDesktop("automationRunnerConfigure", record(runner)));
  }
  await startCrashReports(needs, { userId: text(record(resources).orgMemberId), orgId: session.orgId });
  store.set({ signIn: "fine" });
  return problems;
}

export async function signOut(needs: SettingsNeeds): Promise<void> {
  const { server, store, memory, desktop } = needs;
  await server.asHost("DELETE", "/orvik-session");
  // First of all: with these still stored the next start would sign in again.
  if (desktop) {
    await desktop.invokeDesktop("organisationSessionKeep", null);
    await desktop.invokeDesktop("automationRunnerConfigure", null);
  }
  keepOffers(memory, []);
  for (const { id } of store.get().workspaces) await server.change("DELETE", entryOf(id));
  await endCrashReports(needs);
  await requireSignIn(needs);
}

/** The server doesn't store the session, so the page hands it over again after each restart. */
export function keepSignedIn(needs: SettingsNeeds): void {
  const { store, desktop } = needs;
  if (desktop?.meta.desktopBootstrap?.requireSignin) store.set({ signIn: "unchecked" });
  let isReady = false;
  const look = ({ phase }: State) => {
    const wasReady = isReady;
    isReady = phase.name === "ready";
    if (isReady && !wasReady) void renewSession(needs).catch(() => {});
  };
  store.subscribe(() => look(store.get()));
}

async function renewSession(needs: SettingsNeeds): Promise<void> {
  const { server, desktop } = needs;
  if (!desktop) return;
  if (!(await hasSession(needs))) {
    const kept = await desktop.invokeDesktop("organisationSessionRead");
    const { runner, ...session } = record(kept ? JSON.parse(kept) : undefined);
    if (kept) await server.asHost("PUT", "/orvik-session", session).catch(() => {});
    if (runner) await desktop.invokeDesktop("automationRunnerConfigure", record(runner));
  }
  await requireSignIn(needs);
}

export async function hasSession({ server }: SettingsNeeds): Promise<boolean> {
  return record(await server.read("/cloud-provider-sync/status")).hasSession === true;
}

/** Some organisations let nobody work with their app who has not signed in. */
async function requireSignIn(needs: SettingsNeeds): Promise<void> {
  const { store, desktop } = needs;
  const config = await desktop?.invokeDesktop("getDesktopBootstrapConfig");
  const isNeeded = config?.requireSignin === true && !(await hasSession(needs));
  store.set({ signIn: isNeeded ? "needed" : "fine" });
}
