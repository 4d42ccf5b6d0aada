// Drives a Chromium without a window from a test. Its process and profile are gone when the tests end.
import { spawn } from "node:child_process";
import { mkdirSync, mkdtempSync } from "node:fs";
import { join } from "node:path";
import { Duplex, type Readable, Writable } from "node:stream";
import { withDeadline } from "@tidewell/base/deadline.ts";
import { onTestFinished } from "vitest";
import { until } from "./server.ts";
import { sharedProfiles } from "./shared-profiles.ts";

export interface BrowserPage {
  /** Returns the value of an expression, which must be plain JSON, or undefined if the document has gone meanwhile. */
  evaluate(expression: string): Promise<unknown>;
  /** Reloads the page, and settles when the old document is gone. */
  reload(): Promise<void>;
  /** Moves the pointer, as the user's mouse does. */
  point(x: number, y: number): Promise<void>;
  click(x: number, y: number, clickCount?: number): Promise<void>;
  /** Types like the user's keyboard, into the element with the focus. */
  type(text: string): Promise<void>;
  press(key: "Enter" | "Escape" | "Tab" | "Ctrl+C" | "Ctrl+`" | "Ctrl+," | "Ctrl++"): Promise<void>;
  /** Sends any other command of the DevTools protocol. */
  command: Send;
}

const FLAGS = [
  "--headless=new",
  "--no-sandbox",
  "--disable-gpu",
  "--disable-dev-shm-usage",
  "--no-first-run",
  "--disable-background-networking",
  "--disable-component-update",
  // Only this computer can be reached.
  "--host-resolver-rules=MAP * ~NOTFOUND, EXCLUDE 127.0.0.1",
  "--remote-debugging-pipe",
  // Without processes that no test needs. They take most of the time of a start.
  "--enable-features=NetworkServiceInProcess2",
  "--disable-features=SpareRendererForSitePerProcess,WebUIOmniboxPopup,WebUIOmniboxAimPopup,WebUIOmniboxFullPopup",
];

/** Opens a page in a profile of its own, which is gone when the test ends. */
export async function openPage(url: string): Promise<BrowserPage> {
  browser ??= startBrowser();
  const send = await browser;
  const { browserContextId } = await send("Target.createBrowserContext", {});
  onTestFinished(() => send("Target.disposeBrowserContext", { browserContextId }));
  const { targetId } = await send("Target.createTarget", { url, browserContextId, newWindow: true });
  const page = await attach(send, targetId);
  // Let every page have the keyboard. Otherwise only one of several windows would have it, but each stands for a person
  // at another computer.
  await page.command("Emulation.setFocusEmulationEnabled", { enabled: true });
  return page;
}

/** The browser for all test files of a process. Starting one takes longer than most tests that use it. */
let browser: Promise<Send> | undefined;

async function startBrowser(): Promise<Send> {
  const profiles = sharedProfiles(process.ppid);
  mkdirSync(profiles, { recursive: true });
  const profile = mkdtempSync(join(profiles, "p-"));
  const child = spawn("chromium", [...FLAGS, `--user-data-dir=${profile}`, "--no-startup-window"], {
    // Without this locale, it opens only files with ASCII names.
    env: {
      ...process.env,
      ...{ HOME: profile, TMPDIR: profile, LC_ALL: "C.UTF-8" },
      // The run finds its browsers at the end by this variable.
      TIDEWELL_TEST_PROFILES: profiles,
    },
    stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"],
    detached: true,
  });
  child.unref();
  const [, , , commands, answers] = child.stdio;
  if (!(commands instanceof Writable) || !(answers instanceof Duplex)) throw new Error("No pipes");
  return connect(commands, answers);
}

const CTRL = 2;

/** Drives the first page of a running Chromium. */
export async function drivePage(send: Send): Promise<BrowserPage> {
  const target = await until(async () => {
    const { targetInfos } = await send("Target.getTargets", {});
    // Skip the empty window that the built-in browser keeps beside its tabs.
    return targetInfos.find(
      ({ type, url }: { type: string; url: string }) =>
        type === "page" && !url.startsWith("about:blank#kept-"),
    );
  });
  return attach(send, target.targetId);
}

async function attach(send: Send, targetId: string): Promise<BrowserPage> {
  const { sessionId } = await send("Target.attachToTarget", { targetId, flatten: true });
  const evaluate = async (expression: string): Promise<unknown> => {
    const evaluation = send("Runtime.evaluate", { expression, returnByValue: true }, sessionId);
    const { result } = await evaluation.catch((error) => {
      if (/navigated|closed|crashed/.test(error.message)) return { result: {} };
      throw error;
    });
    return result.value;
  };
  const point = async (x: number, y: number): Promise<void> => {
    await send("Input.dispatchMouseEvent", { type: "mouseMoved", x, y }, sessionId);
  };
  onTestFinished(async ({ task }) => {
    const [error] = task.result?.errors ?? [];
    // Runs before the page is closed. A page that hangs must not hide the failure.
    if (error) error.message += `\n\nThe page: ${await withDeadline(5000, endOfPage).catch(String)}`;
  });
  const endOfPage = () =>
    evaluate(`[location.href, document.activeElement?.outerHTML.slice(0, 300), document.body?.innerText.slice(-1500)]
      .join("\\n")`);
  return {
    command: (method, params) => send(method, params, sessionId),
    evaluate,
    async reload() {
      await evaluate("globalThis.isOld = true; location.reload()");
      await until(() => evaluate("!globalThis.isOld"));
    },
    point,
    async click(x, y, clickCount = 1) {
      await point(x, y);
      for (const type of ["mousePressed", "mouseReleased"]) {
        const event = { type, x, y, button: "left", clickCount };
        await send("Input.dispatchMouseEvent", event, sessionId);
      }
    },
    async type(text) {
      await send("Input.insertText", { text }, sessionId);
    },
    async press(key) {
      const event = {
        Enter: { key, code: key, windowsVirtualKeyCode: 13, text: "\r" },
        Escape: { key, code: key, windowsVirtualKeyCode: 27 },
        Tab: { key, code: key, windowsVirtualKeyCode: 9 },
        "Ctrl+C": { key: "c", code: "KeyC", windowsVirtualKeyCode: 67, modifiers: CTRL },
        "Ctrl+,": { key: ",", code: "Comma", windowsVirtualKeyCode: 188, modifiers: CTRL },
        "Ctrl++": { key: "+", code: "NumpadAdd", windowsVirtualKeyCode: 107, modifiers: CTRL },
        "Ctrl+`": { key: "`", code: "Backquote", windowsVirtualKeyCode: 192, modifiers: CTRL },
      }[key];
      for (const type of ["keyDown", "keyUp"]) {
        await send("Input.dispatchKeyEvent", { type, ...event }, sessionId);
      }
    },
  };
}

function connect(commands: Writable, answers: Readable): Send {
  // Each message ends with a zero byte.
  const { send, receive } = createProtocol((message) => commands.write(`${message}\0`));
  let text = "";
  answers.setEncoding("utf8").on("data", (chunk: string) => {
    const messages = `${text}${chunk}`.split("\0");
    text = messages.pop() ?? "";
    messages.forEach(receive);
  });
  return send;
}

/** Sends a command of the DevTools protocol and waits for its result. */
// biome-ignore lint/suspicious/noExplicitAny: each command has a result of its own form
export type Send = (method: string, params: object, sessionId?: string) => Promise<any>;

export function createProtocol(post: (message: string) => void): {
  send: Send;
  receive(message: string): void;
  /** Rejects the commands that can't be answered any more, as the browser has gone. */
  close(): void;
} {
  // biome-ignore lint/suspicious/noExplicitAny: see above
  const waiting = new Map<number, { method: string; resolve(result: any): void }>();
  let lastId = 0;
  let isClosed = false;
  return {
    send: (method, params, sessionId) =>
      new Promise((resolve, reject) => {
        if (isClosed) return reject(new Error(`${method}: closed`));
        lastId += 1;
        waiting.set(lastId, { method, resolve });
        post(JSON.stringify({ id: lastId, method, params, sessionId }));
      }),
    receive(message) {
      const { id, result, error } = JSON.parse(message);
      const { method, resolve } = waiting.get(id) ?? {};
      resolve?.(result ?? Promise.reject(new Error(`${method}: ${error?.message}`)));
      waiting.delete(id);
    },
    close() {
      isClosed = true;
      for (const { method, resolve } of waiting.values())
        resolve(Promise.reject(new Error(`${method}: closed`)));
      waiting.clear();
    },
  };
}
