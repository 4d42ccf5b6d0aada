// Decides what the app's window may load although Chromium doubts its certificate.

import { isIP } from "node:net";
import * as tls from "node:tls";
import { deadlineSignal } from "@tidewell/base/deadline.ts";
import { parseUrl } from "@tidewell/base/http-url.ts";
import type { CertificateProblem } from "../shell/index.ts";

const PROBE_MS = 5000;

type VerifyCertificate = (problem: Pick<CertificateProblem, "url" | "error">) => Promise<boolean>;

/**
 * Checks certificates for everything that the app's window loads, except its own page. That page can do whatever the
 * app can, so the browser's strict verdict stands.
 */
export function createWindowCertificateVerifyProc(
  certificates: readonly string[],
  pageUrl: string,
): VerifyCertificate {
  const isTrusted = createSystemCaCertificateVerifyProc(certificates);
  const ownHost = new URL(pageUrl).host;
  return async (problem) => new URL(problem.url).host !== ownHost && isTrusted(problem);
}

/**
 * Decides on certificates that the app window's browser refuses. Accepts a server if the given authorities vouch for
 * its chain and nothing else is wrong. The browser does not say which certificate it was shown, so this function
 * connects by itself. An attacker on the line can answer the two connections differently. So use this for pictures and
 * the like, never for a page with rights. Requests with credentials go through `externalFetch`.
 */
export function createSystemCaCertificateVerifyProc(certificates: readonly string[]): VerifyCertificate {
  // Leave out the public authorities, which the browser knows itself. If it misses one of them, it was shown another
  // chain than we are.
  const known = new Set(tls.rootCertificates.map(withoutSpace));
  const ca = certificates.filter((certificate) => !known.has(withoutSpace(certificate)));
  return async ({ url, error }) => {
    const address = parseUrl(url);
    if (error !== "net::ERR_CERT_AUTHORITY_INVALID" || !address || ca.length === 0) return false;
    return vouchesFor(ca, address.hostname.replace(/^\[|\]$/g, ""), Number(address.port || 443));
  };
}

/** Makes one handshake, in which the TLS library checks signatures, dates, purpose and name. */
function vouchesFor(ca: string[], host: string, port: number): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = tls.connect({ host, port, ca, ...(isIP(host) === 0 && { servername: host }) });
    const finish = (isTrusted: boolean) => {
      socket.destroy();
      resolve(isTrusted);
    };
    deadlineSignal(PROBE_MS).addEventListener("abort", () => finish(false), { once: true });
    socket.once("secureConnect", () => finish(socket.authorized));
    socket.once("error", () => finish(false));
  });
}

function withoutSpace(text: string): string {
  return text.replace(/\s/g, "");
}
