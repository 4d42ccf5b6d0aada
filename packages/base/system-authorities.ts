// Reads the certificate authorities that the operating system trusts, including those that an organisation has added.
import { X509Certificate } from "node:crypto";
import * as tls from "node:tls";
import { envText } from "./env.ts";
import { readBoundedRegularTextFile } from "./read-file.ts";
import { textsIn } from "./values.ts";

/** Files with the system's authorities. Each distribution has one of them. */
const BUNDLES = [
  "/etc/ssl/certs/ca-certificates.crt",
  "/etc/pki/ca-trust/extracted/pem/tls-ca-bundle.pem",
  "/etc/pki/tls/certs/ca-bundle.crt",
  "/etc/ssl/ca-bundle.pem",
  "/etc/ssl/cert.pem",
];
const MAX_BUNDLE_BYTES = 16 * 1024 * 1024;

/** Returns PEM texts, or none if the system doesn't tell. */
export async function readSystemCaCertificates(bundles: readonly string[] = BUNDLES): Promise<string[]> {
  if (process.platform !== "linux") return certificatesOfNode();
  for (const path of bundles) {
    const certificates = await readCertificates(path);
    if (certificates.length > 0) return certificates;
  }
  return [];
}

let own: Promise<tls.SecureContext> | undefined;

/** Made only once, as reading some hundred certificates takes a while. */
export function trustedAuthorities(): Promise<tls.SecureContext> {
  own ??= trusting(readSystemCaCertificates);
  return own;
}

/**
 * Joins the system's authorities with Node's. By itself, Node knows only its own list and the file in
 * `NODE_EXTRA_CA_CERTS`.
 */
export async function trusting(readOthers: () => Promise<string[]>): Promise<tls.SecureContext> {
  const extraFile = envText("NODE_EXTRA_CA_CERTS");
  const extra = extraFile ? await readCertificates(extraFile) : [];
  const ca = [...tls.rootCertificates, ...extra, ...(await readOthers())];
  try {
    return tls.createSecureContext({ ca });
  } catch {
    // A single unreadable certificate makes the whole list fail, so leave it out.
    return tls.createSecureContext({ ca: ca.filter(isCertificate) });
  }
}

function isCertificate(text: string): boolean {
  try {
    return new X509Certificate(text).subject !== undefined;
  } catch {
    return false;
  }
}

async function readCertificates(path: string): Promise<string[]> {
  const text = await readBoundedRegularTextFile(path, { maxBytes: MAX_BUNDLE_BYTES }).catch(() => "");
  return text.match(/-----BEGIN CERTIFICATE-----[^-]+-----END CERTIFICATE-----/g) ?? [];
}

/** Reads the stores of macOS and Windows, which only later versions of Node can do. */
function certificatesOfNode(): string[] {
  const read: unknown = Reflect.get(tls, "getCACertificates");
  return textsIn(typeof read === "function" ? read("system") : []);
}
