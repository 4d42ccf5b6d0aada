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
  await startCrashReports(needs, { userId: text(record(resources).orgMemberId), orgId: session.orgId });
  // The rest may take a while, in which the person can work. All of it begins now: a sign-out may follow.
  store.set({ signIn: "fine" });
  const { workspaces, workspaceId } = store.get();
  const coming = (cloud ? workspaces : []).map(({ id, name }) =>
    attempt(`Tools in ${name}`, () =>
      server.change("POST", `${entryOf(id)}/reconcile`, cloud, { limitMs: DELIVERY_LIMIT_MS }),
    ),
  );
  if (resources) {
    const path = `/workspace/${encodeURIComponent(workspaceId)}/desktop-cloud-sync`;
    coming.push(attempt("Offers", () => server.change("POST", path, { snapshot: resources })));
  }
  if (desktop && runner) {
    const configure = () => desktop.invokeDesktop("automationRunnerConfigure", record(runner));
    coming.push(attempt("Automations", configure));
  }
  await Promise.all(coming);
  return problems;
}

export async function signOut(needs: SettingsNeeds): Promise<void> {
  const { server, memory, desktop } = needs;
  await server.asHost("DELETE", "/orvik-session");
  // First of all: with these still stored the next start would sign in again.
  if (desktop) {
    await desktop.invokeDesktop("organisationSessionKeep", null);
    await desktop.invokeDesktop("automationRunnerConfigure", null);
  }
  keepOffers(memory, []);
  await endCrashReports(needs);
  await removeTools(needs).finally(() => requireSignIn(needs));
}

/** They go from all workspaces at once, whichever is asked; the folder of one may be out of reach. */
async function removeTools({ server, store }: SettingsNeeds): Promise<void> {
  let failure: unknown;
  for (const { id } of store.get().workspaces) {
    try {
      await server.change("DELETE", entryOf(id));
      return;
    } catch (error) {
      failure = error;
    }
  }
  if (failure) throw failure;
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
export async function requireSignIn(needs: SettingsNeeds): Promise<void> {
  const { store, desktop } = needs;
  const config = await desktop?.invokeDesktop("getDesktopBootstrapConfig");
  const isNeeded = config?.requireSignin === true && !(await hasSession(needs));
  store.set({ signIn: isNeeded ? "needed" : "fine" });
}
