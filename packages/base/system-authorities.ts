// The authorities that the operating system trusts, those that an organisation has added among them.
import { X509Certificate } from "node:crypto";
import * as tls from "node:tls";
import { envText } from "./env.ts";
import { readBoundedRegularTextFile } from "./read-file.ts";
import { textsIn } from "./values.ts";

/** Each distribution has one of them. */
const BUNDLES = [
  "/etc/ssl/certs/ca-certificates.crt",
  "/etc/pki/ca-trust/extracted/pem/tls-ca-bundle.pem",
  "/etc/pki/tls/certs/ca-bundle.crt",
  "/etc/ssl/ca-bundle.pem",
  "/etc/ssl/cert.pem",
];
const MAX_BUNDLE_BYTES = 16 * 1024 * 1024;

/** As PEM texts; none where the system does not tell. */
export async function readSystemCaCertificates(bundles: readonly string[] = BUNDLES): Promise<string[]> {
  if (process.platform !== "linux") return certificatesOfNode();
  for (const path of bundles) {
    const certificates = await readCertificates(path);
    if (certificates.length > 0) return certificates;
  }
  return [];
}

let own: Promise<tls.SecureContext> | undefined;

/** Made once: it takes a while to read some hundred certificates. */
export function trustedAuthorities(): Promise<tls.SecureContext> {
  own ??= trusting(readSystemCaCertificates);
  return own;
}

/** Node itself knows its own list only, and the file that `NODE_EXTRA_CA_CERTS` names. */
export async function trusting(readOthers: () => Promise<string[]>): Promise<tls.SecureContext> {
  const extraFile = envText("NODE_EXTRA_CA_CERTS");
  const extra = extraFile ? await readCertificates(extraFile) : [];
  const ca = [...tls.rootCertificates, ...extra, ...(await readOthers())];
  try {
    return tls.createSecureContext({ ca });
  } catch {
    // One that can't be read spoils them all.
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

/** Later versions of Node read the stores of macOS and Windows. */
function certificatesOfNode(): string[] {
  const read: unknown = Reflect.get(tls, "getCACertificates");
  return textsIn(typeof read === "function" ? read("system") : []);
}
