// One connection of the engine and the helper that serves it: both end together.
import { spawn } from "node:child_process";
import type { Socket } from "node:net";
import type { Readable, Writable } from "node:stream";
import { isRecord } from "@tidewell/base/values.ts";
import type { ComputerUseControl, ComputerUseState } from "@tidewell/types";

/**
 * Both limits count the characters of a string, not bytes.
 */
const MAX_ENGINE_TEXT = 1_048_576;
const MAX_HELPER_TEXT = 16_777_216;
const KILL_AFTER_MS = 2_000;
const UI_METHOD = "tidewell/ui";
/** All that the agent may ask of a helper. */
const METHODS = new Set<unknown>([
  "initialize",
  "ping",
  "tools/list",
  "tools/call",
  "notifications/initialized",
  "notifications/cancelled",
]);

export class HelperConnection {
  ui: ComputerUseState | undefined;
  readonly #id: string;
  readonly #socket: Socket;
  readonly #helper;
  readonly #onClose: () => void;
  #isClosed = false;

  /**
   * A helper that can't be started is reported later by its "error" event, so the constructor
   * returns normally and the connection then closes itself.
   */
  constructor(id: string, socket: Socket, executable: string, onClose: () => void) {
    this.#id = id;
    this.#socket = socket;
    this.#onClose = onClose;
    this.#helper = spawn(executable, ["mcp-hosted"], { stdio: ["pipe", "pipe", "ignore"] });
    const close = () => this.close();
    for (const event of ["end", "error", "close"]) socket.on(event, close);
    for (const event of ["error", "exit"]) this.#helper.on(event, close);
    const { stdin, stdout } = this.#helper;
    stdin.on("error", close);
    this.#follow(socket, MAX_ENGINE_TEXT, (line) => this.#fromEngine(line));
    this.#follow(stdout, MAX_HELPER_TEXT, (line) => this.#fromHelper(line));
  }

  decide({ id, action, windowId }: ComputerUseControl): void {
    const message = { jsonrpc: "2.0", method: UI_METHOD, params: { id, action, windowId } };
    this.#helper.stdin.write(`${JSON.stringify(message)}\n`);
  }

  /**
   * The flag is set first because destroying the socket and ending the helper raise the very
   * events that call this method again.
   */
  close(): void {
    if (this.#isClosed) return;
    this.#isClosed = true;
    this.#onClose();
    this.#socket.destroy();
    const helper = this.#helper;
    helper.stdin.end();
    // A helper that has already ended has one of these codes set, and there is nothing left to
    // signal.
    if (helper.exitCode !== null || helper.signalCode !== null) return;
    helper.kill("SIGTERM");
    // The timer is unreferenced so that it alone doesn't keep the app from quitting.
    const timer = setTimeout(() => helper.kill("SIGKILL"), KILL_AFTER_MS).unref();
    helper.once("exit", () => clearTimeout(timer));
  }

  #fromEngine(line: string): void {
    // A line that doesn't parse throws here, and #follow answers by closing the connection.
    const message: unknown = JSON.parse(line);
    if (isRecord(message) && message.jsonrpc === "2.0" && METHODS.has(message.method)) {
      this.#pass(this.#socket, this.#helper.stdin, line);
      return;
    }
    const error = { code: -32601, message: "Method not available to the agent." };
    const id = isRecord(message) ? (message.id ?? null) : null;
    this.#pass(this.#socket, this.#socket, JSON.stringify({ jsonrpc: "2.0", id, error }));
  }

  #fromHelper(line: string): void {
    const message: unknown = JSON.parse(line);
    if (isRecord(message) && message.method === UI_METHOD) this.#show(message.params);
    else this.#pass(this.#helper.stdout, this.#socket, line);
  }

  #show(params: unknown): void {
    if (!isRecord(params)) return;
    const { id, phase } = params;
    if (phase === "closed") this.ui = undefined;
    else if (typeof id === "string") {
      // Fields merge into the earlier state: { phase: "ask", text: "Click?" } followed by { phase:
      // "wait" } leaves the phase "wait" with the same text. The connection's id and pid come
      // last, so the helper's params can't replace them.
      this.ui = { ...this.ui, ...params, id, connectionId: this.#id, helperPid: this.#helper.pid };
    }
  }

  /** Passes a line on. If the receiving side reads slowly, the sending side has to wait. */
  #pass(from: Readable, to: Writable, line: string): void {
    // When write returns false the line is still queued. If the sender is paused already, a resume
    // is already waiting for "drain".
    if (to.write(`${line}\n`) || from.isPaused()) return;
    from.pause();
    to.once("drain", () => from.resume());
  }

  /** Reads whole lines, each one JSON message. Anything else, or a line without an end, ends the connection. */
  #follow(source: Readable, maxLength: number, onLine: (line: string) => void): void {
    let rest = "";
    source.setEncoding("utf8").on("data", (text: string) => {
      rest += text;
      // The check comes before the split, so it covers all the text at hand, even if that holds
      // several lines.
      if (rest.length > maxLength) return this.close();
      // The remainder never holds a line break, so only the new text needs a look. For example,
      // '{"a":1}\n{"b"' yields one line and keeps '{"b"' for later.
      if (!text.includes("\n")) return;
      const lines = rest.split("\n");
      rest = lines.pop() ?? "";
      try {
        for (const line of lines) if (!this.#isClosed) onLine(line);
      } catch {
        this.close();
      }
    });
  }
}
