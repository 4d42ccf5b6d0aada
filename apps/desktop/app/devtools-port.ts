// Where tools on this machine may drive the built-in browser, and further switches for Chromium.
import { createServer } from "node:net";
import type { SwitchTarget } from "../shell/index.ts";

const PORTS = [9223, 9224, 9225, 9226, 9227];
const MAX_PORT = 65_535;
const HOST = "127.0.0.1";

/** 0 when there is none. */
export async function chooseDevToolsPort(
  wanted: string | undefined,
  isFree: (port: number) => Promise<boolean> = canListen,
): Promise<number> {
  const port = Number.parseInt(wanted?.trim() ?? "", 10);
  if (port > MAX_PORT) return 0;
  if (port > 0) return port;
  for (const candidate of PORTS) if (await isFree(candidate)) return candidate;
  return 0;
}

export function devToolsSwitches(port: number): Switch[] {
  if (port === 0) return [];
  return [
    ["remote-debugging-port", String(port)],
    ["remote-debugging-address", HOST],
  ];
}

export type Switch = [name: string, value?: string];

/** The switches of a text such as "--disable-gpu lang=de". */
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

function canListen(port: number): Promise<boolean> {
  return new Promise((resolve) => {
    const server = createServer();
    server.once("error", () => resolve(false));
    server.listen(port, HOST, () => server.close(() => resolve(true)));
  });
}
