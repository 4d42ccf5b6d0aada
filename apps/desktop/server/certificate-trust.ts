// What the app's window may load although Chromium doubts its certificate.

import { isIP } from "node:net";
import * as tls from "node:tls";
import { deadlineSignal } from "@tidewell/base/deadline.ts";
import { parseUrl } from "@tidewell/base/http-url.ts";
import type { CertificateProblem } from "../shell/index.ts";

const PROBE_MS = 5000;

type VerifyCertificate = (problem: Pick<CertificateProblem, "url" | "error">) => Promise<boolean>;

/**
 * For all that the app's window loads but its own page: that can do whatever the app can, so the browser's strict
 * verdict stands.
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
 * Decides on certificates that the app window's browser refuses: accepted is a server whose chain the given
 * authorities vouch for, and that has no other fault. The browser does not say what it was shown, so this connects
 * by itself. Whoever sits on the line can answer the two differently: this is for pictures and the like, never for a
 * page with rights. What carries credentials takes the way of `externalFetch`.
 */
export function createSystemCaCertificateVerifyProc(certificates: readonly string[]): VerifyCertificate {
  // The browser knows the public authorities itself. If it misses one, it was shown another chain than we are.
  const known = new Set(tls.rootCertificates.map(withoutSpace));
  const ca = certificates.filter((certificate) => !known.has(withoutSpace(certificate)));
  return async ({ url, error }) => {
    const address = parseUrl(url);
    if (error !== "net::ERR_CERT_AUTHORITY_INVALID" || !address || ca.length === 0) return false;
    return vouchesFor(ca, address.hostname.replace(/^\[|\]$/g, ""), Number(address.port || 443));
  };
}

/** One handshake: the TLS library checks signatures, dates, purpose and name. */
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
