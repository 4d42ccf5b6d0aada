// Trust in the authorities that the operating system trusts, those that an organisation has added among them.

import { isIP } from "node:net";
import * as tls from "node:tls";
import { deadlineSignal } from "@tidewell/base/deadline.ts";
import { envText } from "@tidewell/base/env.ts";
import { parseUrl } from "@tidewell/base/http-url.ts";
import { readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import type { Transport } from "@tidewell/base/transports.ts";
import { textsIn } from "@tidewell/base/values.ts";
import { EnvHttpProxyAgent } from "undici";
import type { CertificateProblem } from "../shell/index.ts";

/** Each distribution has one of them. */
const BUNDLES = [
  "/etc/ssl/certs/ca-certificates.crt",
  "/etc/pki/ca-trust/extracted/pem/tls-ca-bundle.pem",
  "/etc/pki/tls/certs/ca-bundle.crt",
  "/etc/ssl/ca-bundle.pem",
  "/etc/ssl/cert.pem",
];
const MAX_BUNDLE_BYTES = 16 * 1024 * 1024;
const PROBE_MS = 5000;

/** As PEM texts; none where the system does not tell. */
export async function readSystemCaCertificates(bundles: readonly string[] = BUNDLES): Promise<string[]> {
  if (process.platform !== "linux") return certificatesOfNode();
  for (const path of bundles) {
    const certificates = await readCertificates(path);
    if (certificates.length > 0) return certificates;
  }
  return [];
}

/**
 * The way to other hosts, with the system's authorities and the proxy of the environment. `fetch` of Node knows
 * neither.
 */
export async function createSystemFetch(readCertificateTexts = readSystemCaCertificates): Promise<Transport> {
  const extraFile = envText("NODE_EXTRA_CA_CERTS");
  const extra = extraFile ? await readCertificates(extraFile) : [];
  // Made once: it takes a while to read some hundred certificates.
  const secureContext = tls.createSecureContext({
    ca: [...tls.rootCertificates, ...extra, ...(await readCertificateTexts())],
  });
  const dispatcher = new EnvHttpProxyAgent({ connect: { secureContext } });
  return (input, init) => {
    // Typed loosely: Node's own types know an older release of the same client.
    const options: object = { ...init, dispatcher };
    return fetch(input, options);
  };
}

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
 * page with rights. What carries credentials goes through `createSystemFetch`.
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

async function readCertificates(path: string): Promise<string[]> {
  const text = await readBoundedRegularTextFile(path, { maxBytes: MAX_BUNDLE_BYTES }).catch(() => "");
  return text.match(/-----BEGIN CERTIFICATE-----[^-]+-----END CERTIFICATE-----/g) ?? [];
}

/** Later versions of Node read the stores of macOS and Windows. */
function certificatesOfNode(): string[] {
  const read: unknown = Reflect.get(tls, "getCACertificates");
  return textsIn(typeof read === "function" ? read("system") : []);
}

function withoutSpace(text: string): string {
  return text.replace(/\s/g, "");
}
