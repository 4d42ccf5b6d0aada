// Links that were opened with the app. Only an organisation's connect link does something here, and only after the
// person has agreed; whether it is genuine is for the desktop app to say.
import type { DesktopBridge } from "../host/bridge.ts";
import { reason } from "../server/values.ts";
import { showBrand } from "./brand.ts";
import type { ConnectOffer, Store } from "./state.ts";

type AcceptedLinks = Pick<Storage, "getItem" | "setItem">;

export class ConnectLinks {
  readonly #desktop: Pick<DesktopBridge, "invokeDesktop">;
  readonly #store: Store;
  readonly #accepted: AcceptedLinks;
  readonly #onConnected: () => Promise<void>;

  /** `accepted` outlives a reload, after which the app hands over once more what it has handed over before. */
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
    for (const link of links) if (!this.#accepted.getItem(link)) await this.open(link);
  }

  async open(link: string): Promise<void> {
    if (isConnectLink(link)) await this.#offer(link);
    else this.#tell("info", `Velmora can't open this link: ${link}`);
  }

  async accept(offer: ConnectOffer): Promise<void> {
    this.decline(offer);
    await this.#guard(async () => {
      const result = await this.#desktop.invokeDesktop("connectLinkAccept", offer.link);
      if (!result.ok) return this.#tell("error", result.message);
      this.#accepted.setItem(offer.link, "accepted");
      this.#tell("info", `Connected to ${offer.organisation}.`);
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
      if (!result.ok) return this.#tell("error", result.message);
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

  #tell(tone: "info" | "error", text: string): void {
    this.#store.set({ notice: { tone, text } });
  }
}

/** Both forms are in use: "tidewell://connect?…" and "tidewell:///connect?…". */
function isConnectLink(link: string): boolean {
  return /^tidewell(-dev)?:\/\/\/?connect(\/?[?]|\/?$)/i.test(link);
}
