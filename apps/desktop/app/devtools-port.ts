// The port through which tools on this machine may drive the built-in browser, and further switches for Chromium.
import type { SwitchTarget } from "../shell/index.ts";

const MAX_PORT = 65_535;
const HOST = "127.0.0.1";

/**
 * Reads the port; 0 means none. The port asks for no password: any program that reaches it has the browser with all its
 * logins.
 */
export function devToolsPort(wanted: string | undefined): number {
  const port = Number.parseInt(wanted?.trim() ?? "", 10);
  return port > 0 && port <= MAX_PORT ? port : 0;
}

export function devToolsSwitches(port: number): Switch[] {
  if (port === 0) return [];
  return [
    ["remote-debugging-port", String(port)],
    ["remote-debugging-address", HOST],
  ];
}

export type Switch = [name: string, value?: string];

/** Splits a text such as "--disable-gpu lang=de" into switches. */
export function extraSwitches(text: string | undefined): Switch[] {
  return (text ?? "")
    .split(/\s+/)
    .map((piece) => piece.replace(/^--/, ""))
    .filter((piece) => piece !== "")
    .map((piece) => {
      const equals = piece.indexOf("=");
      return equals > 0 ? [piece.slice(0, equals), piece.slice(equals + 1)] : [piece];
    });
}

export function addSwitches(
  app: { appendSwitch(name: string, value?: string, target?: SwitchTarget): void },
  switches: Switch[],
  target?: SwitchTarget,
): void {
  for (const [name, value] of switches) app.appendSwitch(name, value, target);
}
