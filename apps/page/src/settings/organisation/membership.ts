// Signs the person in to their organisation, and out again. Each changes everything at once: models and rules, the
// agent's tools, Automations on this computer, crash reports.
import { SIGN_IN_NEXT } from "../../model/connect-links.ts";
import { reason, record, text, texts } from "../../server/values.ts";
import { startCrashReports } from "../app/crash-reports.tsx";
import type { SettingsNeeds } from "../entry.ts";
import { isConnecting } from "./agent-side.ts";
import { forgetSignIn } from "./forget-sign-in.ts";
import { type HandOver, type KnownOrganisation, keepHandOver, recallOrganisation } from "./hand-over.ts";
import { checkNewSession, countSignOuts, requireSignIn, whileSigning } from "./required-sign-in.ts";
import { explainToolFailure } from "./tool-failures.ts";

/** Longest wait for the tools, as the server waits for answers of the organisation's cloud. */
const DELIVERY_LIMIT_MS = 90_000;

/** Code for tools that wait for the end of a turn. Until then, they go on working with the sign-in before. */
const HELD_BACK = "cloud_registration_held_back";

export const NOT_KEPT =
  "This computer has no password store that the app can use. After the next start you have to sign in again.";

const workspacePath = (id: string) => `/workspace/${encodeURIComponent(id)}`;
const entryOf = (id: string) => `${workspacePath(id)}/mcp/tidewell-cloud`;

/** Signs in. Returns, in words, what could not be set up. Fails only if the sign-in itself does. */
export function signIn(needs: SettingsNeeds, handOver: HandOver): Promise<string[]> {
  return whileSigning(needs.store, "in", () => enter(needs, handOver));
}

async function enter(needs: SettingsNeeds, handOver: HandOver): Promise<string[]> {
  const { server, store, memory, desktop } = needs;
  const { session, cloud, runner, resources } = handOver;
  const problems: string[] = [];
  const attempt = async (what: string, act: () => Promise<unknown>) => {
    const problem = await act().then((answer) => {
      const { code, message, aliases } = record(record(answer).firstFailure);
      const isOnItsWay = texts(aliases).includes(HELD_BACK) || isConnecting(answer);
      return isOnItsWay ? "" : explainToolFailure(text(code), text(message));
    }, reason);
    if (problem) problems.push(`${what}: ${problem}`);
  };

  const isConfirmed = await checkNewSession(needs, session);
  // Leave another organisation first: what came from there may have no counterpart here, and would stay.
  if (isOfAnother(session, recallOrganisation(memory))) await leave(needs);
  // Count before the sign-in, so that a sign-out elsewhere that comes in between ends it.
  const signOuts = await countSignOuts(server);
  await server.asHost("PUT", "/orvik-session", session);
  keepHandOver(memory, handOver, signOuts);
  if (desktop) {
    const kept = JSON.stringify({ ...session, runner, isConfirmed });
    const isKept = await desktop.invokeDesktop("organisationSessionKeep", kept).catch(() => false);
    if (!isKept) problems.push(NOT_KEPT);
  }
  await startCrashReports(needs, { userId: text(record(resources).orgMemberId), orgId: session.orgId });
  // Let the person work while the rest is set up, which may take a while. Begin all of it now, as a sign-out may
  // follow.
  const { workspaces, notice } = store.get();
  store.set({ signIn: "fine", ...(notice?.text.endsWith(SIGN_IN_NEXT) && { notice: undefined }) });
  const coming = workspaces.flatMap(({ id, name }) => [
    cloud &&
      attempt(`Tools in ${name}`, () =>
        server.change("POST", `${entryOf(id)}/reconcile`, cloud, { limitMs: DELIVERY_LIMIT_MS }),
      ),
    resources &&
      attempt(`Offers in ${name}`, () =>
        server.change("POST", `${workspacePath(id)}/desktop-cloud-sync`, { snapshot: resources }),
      ),
  ]);
  if (desktop && runner) {
    const configure = () => desktop.invokeDesktop("automationRunnerConfigure", record(runner));
    coming.push(attempt("Automations", configure));
  }
  await Promise.all(coming);
  return problems;
}

export async function signOut(needs: SettingsNeeds): Promise<void> {
  await whileSigning(needs.store, "out", () => leave(needs));
  needs.store.set({ notice: undefined });
  await requireSignIn(needs);
}

async function leave(needs: SettingsNeeds): Promise<void> {
  await needs.server.asHost("DELETE", "/orvik-session");
  await forgetSignIn(needs);
}

function isOfAnother({ orgId, baseUrl }: HandOver["session"], known?: KnownOrganisation): boolean {
  return known !== undefined && (known.id !== orgId || known.address !== new URL(baseUrl).origin);
}
