// Some organisations let nobody work with their app who has not signed in. Whether somebody has is for their control
// plane to say; while it can't be asked, whom it has accepted before goes on working.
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
  /** The control plane's last word was that it accepts it. */
  isConfirmed: boolean;
  /** Its last word, where that was a refusal: nobody gets back in by keeping it from being asked. */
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
/** It could not be asked, so whom it has accepted before goes on working. */
const AWAY = new Map([
  ["unanswered", UNANSWERED],
  [
    "certificate_untrusted",
    "This computer doesn't trust the certificate of your organisation's cloud. Have its administrator install it here, then restart the app.",
  ],
]);
const OTHER_ORGANISATION =
  "This is the sign-in to another organisation. The app belongs to the one whose link has set it up: use its document.";

/** Who is let in, or kept out, may be another one by now. */
const AGAIN_MS = 45_000;
const FIRST_PAUSE_MS = 1_000;
const LONGEST_PAUSE_MS = 15_000;

/** Whether the control plane has accepted it. Fails with the reason when it may not be used. */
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

/** The server doesn't store the session, so the app's page hands it over again after each restart. */
export function keepSignedIn(needs: SettingsNeeds): void {
  const { store, desktop } = needs;
  if (desktop?.meta.desktopBootstrap?.requireSignin) store.set({ signIn: "unchecked" });
  const check = () => followSignOut(needs).then(() => requireSignIn(needs));
  let isReady = false;
  let latest = 0;
  const look = ({ phase }: State) => {
    const wasReady = isReady;
    isReady = phase.name === "ready";
    if (!isReady || wasReady) return;
    const turn = ++latest;
    const isWanted = () => isReady && turn === latest;
    void untilDone(check, isWanted).then(
      () => desktop && untilDone(() => renewSession(needs, desktop), isWanted),
    );
  };
  store.subscribe(() => look(store.get()));
  setInterval(() => void (isReady && check().catch(() => {})), AGAIN_MS);
}

/** One failed request must not shut anybody out until the next start. */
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

/** People sign out in other windows and at other servers of theirs as well, also while this one is closed. */
async function followSignOut(needs: SettingsNeeds): Promise<void> {
  const signOuts = await countSignOuts(needs.server);
  // Read after that: whoever signs in meanwhile knows of all these.
  const organisation = recallOrganisation(needs.memory);
  if (!organisation || signOuts <= organisation.signOuts) return;
  await whileSigning(needs.store, "out", () => forgetSignIn(needs));
}

async function renewSession({ server, store }: SettingsNeeds, desktop: DesktopBridge): Promise<void> {
  if (await hasSession(server)) return;
  // It may take a while: the password store asks for its password.
  await whileSigning(store, "in", () => handSessionOver(server, desktop));
}

async function handSessionOver(server: SettingsClient, desktop: DesktopBridge): Promise<void> {
  // Read for each attempt: the person may have signed out since the last.
  const kept = await readKept(desktop);
  if (!kept) return;
  await server.asHost("PUT", "/orvik-session", kept.session);
  // After it: Automations wait for the models that come with a session. Somebody may have signed out meanwhile.
  const { runner, session } = (await readKept(desktop)) ?? {};
  if (runner && session?.token === kept.session.token) {
    await desktop.invokeDesktop("automationRunnerConfigure", record(runner));
  }
}

/** Lets the page say so for as long as it takes. */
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

/** Looks whether the app may be used. Fails while that can't be found out. */
export async function requireSignIn(needs: SettingsNeeds): Promise<void> {
  const { server, store, desktop } = needs;
  const config = await desktop?.invokeDesktop("getDesktopBootstrapConfig");
  const { host = "" } = parseAddress(config?.baseUrl) ?? {};
  store.set({ isLinked: config?.fromFile === true, linkedHost: host });
  if (!desktop || !config?.requireSignin) return letIn(store);
  const kept = await readKept(desktop);
  if (!kept) return store.set({ signIn: "needed" });
  const verdict = isOfLinkedCloud(kept.session, config) ? await ask(server, kept.session) : undefined;
  // Somebody has signed in or out meanwhile.
  if ((await readKept(desktop))?.session.token !== kept.session.token) return requireSignIn(needs);
  // Where it can't be stored, it holds until the app ends. What somebody signs in with just now must not be replaced.
  if (verdict !== undefined && !store.get().signing) {
    await keepVerdict(desktop, kept, verdict).catch(() => {});
  }
  const problem = verdict === undefined ? OTHER_ORGANISATION : findProblem(kept, verdict);
  if (!problem) return letIn(store);
  const isNews = store.get().signIn !== "needed";
  store.set({ signIn: "needed", ...(isNews && { notice: { tone: "error", text: problem } }) });
}

/** What kept them out is no news any more. */
function letIn(store: Store): void {
  store.set({ ...(store.get().signIn === "needed" && { notice: undefined }), signIn: "fine" });
}

function findProblem({ isConfirmed, refusal }: KeptSession, verdict: string): string | undefined {
  if (verdict === "accepted" || (AWAY.has(verdict) && isConfirmed)) return undefined;
  return REFUSALS.get(verdict) ?? REFUSALS.get(refusal) ?? AWAY.get(verdict) ?? UNANSWERED;
}

/** A word of the control plane holds until its next one, also over a restart. */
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

/** Where no link has set up the app, it belongs to no organisation in particular. */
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

async function readKept(desktop: DesktopBridge): Promise<KeptSession | undefined> {
  const kept = await desktop.invokeDesktop("organisationSessionRead");
  if (!kept) return undefined;
  const { baseUrl, token, orgId, runner, isConfirmed, refusal } = record(JSON.parse(kept));
  const session = { baseUrl: text(baseUrl), token: text(token), orgId: text(orgId) };
  // Older versions kept it without the last two.
  return { session, runner, isConfirmed: isConfirmed !== false, refusal: text(refusal) };
}
