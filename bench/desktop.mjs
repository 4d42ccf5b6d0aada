// Runs the built desktop app with an engine, in a process and a home of its own, and drives it through its window.
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdir, mkdtemp, readFile, rm } from "node:fs/promises";
import { createServer } from "node:net";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { WebSocket } from "undici";
import { ENGINE_ENV } from "./engine.mjs";

const ROOT = resolve(import.meta.dirname, "..");
const LIMIT_MS = 60_000;
const KEYS = {
  Tab: { windowsVirtualKeyCode: 9 },
  Enter: { windowsVirtualKeyCode: 13, text: "\r" },
};
/** Runs in the app and answers questions about its memory. */
const WITNESS = `
  import { writeHeapSnapshot } from "node:v8";
  import { memoryInUse } from "${import.meta.resolve("./growth.mjs")}";
  process.on("message", async (file) => process.send(file ? writeHeapSnapshot(file) : await memoryInUse()));
  process.channel.unref();
`;

/** Starts the app. `prepare` fills the home and the profile. */
export async function startDesktop({ prepare = async (..._places) => {}, env = {} } = {}) {
  const home = await mkdtemp(join(tmpdir(), "tidewell-bench-"));
  const userData = join(home, "profile");
  await mkdir(userData);
  const begin = performance.now();
  await prepare(home, userData);
  const preparedMs = performance.now() - begin;
  const browserPort = await freePort();
  const witness = `data:text/javascript,${encodeURIComponent(WITNESS)}`;
  const script = join(ROOT, "dist/tidewell-desktop.js");
  const child = spawn(process.execPath, ["--expose-gc", "--import", witness, script], {
    cwd: home,
    env: {
      PATH: process.env.PATH,
      HOME: home,
      TMPDIR: home,
      SHELL: "/bin/sh",
      PS1: "$ ",
      TIDEWELL_DESKTOP_USERDATA: userData,
      TIDEWELL_DESKTOP_EXTRA_LAUNCH_ARGS: "disable-gpu disable-dev-shm-usage remote-debugging-port=0",
      TIDEWELL_DESKTOP_REMOTE_DEBUG_PORT: String(browserPort),
      ...ENGINE_ENV,
      TIDEWELL_ENGINE_V2_PREVIEW: "off",
      ...env,
    },
    stdio: ["ignore", "ignore", "inherit", "ipc"],
  });
  const ended = once(child, "exit");
  const stop = async () => {
    child.kill();
    await ended;
    await rm(home, { recursive: true, force: true, maxRetries: 20 });
  };
  try {
    const portFile = join(userData, "web/app/DevToolsActivePort");
    const text = await until("the window", () => readFile(portFile, "utf8").catch(() => undefined));
    const ports = [Number.parseInt(text, 10), browserPort];
    const targets = async () => (await Promise.all(ports.map(targetsAt))).flat();
    const isWindow = ({ type, url }) => type === "page" && url.startsWith("file:");
    const window = await until("the page", async () => (await targets()).find(isWindow));
    const send = await connect(window.webSocketDebuggerUrl);
    const ask = async (file) => {
      child.send(file);
      return (await once(child, "message"))[0];
    };
    return {
      ...{ userData, preparedMs, pid: Number(child.pid), send, targets, stop, ...drive(send) },
      memory: () => ask(""),
      /** Writes a heap snapshot, which shows what has grown. */
      writeHeapSnapshot: ask,
    };
  } catch (error) {
    await stop();
    throw error;
  }
}

/** Actions of a person in the window, and of programs through the page. */
function drive(send) {
  /** Evaluates an expression in the app's page. Returns its JSON value; a promise is awaited. */
  const evaluate = async (expression) => {
    const options = { expression, awaitPromise: true, returnByValue: true, userGesture: true };
    const { result, exceptionDetails } = await send("Runtime.evaluate", options);
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value;
  };
  const clickAt = async (x, y) => {
    for (const type of ["mousePressed", "mouseReleased"])
      await send("Input.dispatchMouseEvent", { type, x, y, button: "left", clickCount: 1 });
  };
  const press = async (...keys) => {
    for (const key of keys) {
      const event = { key, code: key, ...KEYS[key] };
      await send("Input.dispatchKeyEvent", { type: "keyDown", ...event });
      await send("Input.dispatchKeyEvent", { type: "keyUp", ...event });
    }
  };
  return {
    ...{ evaluate, press },
    isReady: () =>
      until("the engine", () => evaluate('globalThis.__tidewellControl?.snapshot().phase === "ready"')),
    /** Runs one of the actions that the page offers to programs. */
    async act(id, args = {}) {
      const { ok, error } = await evaluate(`__tidewellControl.execute("${id}", ${JSON.stringify(args)})`);
      if (!ok) throw new Error(error);
    },
    /** Sends a request to the built-in browser. */
    browser: (request, ...args) =>
      evaluate(`__TIDEWELL_DESKTOP__.browser.${request}(${args.map((one) => JSON.stringify(one)).join()})`),
    /** Clicks the button with this name. Found and clicked in one step, as its list may move at any time. */
    click: (name) =>
      until(`the button "${name}"`, () =>
        evaluate(`(() => {
          const isMeant = (button) => [button.ariaLabel, button.innerText].includes("${name}");
          const button = [...document.querySelectorAll("button")].find(isMeant);
          button?.click();
          return button !== undefined;
        })()`),
      ),
    type: (text) => send("Input.insertText", { text }),
    /** Presses keys in the built-in browser, after a click at the top of its page. */
    async pressInTab(...keys) {
      const place = await evaluate(`(() => {
        const { x, y } = document.querySelector("tidewell-tab").getBoundingClientRect();
        return [x + 3, y + 3];
      })()`);
      await clickAt(...place);
      await press(...keys);
    },
  };
}

/** Calls `read` until it finds something, and returns that. */
export async function until(what, read) {
  for (const end = Date.now() + LIMIT_MS; Date.now() < end; await sleep(50)) {
    const found = await read();
    if (found) return found;
  }
  throw new Error(`In vain waited for ${what}`);
}

async function freePort() {
  const listener = createServer().listen(0, "127.0.0.1");
  await once(listener, "listening");
  const { port } = Object(listener.address());
  await once(listener.close(), "close");
  return port;
}

/** Lists the browser's targets: none until the browser was first needed. */
async function targetsAt(port) {
  const answer = await fetch(`http://127.0.0.1:${port}/json/list`).catch(() => undefined);
  return answer ? JSON.parse(await answer.text()) : [];
}

/** Connects, and returns the function that sends commands of the DevTools protocol. */
export async function connect(url) {
  const socket = new WebSocket(url);
  await once(socket, "open");
  const waiting = new Map();
  let lastId = 0;
  socket.onmessage = ({ data }) => {
    const { id, result, error } = JSON.parse(String(data));
    waiting.get(id)?.(error ? Promise.reject(new Error(error.message)) : result);
    waiting.delete(id);
  };
  return (method, params = {}) =>
    new Promise((resolve) => {
      lastId += 1;
      waiting.set(lastId, resolve);
      socket.send(JSON.stringify({ id: lastId, method, params }));
    });
}
