/*
 * Runs both verifiers against real TLS servers on this computer, because a verifier is given only
 * an address and an error and makes its own handshake. The fixture certificate plays two parts:
 * the servers present it, and the verifiers get it as an authority.
 */
import { createServer } from "node:https";
import { rootCertificates } from "node:tls";
import { expect, it, onTestFinished } from "vitest";
import { cert, key } from "../shell/certificate.fixture.ts";
import {
  createSystemCaCertificateVerifyProc,
  createWindowCertificateVerifyProc,
} from "./certificate-trust.ts";

const AUTHORITY = "net::ERR_CERT_AUTHORITY_INVALID";

/** The certificate is valid for the name "localhost" alone. */
async function startSecureServer(): Promise<number> {
  const server = createServer({ key, cert }, (_request, response) => response.end("secure"));
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  const address = server.address();
  if (address === null || typeof address === "string") throw new Error("The server does not listen");
  return address.port;
}

it("accepts what the system's own authorities vouch for, and nothing else", async () => {
  const port = await startSecureServer();
  const url = `https://localhost:${port}/`;
  const verify = createSystemCaCertificateVerifyProc([...rootCertificates, cert]);
  expect(await verify({ url, error: AUTHORITY })).toBe(true);
  // Refused for the error alone, before a handshake that would have succeeded.
  expect(await verify({ url, error: "net::ERR_CERT_DATE_INVALID" })).toBe(false);
  // Same server and authority, but the handshake checks the address against the certificate's name
  // and fails.
  expect(await verify({ url: `https://127.0.0.1:${port}/`, error: AUTHORITY })).toBe(false);
  // The public authorities are filtered out, which leaves an empty list, so the answer is false
  // without a connection.
  const withoutIt = createSystemCaCertificateVerifyProc([...rootCertificates]);
  expect(await withoutIt({ url, error: AUTHORITY })).toBe(false);
});

it("never lets the system's authorities vouch for the app's own page", async () => {
  const problem = async () => ({ url: `https://localhost:${await startSecureServer()}/a`, error: AUTHORITY });
  const [own, other] = [await problem(), await problem()];
  // The two servers differ only in their port, which is part of the compared host. The page's path
  // differs from the problem's, so the whole host is barred, not one address.
  const verify = createWindowCertificateVerifyProc([cert], new URL("/index.html", own.url).href);
  expect([await verify(own), await verify(other)]).toEqual([false, true]);
});
