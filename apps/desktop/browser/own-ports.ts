// The ports on which this process listens: the local server, the control bridge and whatever else it serves.
import { subscribe } from "node:diagnostics_channel";
import { Server } from "node:net";
import { Emitter, type Notices } from "../shell/index.ts";

export interface PortWatch extends Notices<{ changed: undefined }> {
  readonly ports: readonly number[];
}

/** Watches this process. Call this before anything listens. */
export function watchOwnPorts(): PortWatch {
  return new OwnPorts();
}

class OwnPorts extends Emitter<{ changed: undefined }> implements PortWatch {
  readonly #ports = new Map<Server, number>();

  constructor() {
    super();
    // A port with a fixed number is noted before anybody can connect to it. One of the system's choice is known only a
    // moment later.
    subscribe("tracing:net.server.listen:asyncStart", (message) => {
      const { server, options } = Object(message);
      this.#note(server, Number(options?.port));
    });
    subscribe("tracing:net.server.listen:asyncEnd", (message) => {
      const { server } = Object(message);
      if (server instanceof Server) this.#note(server, Number(Object(server.address()).port));
    });
  }

  get ports(): number[] {
    return [...new Set(this.#ports.values())].sort((one, other) => one - other);
  }

  #note(server: unknown, port: number): void {
    if (!(server instanceof Server) || !(port > 0) || this.#ports.get(server) === port) return;
    if (!this.#ports.has(server)) {
      server.once("close", () => {
        this.#ports.delete(server);
        this.emit("changed", undefined);
      });
    }
    this.#ports.set(server, port);
    this.emit("changed", undefined);
  }
}
