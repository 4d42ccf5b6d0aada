/*
 * Checks how addresses are written for a lookup in the system's connection tables, then the lookup
 * itself with real connections. A server in this process accepts sockets from child programs that
 * run first as the administrator, then as another user, and each accepted socket is judged while
 * its program still holds the other end.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { createServer, type Socket, type TcpNetConnectOpts } from "node:net";
import { networkInterfaces } from "node:os";
import { expect, it, onTestFinished } from "vitest";
import { endInTable, isFromOwnUser } from "./connection-owner.ts";

// Port 8080 is 1F90 in hex. The bytes 7F 00 00 01 turn round within their group of four to
// 0100007F, and a zone such as "%eth0" is dropped.
it.each([
  ["127.0.0.1", "0000000000000000FFFF00000100007F:1F90"],
  ["::1", "00000000000000000000000001000000:1F90"],
  ["::ffff:127.0.0.2", "0000000000000000FFFF00000200007F:1F90"],
  ["fe80::1:2%eth0", "000080FE000000000000000002000100:1F90"],
])("writes %s as the system's tables do", (address, expected) => {
  expect(endInTable(address, 8080)).toBe(expected);
});

const SHORT = ["127.0.0.1", "0.0.0.0", "::ffff:127.0.0.1", "::ffff:7f00:1", "::ffff:0.0.0.0"];
/** Many containers have no addresses of the sixth version. */
const LONG = networkInterfaces().lo?.some(({ address }) => address === "::1") ? ["::1", "::"] : [];

// Only the administrator can start a program as another user.
it.runIf(process.platform === "linux" && process.getuid?.() === 0).each([
  ["127.0.0.1", SHORT],
  ["::", [...SHORT, "127.1.2.3", "::ffff:127.1.2.3", ...LONG]],
])("tells who connects to a server on %s, by whatever name they reach it", async (address, names) => {
  const server = createServer().listen(0, address);
  await once(server, "listening");
  onTestFinished(() => void server.close());
  const { port } = Object(server.address());
  const connect = async (uid: number, ways: Omit<TcpNetConnectOpts, "port">[]) => {
    const sockets: Socket[] = [];
    // Without the removal, the second round's sockets would also land in the first round's array.
    server.removeAllListeners("connection").on("connection", (socket) => sockets.push(socket));
    const program = `for (const way of ${JSON.stringify(ways)}) require("net").connect({ port: ${port}, ...way })`;
    // The other user may have no access to the folder the tests run in.
    const child = spawn(process.execPath, ["-e", program], { uid, cwd: "/", stdio: "ignore" });
    onTestFinished(() => void child.kill());
    await expect.poll(() => sockets.length).toBe(ways.length);
    onTestFinished(() => sockets.forEach((socket) => void socket.destroy()));
    return sockets;
  };
  const own = await connect(
    0,
    names.map((host) => ({ host })),
  );
  expect(own.map(isFromOwnUser)).toEqual(names.map(() => true));
  // From the same port, too, at another address.
  const samePort = { host: "127.0.0.1", localAddress: "127.0.0.2", localPort: own[0]?.remotePort };
  // The first connection shares its client port with one of the administrator's, so comparing
  // ports without addresses would find the wrong row.
  const other = await connect(12345, [samePort, ...names.map((host) => ({ host }))]);
  expect(other.map(isFromOwnUser)).toEqual([false, ...names.map(() => false)]);
});
