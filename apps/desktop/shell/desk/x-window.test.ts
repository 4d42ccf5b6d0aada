import { once } from "node:events";
import { createServer, type Socket } from "node:net";
import { expect, it, onTestFinished, vi } from "vitest";
import { until } from "../../../../tests/support/until.ts";
import { nameWindow } from "./x-window.ts";

const display = vi.hoisted(() => ({ port: 0 }));
vi.mock("node:net", async (original) => {
  const net = await original<typeof import("node:net")>();
  return { ...net, connect: () => net.connect(display.port, "127.0.0.1") };
});

const [ROOT, WINDOW] = [7, 8];
const WM_NAME = 39;

/** A fake display that can do as much as these tests need. It has one window. */
async function startDisplay() {
  const atoms: string[] = [];
  const shown = new Map<string, string>();
  const heardOf = new Set<number>();
  /** Names that the client has read. */
  const read = new Set<string>();
  let client: Socket | undefined;
  const nameOf = (atom: number) => atoms[atom - 101] ?? `${atom}`;
  const tell = (kind: number, ...numbers: number[]) => {
    const packet = Buffer.alloc(32);
    packet[0] = kind;
    for (const [index, number] of numbers.entries()) packet.writeUInt32LE(number, 4 + index * 4);
    return packet;
  };
  const answer = (request: Buffer): Buffer | undefined => {
    if (request[0] === 16) {
      const name = request.toString("latin1", 8, 8 + request.readUInt16LE(4));
      return tell(1, 0, 100 + atoms.push(name));
    }
    if (request[0] === 2) heardOf.add(request.readUInt32LE(4));
    if (request[0] === 18) {
      const length = request.readUInt32LE(20);
      name(request.readUInt32LE(8), request.toString("utf8", 24, 24 + length));
    }
    if (request[0] !== 20) return undefined;
    const text = shown.get(nameOf(request.readUInt32LE(8))) ?? "";
    read.add(text);
    const value = Buffer.from(text);
    const padded = Buffer.concat([value, Buffer.alloc(-value.length & 3)]);
    return Buffer.concat([tell(1, padded.length / 4, 0, 0, value.length), padded]);
  };
  const name = (atom: number, text: string) => {
    shown.set(nameOf(atom), text);
    if (heardOf.has(WINDOW)) client?.write(tell(28, WINDOW, atom));
  };
  const server = createServer((socket) => {
    client = socket.on("error", () => {});
    let rest = Buffer.alloc(0);
    let isGreeted = false;
    socket.on("data", (data) => {
      rest = Buffer.concat([rest, data]);
      if (!isGreeted) {
        const setup = Buffer.alloc(36);
        setup.writeUInt32LE(ROOT, 32);
        socket.write(Buffer.concat([Buffer.from([1, 0, 0, 0, 0, 0, setup.length / 4, 0]), setup]));
        isGreeted = true;
        rest = Buffer.alloc(0);
      }
      while (rest.length >= 4 && rest.length >= rest.readUInt16LE(2) * 4) {
        const length = rest.readUInt16LE(2) * 4;
        const told = answer(rest.subarray(0, length));
        if (told) socket.write(told);
        rest = rest.subarray(length);
      }
    });
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  onTestFinished(() => void server.close());
  display.port = Object(server.address()).port;
  return {
    shown,
    read,
    isWatched: () => heardOf.has(ROOT),
    open: () => client?.write(tell(16, ROOT, WINDOW)),
    /** Sets the names of the window in the order in which Chromium does. */
    show(title: string) {
      name(101 + atoms.indexOf("_NET_WM_NAME"), title);
      name(WM_NAME, title);
    },
  };
}

it("a new window bears the app's name from the start, whatever Chromium calls it", async () => {
  const { shown, read, isWatched, open, show } = await startDisplay();
  const named = nameWindow("/app/start.html", "Möwe", 0, { DISPLAY: ":1", XAUTHORITY: "/dev/null" });
  await until(isWatched);
  // The window of another program keeps its name.
  show("start.html");
  open();
  await until(() => read.has("start.html"));
  show("index.html");
  await until(() => read.has("index.html"));
  expect(shown.get("_NET_WM_NAME")).toBe("index.html");

  show("_/app/start.html");
  await until(() => shown.get("_NET_WM_NAME") === "Möwe");
  show("index.html");
  await until(() => shown.get("_NET_WM_NAME") === "Möwe");
  show("Acme Work");
  await named;
  expect(shown.get("_NET_WM_NAME")).toBe("Acme Work");
});
