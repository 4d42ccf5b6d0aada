// Makes one TLS handshake and sends nothing after it. Tells how far it got, and which certificates the other side
// presented.
import type { X509Certificate } from "node:crypto";
import { isIP } from "node:net";
import type { TLSSocket } from "node:tls";
import { errorCode } from "@tidewell/base/errors.ts";
import type { ServedChainEntry } from "@tidewell/types";
import type { DiagnosticTextGate } from "../text-safety.ts";

export interface TlsConnectionOptions {
  /** Host name or address. An IPv6 address has no brackets. */
  host: string;
  port: number;
  /** Name for the handshake. Absent for an address, which must not be sent as a name. */
  servername?: string;
}

export interface TlsHandshake {
  /** Why the handshake failed. Null after a complete one, even if the certificate is bad. */
  errorCode: string | null;
  /** Why the certificate can't be verified. */
  certificateErrorCode: string | null;
  dnsResolved: boolean;
  tcpConnected: boolean;
  protocol: string | null;
  /** The other side's certificates, the leaf first. Empty unless the handshake was complete. */
  certificates: X509Certificate[];
}

const MAX_SERVED_CHAIN = 5;
const MAX_CHAIN_TEXT_LENGTH = 120;

export function tlsConnectionOptions({ hostname, port }: URL): TlsConnectionOptions {
  const host = hostname.replace(/^\[|\]$/g, "");
  return { host, port: Number(port) || 443, ...(isIP(host) === 0 && { servername: host }) };
}

/**
 * Makes the handshake. Never throws. `open` must accept any certificate and verify it afterwards: a refused certificate
 * could not be shown any more.
 */
export function performTlsHandshake(
  open: () => TLSSocket | Promise<TLSSocket>,
  { host }: TlsConnectionOptions,
  signal: AbortSignal,
): Promise<TlsHandshake> {
  return new Promise((resolve) => {
    let socket: TLSSocket | undefined;
    let dnsResolved = isIP(host) !== 0;
    let tcpConnected = false;
    const end = (result: Omit<TlsHandshake, "dnsResolved" | "tcpConnected">) => {
      signal.removeEventListener("abort", onAbort);
      resolve({ dnsResolved, tcpConnected, ...result });
      socket?.destroy();
    };
    const fail = (code: string) =>
      end({ errorCode: code, certificateErrorCode: null, protocol: null, certificates: [] });
    const onAbort = () => fail("ETIMEDOUT");
    if (signal.aborted) return onAbort();
    signal.addEventListener("abort", onAbort, { once: true });
    const follow = (opened: TLSSocket) => {
      socket = opened;
      opened.on("lookup", (error) => {
        if (!error) dnsResolved = true;
      });
      opened.on("connect", () => {
        tcpConnected = true;
      });
      // Already connected: a proxy has looked up the host and connected to it.
      if (!opened.connecting) dnsResolved = tcpConnected = true;
      opened.on("error", (error) => fail(errorCode(error) ?? "UNKNOWN"));
      opened.on("close", () => fail("ECONNRESET"));
      opened.on("secureConnect", () =>
        end({
          errorCode: null,
          certificateErrorCode: opened.authorized ? null : String(opened.authorizationError),
          protocol: opened.getProtocol(),
          certificates: servedCertificates(opened),
        }),
      );
      if (signal.aborted) opened.destroy();
    };
    Promise.resolve()
      .then(open)
      .then(follow, (error) => fail(errorCode(error) ?? "UNKNOWN"));
  });
}

/** Describes the certificates as a report may show them. */
export function describeServedChain(
  certificates: readonly X509Certificate[],
  textGate: DiagnosticTextGate,
): ServedChainEntry[] {
  const label = (text: string | null) => textGate.label(text, MAX_CHAIN_TEXT_LENGTH);
  return certificates.slice(0, MAX_SERVED_CHAIN).map((certificate) => {
    const { subject, issuer, validTo } = certificate;
    return {
      subjectCN: label(commonName(subject)),
      issuerCN: label(commonName(issuer)),
      selfIssued: subject === issuer,
      notAfter: label(validTo),
    };
  });
}

/**
 * Returns the certificates that came over the wire. `getPeerCertificate` would complete the chain from the local store.
 */
function servedCertificates(socket: TLSSocket): X509Certificate[] {
  const certificates: X509Certificate[] = [];
  let next = socket.getPeerX509Certificate();
  while (next) {
    certificates.push(next);
    next = next.issuerCertificate;
  }
  return certificates;
}

/** Reads the common name. Each part of a name stands on its own line. */
function commonName(name: string | undefined): string | null {
  return /^CN=(.*)$/m.exec(name ?? "")?.[1] ?? null;
}
