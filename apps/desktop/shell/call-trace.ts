// Logs each call that moves, hides or closes a tab's view, a window or a page, before the call is made. Helps to find
// out why one of them was suddenly gone.
import { ChromiumPage } from "./chromium/chromium-page.ts";
import { ScreencastView } from "./tab-view.ts";
import { ChromiumWindow } from "./window.ts";

const OPERATIONS: [label: string, prototype: object, method: string][] = [
  ["TabView.place", ScreencastView.prototype, "place"],
  ["TabView.hide", ScreencastView.prototype, "hide"],
  ["AppWindow.close", ChromiumWindow.prototype, "close"],
  ["Page.close", ChromiumPage.prototype, "close"],
];
const MAX_LENGTH = 180;

export function installCallTrace(
  write: (line: string) => void = console.error,
  operations: typeof OPERATIONS = OPERATIONS,
): void {
  for (const [label, prototype, method] of operations) {
    const original: unknown = Reflect.get(prototype, method);
    if (typeof original !== "function") continue;
    Reflect.set(prototype, method, function (this: unknown, ...args: unknown[]): unknown {
      write(`[browser-trace] ${label} ${args.map(summary).join(" ")}`);
      return Reflect.apply(original, this, args);
    });
  }
  write("[browser-trace] installed");
}

function summary(value: unknown): string {
  try {
    if (value === undefined || value === null) return "";
    const text = typeof value === "object" ? JSON.stringify(value) : String(value);
    return text.length > MAX_LENGTH ? `${text.slice(0, MAX_LENGTH)}...` : text;
  } catch {
    return "?";
  }
}
