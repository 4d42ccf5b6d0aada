// Requires a sign-in where an organisation lets nobody else work with its app. Its control plane decides who is signed
// in. While that can't be asked, people whom it has accepted before can go on working.
import type { ReadBootstrapConfig } from "@tidewell/types";
import type { DesktopBridge } from "../../host/bridge.ts";
import type { State, Store } from "../../model/state.ts";
import type { SettingsClient } from "../../server/settings-client.ts";
import { record, text } from "../../server/values.ts";
import type { SettingsNeeds } from "../entry.ts";
import { forgetSignIn } from "./forget-sign-in.ts";
import { type HandOver, recallOrganisation } from "./hand-over.ts";

type Session = HandOver["session"];

interface KeptSession {
  session: Session;
  runner?: unknown;
  /** True if the control plane's latest answer was that it accepts the sign-in. */
  isConfirmed: boolean;
  /** The control plane's latest answer, if it was a refusal. Kept so that nobody gets in by cutting off the network. */
  refusal: string;
}

const REFUSALS = new Map([
  [
    "refused",
    "Your organisation doesn't accept this sign-in. Ask its administrator for a new document to sign in with.",
  ],
  [
    "membership_ended",
    "Your organisation says that you are not its member. Ask its administrator for a new document to sign in with.",
  ],
]);
const UNANSWERED = "Your organisation's cloud can't be reached, so nobody can sign in now. Try again later.";
/** Words for a control plane that could not be asked. People whom it has accepted before can go on working. */
const AWAY = new Map([
  ["unanswered", UNANSWERED],
  [
    "certificate_untrusted",
    "This computer doesn't trust the certificate of your organisation's cloud. Have its administrator install it here, then restart the app.",
  ],
]);
const OTHER_ORGANISATION =
  "This is the sign-in to another organisation. The app belongs to the one whose link has set it up: use its document.";

/** Pause between two checks, as the control plane may have changed its mind. */
const AGAIN_MS = 45_000;
const FIRST_PAUSE_MS = 1_000;
const LONGEST_PAUSE_MS = 15_000;

/** Returns whether the control plane has accepted the session. Fails with the reason if it may not be used. */
export async function checkNewSession(
  { server, desktop }: SettingsNeeds,
  session: Session,
): Promise<boolean> {
  const config = await desktop?.invokeDesktop("getDesktopBootstrapConfig");
  if (config?.requireSignin && !isOfLinkedCloud(session, config)) throw new Error(OTHER_ORGANISATION);
  const verdict = await ask(server, session);
  const refusal = REFUSALS.get(verdict);
  if (refusal) throw new Error(refusal);
  if (config?.requireSignin && verdict !== "accepted") {
    throw new Error(AWAY.get(verdict) ?? UNANSWERED);
  }
  return verdict === "accepted";
}

/**
 * Keeps the person signed in. The server doesn't store the session, so the page hands it over again after each restart.
 */
export function keepSignedIn(needs: SettingsNeeds): void {
  const { store, desktop } = needs;
  if (desktop?.meta.desktopBootstrap?.requireSignin) store.set({ signIn: "unchecked" });
  const check = () => followSignOut(needs).then(() => requireSignIn(needs));
  let phase: State["phase"]["name"] = "starting";
  // The workspace on screen may stay away or broken, but the sign-in is for all of them.
  const isConnected = () => phase === "ready" || phase === "lost" || phase === "failed";
  let latest = 0;
  const look = ({ phase: { name } }: State) => {
    if (name === phase) return;
    phase = name;
    const turn = ++latest;
    const isWanted = () => isConnected() && turn === latest;
    void untilDone(check, isWanted).then(
      () => desktop && untilDone(() => renewSession(needs, desktop), isWanted),
    );
  };
  store.subscribe(() => look(store.get()));
  setInterval(() => void (isConnected() && check().catch(() => {})), AGAIN_MS);
}

/** Repeats `act` until it succeeds: one failed request must not shut anybody out until the next start. */
async function untilDone(act: () => Promise<void>, isWanted: () => boolean): Promise<void> {
  for (let pauseMs = FIRST_PAUSE_MS; isWanted(); pauseMs = Math.min(2 * pauseMs, LONGEST_PAUSE_MS)) {
    const isDone = await act().then(
      () => true,
      () => false,
    );
    if (isDone) return;
    await new Promise((resolve) => setTimeout(resolve, pauseMs));
  }
}

/**
 * Follows sign-outs in other windows and at the person's other servers, also those made while this window was closed.
 */
async function followSignOut(needs: SettingsNeeds): Promise<void> {
  const signOuts = await countSignOuts(needs.server);
  // Read this after the count, since a sign-in that comes in between knows of all these sign-outs.
  const organisation = recallOrganisation(needs.memory);
  if (!organisation || signOuts <= organisation.signOuts) return;
  await whileSigning(needs.store, "out", () => forgetSignIn(needs));
}

async function renewSession(needs: SettingsNeeds, desktop: DesktopBridge): Promise<void> {
  if (await hasSession(needs.server)) return;
  // Show that a sign-in is under way. It may take a while, as the password store asks for its password.
  await whileSigning(needs.store, "in", () => handSessionOver(needs, desktop));
}

async function handSessionOver({ server, memory }: SettingsNeeds, desktop: DesktopBridge): Promise<void> {
  const organisation = recallOrganisation(memory);
  // Read the session for each attempt, as the person may have signed out since the last one.
  const kept = await readKept(desktop);
  if (!kept) {
    // Without a password store, the sign-in has ended with the app. An unusable credential makes the window say so.
    if (kept === null && organisation?.hasAutomations)
      await desktop.invokeDesktop("automationRunnerConfigure", {});
    return;
  }
  await server.asHost("PUT", "/orvik-session", kept.session);
  // Start the Automations afterwards: they wait for the models that come with a session. Read again, as somebody may
  // have signed out meanwhile.
  const { runner, session } = (await readKept(desktop)) ?? {};
  if (runner && session?.token === kept.session.token) {
    await desktop.invokeDesktop("automationRunnerConfigure", record(runner));
  }
}

/** Lets the page show the sign-in or sign-out as long as it takes. */
export async function whileSigning<T>(
  store: Store,
  signing: "in" | "out",
  act: () => Promise<T>,
): Promise<T> {
  store.set({ signing });
  return act().finally(() => store.set({ signing: undefined }));
}

export async function hasSession(server: SettingsClient): Promise<boolean> {
  return record(await server.read("/cloud-provider-sync/status")).hasSession === true;
}

export async function countSignOuts(server: SettingsClient): Promise<number> {
  return Number(record(await server.read("/cloud-provider-sync/status")).signOuts ?? 0);
}

/** Checks whether the app may be used. Fails while that can't be found out. */
export async function requireSignIn(needs: SettingsNeeds): Promise<void> {
  const { server, store, desktop } = needs;
  const config = await desktop?.invokeDesktop("getDesktopBootstrapConfig");
  const { host = "" } = parseAddress(config?.baseUrl) ?? {};
  store.set({ isLinked: config?.fromFile === true, linkedHost: host });
  if (!desktop || !config?.requireSignin) return letIn(store);
  // Such an organisation decides itself whether sign-ins of other browsers come into the built-in one.
  void desktop.browserLogins.disableForManagedContext().catch(() => {});
  const kept = await readKept(desktop);
  if (!kept) return store.set({ signIn: "needed" });
  const verdict = isOfLinkedCloud(kept.session, config) ? await ask(server, kept.session) : undefined;
  // Begin again if somebody has signed in or out meanwhile.
  if ((await readKept(desktop))?.session.token !== kept.session.token) return requireSignIn(needs);
  // If the answer can't be stored, it holds until the app ends. Don't store it during a sign-in, whose session must not
  // be replaced.
  if (verdict !== undefined && !store.get().signing) {
    await keepVerdict(desktop, kept, verdict).catch(() => {});
  }
  const problem = verdict === undefined ? OTHER_ORGANISATION : findProblem(kept, verdict);
  if (!problem) return letIn(store);
  const isNews = store.get().signIn !== "needed";
  store.set({ signIn: "needed", ...(isNews && { notice: { tone: "error", text: problem } }) });
}

/** Lets the person work, and removes the notice that had kept them out. */
function letIn(store: Store): void {
  store.set({ ...(store.get().signIn === "needed" && { notice: undefined }), signIn: "fine" });
}

function findProblem({ isConfirmed, refusal }: KeptSession, verdict: string): string | undefined {
  if (verdict === "accepted" || (AWAY.has(verdict) && isConfirmed)) return undefined;
  return REFUSALS.get(verdict) ?? REFUSALS.get(refusal) ?? AWAY.get(verdict) ?? UNANSWERED;
}

/** Stores an answer of the control plane. It holds until the next one, also over a restart. */
async function keepVerdict(desktop: DesktopBridge, kept: KeptSession, verdict: string): Promise<void> {
  const isConfirmed = verdict === "accepted";
  const refusal = REFUSALS.has(verdict) ? verdict : "";
  if (!isConfirmed && !refusal) return;
  if (isConfirmed === kept.isConfirmed && refusal === kept.refusal) return;
  const { session, runner } = kept;
  const changed = JSON.stringify({ ...session, runner, isConfirmed, refusal });
  await desktop.invokeDesktop("organisationSessionKeep", changed);
}

async function ask(server: SettingsClient, session: Session): Promise<string> {
  return text(record(await server.asHost("POST", "/orvik-session/check", session)).verdict);
}

/**
 * Tells whether the session belongs to the organisation whose link has set up the app. Without a link, every
 * organisation may be the right one.
 */
export function isOfLinkedCloud(
  { baseUrl }: Pick<Session, "baseUrl">,
  { fromFile, ...config }: ReadBootstrapConfig,
): boolean {
  const origins = [config.baseUrl, config.apiBaseUrl].flatMap((url) => parseAddress(url)?.origin ?? []);
  return !fromFile || origins.includes(parseAddress(baseUrl)?.origin ?? "");
}

function parseAddress(url: unknown): URL | undefined {
  return URL.canParse(text(url)) ? new URL(text(url)) : undefined;
}

/** Returns null if there is no session, and undefined while it can't be decrypted. */
async function readKept(desktop: DesktopBridge): Promise<KeptSession | null | undefined> {
  const kept = await desktop.invokeDesktop("organisationSessionRead");
  if (!kept) return kept === null ? null : undefined;
  const { baseUrl, token, orgId, runner, isConfirmed, refusal } = record(JSON.parse(kept));
  const session = { baseUrl: text(baseUrl), token: text(token), orgId: text(orgId) };
  return { session, runner, isConfirmed: isConfirmed === true, refusal: text(refusal) };
}
