// Finds out below HTTP why the cloud's endpoint can't be reached: names, ports, TLS versions, certificates. The probe
// has no credential and sends no request.
import { type ConnectionOptions, connect, rootCertificates, type TLSSocket } from "node:tls";
import { deadlineSignal } from "@tidewell/base/deadline.ts";
import { envText } from "@tidewell/base/env.ts";
import { openTunnel } from "@tidewell/base/outbound.ts";
import { proxyFor } from "@tidewell/base/proxy-settings.ts";
import { readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import { readSystemCaCertificates, trustedAuthorities } from "@tidewell/base/system-authorities.ts";
import type { ServedChainEntry } from "@tidewell/types";
import { type DiagnosticTextGate, diagnosticOrigin } from "../text-safety.ts";
import { safeCatalogEndpoint } from "./admission.ts";
import { EXTRA_CA_VARIABLE } from "./cloud-catalog.ts";
import {
  describeServedChain,
  performTlsHandshake,
  type TlsConnectionOptions,
  tlsConnectionOptions,
} from "./tls-handshake.ts";

export interface TransportProbeOptions {
  /** Address in the stored entry. */
  endpointUrl: string | null;
  /** Without a probe, the result tells only of the endpoint and the local trust. */
  performProbe: boolean;
  /** The run's gate, which judges the names in certificates. */
  textGate: DiagnosticTextGate;
  signal?: AbortSignal;
  timeoutMs?: number;
  /** Opens the connection whose certificate is checked. */
  connector?: (options: TlsConnectionOptions) => TLSSocket | Promise<TLSSocket>;
  env?: NodeJS.ProcessEnv;
  caFileReader?: (path: string) => Promise<string>;
}

type HandshakeState = "ok" | "failed" | "not-performed";

/** The certificate authorities that this process trusts, read anew for every report. */
interface LocalTrust {
  systemCaCertificateCount: number | null;
  bundledCaCertificateCount: number | null;
  extraCaCertsSet: boolean;
  extraCaCertsFileReadable: boolean | null;
  extraCaCertsCertCount: number | null;
}

interface HandshakeEvidence {
  performed: boolean;
  verifiedHandshake: HandshakeState;
  verifyErrorCode: string | null;
  tls13Handshake: HandshakeState;
  tls13ErrorCode: string | null;
  tls12Handshake: HandshakeState;
  tls12ErrorCode: string | null;
  tls12Protocol: string | null;
  dnsResolved: boolean | null;
  tcpConnected: boolean | null;
  /** Null if no certificate arrived. */
  servedChainLength: number | null;
  servedChain: ServedChainEntry[];
}

export interface CloudEndpointTransportResult extends LocalTrust, HandshakeEvidence {
  endpointOrigin: string | null;
  endpointProtocol: string | null;
  skipReason: "missing_endpoint" | "invalid_endpoint" | "perform_probe_false" | "http_loopback_no_tls" | null;
}

/** Short: a run has 24 seconds, of which the requests to engine and cloud can take 22. */
const TIMEOUT_MS = 1500;
const MAX_CA_FILE_BYTES = 16 * 1024 * 1024;
const NO_HANDSHAKE: HandshakeEvidence = {
  performed: false,
  verifiedHandshake: "not-performed",
  verifyErrorCode: null,
  tls13Handshake: "not-performed",
  tls13ErrorCode: null,
  tls12Handshake: "not-performed",
  tls12ErrorCode: null,
  tls12Protocol: null,
  dnsResolved: null,
  tcpConnected: null,
  servedChainLength: null,
  servedChain: [],
};

/** Runs the probe. Never throws. If the signal fires, the probe ends early, as after a timeout. */
export async function probeCloudEndpointTransport(
  options: TransportProbeOptions,
): Promise<CloudEndpointTransportResult> {
  const endpoint = safeCatalogEndpoint(options.endpointUrl);
  const skipReason = findSkipReason(options, endpoint);
  const [trust, evidence] = await Promise.all([
    readLocalTrust(options),
    endpoint && skipReason === null ? performHandshakes(endpoint, options) : NO_HANDSHAKE,
  ]);
  return {
    endpointOrigin: endpoint ? diagnosticOrigin(endpoint.origin) : null,
    endpointProtocol: endpoint?.protocol ?? null,
    skipReason,
    ...evidence,
    ...trust,
  };
}

/**
 * Whether only the certificate was refused. Certificates are known only after a complete handshake, and then nothing
 * else can have failed.
 */
export function isCloudEndpointCertificateVerificationFailure({
  verifiedHandshake,
  servedChainLength,
}: Pick<CloudEndpointTransportResult, "verifiedHandshake" | "servedChainLength">): boolean {
  return verifiedHandshake === "failed" && servedChainLength !== null;
}

function findSkipReason(
  { endpointUrl, performProbe }: TransportProbeOptions,
  endpoint: URL | undefined,
): CloudEndpointTransportResult["skipReason"] {
  if (!endpointUrl?.trim()) return "missing_endpoint";
  if (!endpoint) return "invalid_endpoint";
  if (!performProbe) return "perform_probe_false";
  return endpoint.protocol === "http:" ? "http_loopback_no_tls" : null;
}

/**
 * Makes three handshakes at once, as a device on the way may delay each of them up to the limit. Two of them allow a
 * single TLS version. They tell a device that blocks the newer version from an endpoint that is gone.
 */
async function performHandshakes(
  endpoint: URL,
  { textGate, signal, timeoutMs = TIMEOUT_MS, connector }: TransportProbeOptions,
): Promise<HandshakeEvidence> {
  const target = tlsConnectionOptions(endpoint);
  const secureContext = await trustedAuthorities();
  const deadline = deadlineSignal(timeoutMs, signal);
  const proxy = proxyFor(endpoint);
  const open = async (options: ConnectionOptions) => {
    const way = proxy && { socket: await openTunnel(proxy, target, deadline) };
    return connect({ ...target, ...options, ...way, rejectUnauthorized: false });
  };
  const only = (version: "TLSv1.2" | "TLSv1.3") => () => open({ minVersion: version, maxVersion: version });
  const [verified, tls13, tls12] = await Promise.all([
    performTlsHandshake(() => (connector ? connector(target) : open({ secureContext })), target, deadline),
    performTlsHandshake(only("TLSv1.3"), target, deadline),
    performTlsHandshake(only("TLSv1.2"), target, deadline),
  ]);
  const verifyErrorCode = verified.errorCode ?? verified.certificateErrorCode;
  return {
    performed: true,
    verifiedHandshake: stateOf(verifyErrorCode),
    verifyErrorCode,
    tls13Handshake: stateOf(tls13.errorCode),
    tls13ErrorCode: tls13.errorCode,
    tls12Handshake: stateOf(tls12.errorCode),
    tls12ErrorCode: tls12.errorCode,
    tls12Protocol: tls12.protocol,
    dnsResolved: verified.dnsResolved,
    tcpConnected: verified.tcpConnected,
    servedChainLength: verified.certificates.length || null,
    servedChain: describeServedChain(verified.certificates, textGate),
  };
}

function stateOf(errorCode: string | null): HandshakeState {
  return errorCode === null ? "ok" : "failed";
}

async function readLocalTrust({
  env = process.env,
  caFileReader = readCaFile,
}: TransportProbeOptions): Promise<LocalTrust> {
  const path = envText(EXTRA_CA_VARIABLE, env);
  const text = path === undefined ? null : await caFileReader(path).catch(() => null);
  const system = await readSystemCaCertificates();
  return {
    systemCaCertificateCount: system.length || null,
    bundledCaCertificateCount: rootCertificates.length,
    extraCaCertsSet: path !== undefined,
    extraCaCertsFileReadable: path === undefined ? null : text !== null,
    extraCaCertsCertCount: text === null ? null : text.split("-----BEGIN CERTIFICATE-----").length - 1,
  };
}

function readCaFile(path: string): Promise<string> {
  return readBoundedRegularTextFile(path, { maxBytes: MAX_CA_FILE_BYTES });
}
