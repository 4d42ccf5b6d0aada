// Gives the browser its proxy. A proxy that wants a login is reached through our own forwarder, which knows the login.

import { KeyedChain } from "@tidewell/base/keyed-chain.ts";
import type { BrowserProxySettings } from "@tidewell/types";
import type { Partition } from "../../shell/index.ts";
import { type Forwarder, startForwarder } from "./forwarder.ts";
import { readProxySettings, shownProxy, type Upstream } from "./settings.ts";

export class ProxyControl {
  readonly #partition: () => Pick<Partition, "setProxy">;
  readonly #env: NodeJS.ProcessEnv;
  readonly #changes = new KeyedChain();
  #upstream: Upstream | null = null;
  #forwarder: Forwarder | undefined;

  constructor(partition: () => Pick<Partition, "setProxy">, env: NodeJS.ProcessEnv = process.env) {
    this.#partition = partition;
    this.#env = env;
  }

  get current(): BrowserProxySettings | null {
    return shownProxy(this.#upstream);
  }

  async set(settings: unknown): Promise<BrowserProxySettings | null> {
    const upstream = readProxySettings(settings, this.#env);
    await this.#changes.run("", async () => {
      const forwarder = upstream?.credentials && (await startForwarder(upstream));
      try {
        await this.#partition().setProxy(upstream && proxyServer(upstream, forwarder));
      } catch (error) {
        forwarder?.close();
        throw error;
      }
      this.#forwarder?.close();
      this.#forwarder = forwarder;
      this.#upstream = upstream;
    });
    return this.current;
  }
}

function proxyServer({ scheme, host, port, bypass }: Upstream, forwarder: Forwarder | undefined) {
  if (forwarder) return { scheme: "http" as const, host: "127.0.0.1", port: forwarder.port, bypass };
  return { scheme, host, port, bypass };
}
