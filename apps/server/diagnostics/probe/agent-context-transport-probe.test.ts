import { once } from "node:events";
import { readFile, writeFile } from "node:fs/promises";
import { createServer, type Server, type Socket } from "node:net";
import { join } from "node:path";
import { createServer as createTlsServer } from "node:tls";
import { expect, it, onTestFinished } from "vitest";
import { startCloud } from "../../../../tests/support/cloud.ts";
import { temporaryFolder } from "../../../../tests/support/server.ts";
import { createDiagnosticTextGate } from "../text-safety.ts";
import {
  isCloudEndpointCertificateVerificationFailure,
  probeCloudEndpointTransport,
  type TransportProbeOptions,
} from "./agent-context-transport-probe.ts";
import type { TlsConnectionOptions } from "./tls-handshake.ts";

const ENDPOINT = "https://cloud.example/mcp/agent";

const probe = (endpointUrl: string | null, options: Partial<TransportProbeOptions> = {}) =>
  probeCloudEndpointTransport({
    endpointUrl,
    performProbe: true,
    textGate: createDiagnosticTextGate(),
    env: {},
    ...options,
  });

async function listen(server: Server): Promise<string> {
  const sockets: Socket[] = [];
  server.on("connection", (socket) => sockets.push(socket.on("error", () => {})));
  await once(server.listen(0, "127.0.0.1"), "listening");
  onTestFinished(() => {
    server.close();
    for (const socket of sockets) socket.destroy();
  });
  const address = server.address();
  return `https://127.0.0.1:${typeof address === "object" && address?.port}/mcp/agent`;
}

it("shows the certificate that does not verify, and sends nothing", async () => {
  const dir = await temporaryFolder();
  const cloud = await startCloud({ tls: { dir } });
  const found = await probe(`${cloud.tlsOrigin}/mcp/agent`);
  expect(found).toMatchObject({
    ...{ endpointOrigin: cloud.tlsOrigin, endpointProtocol: "https:", performed: true, skipReason: null },
    ...{ verifiedHandshake: "failed", verifyErrorCode: "DEPTH_ZERO_SELF_SIGNED_CERT" },
    ...{ dnsResolved: true, tcpConnected: true, servedChainLength: 1 },
    servedChain: [{ subjectCN: "localhost", issuerCN: "localhost", selfIssued: true }],
    ...{ tls13Handshake: "ok", tls12Handshake: "ok", tls12Protocol: "TLSv1.2" },
  });
  expect(found.servedChain[0]?.notAfter).toMatch(/\d{4}/);
  expect(isCloudEndpointCertificateVerificationFailure(found)).toBe(true);
  expect(cloud.calls).toEqual([]);

  const [cert, key] = await Promise.all(["cert.pem", "key.pem"].map((name) => readFile(join(dir, name))));
  const older = await listen(createTlsServer({ cert, key, maxVersion: "TLSv1.2" }));
  expect(await probe(older)).toMatchObject({ tls13Handshake: "failed", tls12Handshake: "ok" });
});

it("tells an endpoint that is gone from one that stalls, within one limit for all handshakes", async () => {
  const silent = createServer();
  const endpoint = await listen(silent);
  const startedAt = performance.now();
  const stalled = await probe(endpoint, { timeoutMs: 1000 });
  // The three handshakes run at once. One after another, they would take three seconds.
  expect(performance.now() - startedAt).toBeLessThan(3000);
  expect(stalled).toMatchObject({
    ...{ verifyErrorCode: "ETIMEDOUT", tls13ErrorCode: "ETIMEDOUT", tls12ErrorCode: "ETIMEDOUT" },
    ...{ tcpConnected: true, servedChainLength: null },
  });
  const cancelled = await probe(endpoint, { signal: AbortSignal.abort(), timeoutMs: 60_000 });
  expect(cancelled.verifiedHandshake).toBe("failed");

  silent.close();
  const gone = await probe(endpoint);
  expect(gone).toMatchObject({
    ...{ verifiedHandshake: "failed", verifyErrorCode: "ECONNREFUSED" },
    ...{ dnsResolved: true, tcpConnected: false, servedChainLength: null, servedChain: [] },
  });
  for (const result of [stalled, gone]) {
    expect(isCloudEndpointCertificateVerificationFailure(result)).toBe(false);
  }
});

it.each([
  ["https://localhost:1/mcp/agent", { host: "localhost", port: 1, servername: "localhost" }],
  ["https://127.0.0.1:444/mcp/agent", { host: "127.0.0.1", port: 444 }],
  ["https://[::1]/mcp/agent", { host: "::1", port: 443 }],
])("names the host of %s only when it has a name", async (url, options) => {
  const asked: TlsConnectionOptions[] = [];
  const connector = (given: TlsConnectionOptions) => {
    asked.push(given);
    throw new Error("No connections here");
  };
  const result = await probe(url, { connector });
  expect(result).toMatchObject({ performed: true, verifiedHandshake: "failed" });
  expect(asked).toEqual([options]);
});

it.each<[string | null, boolean, string, string | null]>([
  [null, true, "missing_endpoint", null],
  [`${ENDPOINT}?key=1`, true, "invalid_endpoint", null],
  ["https://user@cloud.example/mcp/agent", false, "invalid_endpoint", null],
  ["https://cloud.example//mcp/agent", true, "invalid_endpoint", null],
  [ENDPOINT, false, "perform_probe_false", "https://cloud.example"],
  ["http://127.0.0.1:81/mcp/agent", false, "perform_probe_false", "http://127.0.0.1:81"],
  ["http://127.0.0.1:81/mcp/agent", true, "http_loopback_no_tls", "http://127.0.0.1:81"],
])("connects to %s (asked to: %s) not at all: %s", async (url, performProbe, skipReason, endpointOrigin) => {
  expect(await probe(url, { performProbe })).toMatchObject({
    ...{ skipReason, endpointOrigin, performed: false, verifiedHandshake: "not-performed" },
    extraCaCertsSet: false,
  });
});

it("tells what this computer trusts, whatever else is asked", async () => {
  const path = join(await temporaryFolder(), "authorities.pem");
  const block = "-----BEGIN CERTIFICATE-----\nAAAA\n-----END CERTIFICATE-----\n";
  await writeFile(path, block + block);
  const trust = (file: string) => probe(null, { env: { NODE_EXTRA_CA_CERTS: file } });
  expect(await trust(path)).toMatchObject({
    ...{ extraCaCertsSet: true, extraCaCertsFileReadable: true, extraCaCertsCertCount: 2 },
    bundledCaCertificateCount: expect.any(Number),
  });
  expect(await trust(`${path}.gone`)).toMatchObject({
    ...{ extraCaCertsSet: true, extraCaCertsFileReadable: false, extraCaCertsCertCount: null },
  });
});
