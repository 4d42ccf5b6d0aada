// One TLS handshake that sends nothing after it: how far it got, and which certificates the other side presented.
import type { X509Certificate } from "node:crypto";
import { isIP } from "node:net";
import type { TLSSocket } from "node:tls";
import { errorCode } from "@tidewell/base/errors.ts";
import type { ServedChainEntry } from "@tidewell/types";
import type { DiagnosticTextGate } from "../text-safety.ts";

export interface TlsConnectionOptions {
  /** An IPv6 address stands without its brackets. */
  host: string;
  port: number;
  /** Missing for an address, which must not be sent as a name. */
  servername?: string;
}

export interface TlsHandshake {
  /** Null once the handshake came to its end, whatever the certificate is worth. */
  errorCode: string | null;
  /** Why the certificate doesn't verify. */
  certificateErrorCode: string | null;
  dnsResolved: boolean;
  tcpConnected: boolean;
  protocol: string | null;
  /** The leaf first; empty unless the handshake came to its end. */
  certificates: X509Certificate[];
}

const MAX_SERVED_CHAIN = 5;
const MAX_CHAIN_TEXT_LENGTH = 120;

export function tlsConnectionOptions({ hostname, port }: URL): TlsConnectionOptions {
  const host = hostname.replace(/^\[|\]$/g, "");
  return { host, port: Number(port) || 443, ...(isIP(host) === 0 && { servername: host }) };
}

/**
 * Never fails. `open` must accept any certificate: whether it verifies is asked afterwards, since a refused one could
 * no longer be shown.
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
      // Behind a proxy, which has found the host and connected to it.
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

/** What a report may show of them. */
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

/** Only what came over the wire, other than `getPeerCertificate`, which completes the chain from the local store. */
function servedCertificates(socket: TLSSocket): X509Certificate[] {
  const certificates: X509Certificate[] = [];
  let next = socket.getPeerX509Certificate();
  while (next) {
    certificates.push(next);
    next = next.issuerCertificate;
  }
  return certificates;
}

/** Names are written with one part a line. */
function commonName(name: string | undefined): string | null {
  return /^CN=(.*)$/m.exec(name ?? "")?.[1] ?? null;
}
