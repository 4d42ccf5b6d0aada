// Runs the sandbox page and an App's document. The test controls the clock, the focus and the messages.
import { runInNewContext } from "node:vm";
import { expect, test } from "vitest";
import { MCP_APP_SANDBOX_PROXY_SCRIPT } from "./sandbox.ts";

/**
 * Given to the page in its query, and used as the origin of the host's messages. The two must
 * agree, or the page ignores the host.
 */
const HOST = "https://host.example";
const RESOURCE = { method: "ui/notifications/sandbox-resource-ready", params: { html: "" } };
const CALL = { method: "tools/call", params: {} };

// biome-ignore lint/suspicious/noExplicitAny: messages of every kind
type Message = any;

/**
 * Plays the browser's event targets. Events are trusted and carry no ports unless a test says
 * otherwise, because the page drops untrusted messages and counts the ports of the handshake.
 */
class Target {
  readonly #listeners = new Map<string, ((event: object) => void)[]>();

  addEventListener(type: string, listener: (event: object) => void): void {
    this.#listeners.set(type, [...(this.#listeners.get(type) ?? []), listener]);
  }

  emit(type: string, event: object): void {
    for (const listener of this.#listeners.get(type) ?? [])
      listener({ isTrusted: true, ports: [], ...event });
  }
}

class Port extends Target {
  other: Port | undefined;
  /** Messages that were sent but not delivered. They arrive only when the test says so. */
  static underWay: (() => void)[] | undefined;

  /**
   * Delivers at once, within the call, so a test can read the result right after it sends a
   * message. While `underWay` holds a list, the delivery is put there instead.
   */
  postMessage(data: Message): void {
    const arrive = () => this.other?.emit("message", { data });
    if (Port.underWay) Port.underWay.push(arrive);
    else arrive();
  }

  start(): void {}
  close(): void {}
}

class Channel {
  readonly port1 = new Port();
  readonly port2 = new Port();

  constructor() {
    this.port1.other = this.port2;
    this.port2.other = this.port1;
  }
}

/**
 * Has `data` as a getter on the prototype, like a browser's MessageEvent. It looks up the own
 * property, so it also works when called on the plain objects that `emit` passes.
 */
class PortEvent {
  get data(): Message {
    return Object.getOwnPropertyDescriptor(this, "data")?.value;
  }
}

/** Opens a sandbox page whose App was delivered. */
function openSandbox(origin = "https://server.example") {
  // Both scripts read this one clock, so the times of clicks and calls can be compared exactly.
  const clock = { now: 0, hasFocus: true };
  const toHost: Message[] = [];
  const host = { postMessage: (message: Message) => toHost.push(message) };
  const frames: { contentWindow: object; srcdoc?: string }[] = [];
  const page = new Target();
  const performance = { timeOrigin: 0, now: () => clock.now };
  // The page makes one frame at its start and another for each delivery, so the last one belongs
  // to the present App. Each has its own `contentWindow` object, by which the page recognises the
  // sender.
  const createElement = () => {
    const frame = { contentWindow: { postMessage() {} }, style: {}, setAttribute() {}, replaceWith() {} };
    frames.push(Object.assign(new Target(), frame));
    return frames.at(-1);
  };
  // `top` must differ from the window itself, or the page refuses to start.
  const window = Object.assign(page, {
    ...{ parent: host, top: host, origin },
    location: { search: `?hostOrigin=${HOST}` },
  });
  const document = { referrer: "", body: { append() {} }, createElement };
  // The timer never fires. The page's limit of 1000 ms therefore plays no part here, and each
  // verdict comes from the bootstrap's answer.
  const timers = { setTimeout: () => 0, clearTimeout() {} };
  runInNewContext(MCP_APP_SANDBOX_PROXY_SCRIPT, {
    window,
    document,
    performance,
    URLSearchParams,
    URL,
    ...timers,
  });

  const fromHost = (data: Message, origin = HOST) => page.emit("message", { source: host, origin, data });
  // `rest` comes last, so a test can replace the source, the origin or the trust of a message.
  const fromApp = (data: Message, rest: object = {}) =>
    page.emit("message", { source: frames.at(-1)?.contentWindow, origin: "null", data, ...rest });
  // Sends the resource, takes the bootstrap out of the new frame's `srcdoc` and runs it with `app`
  // as its window. What it posts to its parent returns to the page through `fromApp`, ports
  // included, which completes the handshake.
  const deliver = () => {
    fromHost(RESOURCE);
    const app = Object.assign(new Target(), {
      parent: { postMessage: (data: Message, _to: string, ports: Port[]) => fromApp(data, { ports }) },
    });
    const [, bootstrap = ""] = /<script>(.*)<\/script>/s.exec(frames.at(-1)?.srcdoc ?? "") ?? [];
    // The class is handed in as a global, and the added statement looks whether it is still there
    // after the bootstrap has run.
    runInNewContext(`${bootstrap}; app.canCall = typeof RTCPeerConnection !== "undefined";`, {
      ...{ app, RTCPeerConnection: class {} },
      ...{ window: app, document: { hasFocus: () => clock.hasFocus }, performance },
      ...{ EventTarget: Target, MessagePort: Port, MessageChannel: Channel, MessageEvent: PortEvent },
    });
    return app;
  };
  return { clock, toHost, fromHost, fromApp, deliver };
}

const calls = (toHost: Message[]) =>
  toHost.flatMap(({ method, params }) =>
    method === CALL.method ? params._meta["tidewell/userInteraction"] : [],
  );

test("an App finds no way to call others, which no content policy closes", () => {
  expect(openSandbox().deliver()).toMatchObject({ canCall: false });
});

test("only the host page delivers an App, and only the App speaks for itself", () => {
  const { toHost, fromHost, fromApp, deliver } = openSandbox();
  fromHost(RESOURCE, "https://other.example");
  expect(toHost.map(({ method }) => method)).toEqual(["ui/notifications/sandbox-proxy-ready"]);
  deliver();
  // Empties the array in place, as the host keeps pushing to this same one.
  toHost.length = 0;
  // Each of these three calls breaks just one of the page's conditions. The fourth meets them all
  // and gets through, marked false as there was no click.
  fromApp(CALL, { origin: "https://evil.example" });
  fromApp(CALL, { source: {} });
  fromApp(CALL, { isTrusted: false });
  expect(toHost).toEqual([]);
  fromApp(CALL);
  expect(calls(toHost)).toEqual([false]);
});

// The limit is inclusive: with the click at 10000, a call at 11500 counts and one at 11501
// doesn't.
test.each<[string, { afterMs: number; hasFocus?: boolean; isUsedUp?: boolean }, boolean]>([
  ["just before it", { afterMs: 0 }, true],
  ["1500 ms before it", { afterMs: 1500 }, true],
  ["1501 ms before it", { afterMs: 1501 }, false],
  ["before the App lost the focus", { afterMs: 0, hasFocus: false }, false],
  ["that another call has used up", { afterMs: 0, isUsedUp: true }, false],
])("a call after a click %s: %o", (_case, { afterMs, hasFocus = true, isUsedUp = false }, expected) => {
  const { clock, toHost, fromApp, deliver } = openSandbox();
  const app = deliver();
  clock.now = 10_000;
  app.emit("click", { composedPath: () => [] });
  if (isUsedUp) fromApp(CALL);
  clock.now += afterMs;
  clock.hasFocus = hasFocus;
  fromApp(CALL);
  expect(calls(toHost).at(-1)).toBe(expected);
});

test.each([
  ["is asked about too late", ["click", "call"], 1500],
  ["came before the click", ["call", "click"], 0],
])("a call that %s is not the user's", (_case, steps, askedAfterMs) => {
  const { clock, toHost, fromApp, deliver } = openSandbox();
  const app = deliver();
  const underWay: (() => void)[] = [];
  Port.underWay = underWay;
  // In the first case the click is at 1 and the call at 2, but the question arrives at 1502. In
  // the second the call is at 1 and the click at 2, so a click exists when the question arrives,
  // yet it is younger than the call.
  for (const step of steps) {
    clock.now += 1;
    if (step === "call") fromApp(CALL);
    else app.emit("click", { composedPath: () => [] });
  }
  // Must be reset before the delivery, so that the answers arrive at once. The field is static and
  // would otherwise also hold up the messages of later tests.
  Port.underWay = undefined;
  clock.now += askedAfterMs;
  for (const arrive of underWay) arrive();
  expect(calls(toHost)).toEqual([false]);
});

test("the page does not start for an App that frames it itself", () => {
  expect(() => openSandbox("null")).toThrow("Invalid MCP App sandbox embedding context.");
});
