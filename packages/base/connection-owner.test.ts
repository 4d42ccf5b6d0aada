import { spawn } from "node:child_process";
import { once } from "node:events";
import { createServer, type Socket } from "node:net";
import { expect, it, onTestFinished } from "vitest";
import { endsInTable, isFromOwnUser } from "./connection-owner.ts";

it.each([
  ["127.0.0.1", ["0100007F:1F90"]],
  ["::1", ["00000000000000000000000001000000:1F90"]],
  ["::ffff:127.0.0.2", ["0000000000000000FFFF00000200007F:1F90", "0200007F:1F90"]],
  ["fe80::1:2%eth0", ["000080FE000000000000000002000100:1F90"]],
])("writes %s as the system's tables do", (address, expected) => {
  expect(endsInTable(address, 8080)).toEqual(expected);
});

// Only the administrator can start a program as another user.
it.runIf(process.platform === "linux" && process.getuid?.() === 0)(
  "tells another user's connection from one's own with the same port",
  async () => {
    const server = createServer().listen(0, "127.0.0.1");
    await once(server, "listening");
    onTestFinished(() => void server.close());
    const { port } = Object(server.address());
    const connect = async (localAddress: string, localPort: number, uid: number) => {
      const program = `require("net").connect({ host: "127.0.0.1", port: ${port}, localAddress: "${localAddress}", localPort: ${localPort} })`;
      const child = spawn(process.execPath, ["-e", program], { uid, cwd: "/", stdio: "ignore" });
      onTestFinished(() => void child.kill());
      const [socket]: [Socket] = await Reflect.apply(once, undefined, [server, "connection"]);
      onTestFinished(() => void socket.destroy());
      return socket;
    };
    const own = await connect("127.0.0.1", 0, 0);
    const other = await connect("127.0.0.2", own.remotePort ?? 0, 12345);
    expect(other.remotePort).toBe(own.remotePort);
    expect([isFromOwnUser(own), isFromOwnUser(other)]).toEqual([true, false]);
  },
);
