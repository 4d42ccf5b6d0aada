// Handles links that were opened with the app. Only an organisation's connect link does something here, and only after
// the person has agreed. The desktop app decides whether a link is genuine.
import type { ConnectLinkFailure, ConnectLinkFailureCode } from "@tidewell/types";
import type { DesktopBridge } from "../host/bridge.ts";
import { reason } from "../server/values.ts";
import { showBrand } from "./brand.ts";
import type { ConnectOffer, Store } from "./state.ts";

export const SIGN_IN_NEXT =
  'For its models and tools, sign in with the document that it has handed out: "Settings", "Organisation".';

type AcceptedLinks = Pick<Storage, "getItem" | "setItem">;

const NEW_LINK = "Ask its administrator for a new one.";
const NO_LINK = `This isn't an organisation's link. ${NEW_LINK}`;

/** Words for refusals whose own text doesn't say what to do. */
const REFUSALS = new Map<ConnectLinkFailureCode, string>([
  ["invalid_token", NO_LINK],
  ["unknown_kid", NO_LINK],
  ["bad_signature", NO_LINK],
  ["wrong_audience", NO_LINK],
  ["malformed_claims", NO_LINK],
  ["insecure_url", `This organisation's link isn't safe: it names an address without https. ${NEW_LINK}`],
  ["replayed", `This organisation's link has been used already. ${NEW_LINK}`],
  ["expired", `This organisation's link has expired. ${NEW_LINK}`],
]);

export class ConnectLinks {
  readonly #desktop: Pick<DesktopBridge, "invokeDesktop">;
  readonly #store: Store;
  readonly #accepted: AcceptedLinks;
  readonly #onConnected: () => Promise<void>;
  /** True right after a reload, when the app repeats the links that it has handed over before. */
  #mayRepeat = true;

  /** `accepted` survives a reload, and so recognises links that the app hands over again. */
  constructor(
    desktop: Pick<DesktopBridge, "invokeDesktop">,
    store: Store,
    accepted: AcceptedLinks,
    onConnected: () => Promise<void>,
  ) {
    this.#desktop = desktop;
    this.#store = store;
    this.#accepted = accepted;
    this.#onConnected = onConnected;
  }

  async take(links: readonly string[]): Promise<void> {
    const mayRepeat = this.#mayRepeat;
    this.#mayRepeat = false;
    for (const link of links) if (!mayRepeat || !this.#accepted.getItem(link)) await this.open(link);
  }

  async open(link: string): Promise<void> {
    if (isConnectLink(link)) await this.#offer(link);
    else this.#tell("info", `Velmora can't open this link: ${link}`);
  }

  async accept(offer: ConnectOffer): Promise<void> {
    this.decline(offer);
    await this.#guard(async () => {
      const result = await this.#desktop.invokeDesktop("connectLinkAccept", offer.link);
      if (!result.ok) return this.#refuse(result);
      this.#accepted.setItem(offer.link, "accepted");
      this.#mayRepeat = false;
      const next = offer.requiresSignIn ? "" : ` ${SIGN_IN_NEXT}`;
      this.#tell("info", `Connected to ${offer.organisation}.${next}`);
      await showBrand(this.#desktop);
      await this.#onConnected();
    });
  }

  decline(offer: ConnectOffer): void {
    this.#store.set({ offers: this.#store.get().offers.filter((other) => other !== offer) });
  }

  async #offer(link: string): Promise<void> {
    await this.#guard(async () => {
      const result = await this.#desktop.invokeDesktop("connectLinkVerify", link);
      if (!result.ok) return this.#refuse(result);
      const { claims, addresses } = result;
      const others = this.#store.get().offers.filter((offer) => offer.link !== link);
      const { org, requireSignin: requiresSignIn } = claims;
      this.#store.set({ offers: [...others, { link, organisation: org.name, addresses, requiresSignIn }] });
    });
  }

  async #guard(act: () => Promise<void>): Promise<void> {
    try {
      await act();
    } catch (error) {
      this.#tell("error", reason(error));
    }
  }

  #refuse({ code, message }: ConnectLinkFailure): void {
    this.#tell("error", REFUSALS.get(code) ?? message);
  }

  #tell(tone: "info" | "error", text: string): void {
    this.#store.set({ notice: { tone, text } });
  }
}

/** Tells whether this is a connect link. Both "tidewell://connect?…" and "tidewell:///connect?…" are in use. */
function isConnectLink(link: string): boolean {
  return /^tidewell(-dev)?:\/\/\/?connect(\/?[?]|\/?$)/i.test(link);
}
