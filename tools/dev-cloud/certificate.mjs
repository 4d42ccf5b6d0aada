// Makes a certificate for https on loopback, once for each folder.
import { execFileSync } from "node:child_process";
import { existsSync, mkdirSync, readFileSync } from "node:fs";
import { join } from "node:path";

const REQUEST =
  "req -x509 -newkey ec -pkeyopt ec_paramgen_curve:prime256v1 -nodes -days 30 -subj /CN=localhost -addext";

/** Returns certificate and key. A program trusts them if `NODE_EXTRA_CA_CERTS` names `cert.pem`. */
export function readCertificate(folder) {
  const [cert, key] = ["cert.pem", "key.pem"].map((name) => join(folder, name));
  if (!existsSync(cert) || !existsSync(key)) {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    const names = "subjectAltName=DNS:localhost,IP:127.0.0.1";
    execFileSync("openssl", [...REQUEST.split(" "), names, "-keyout", key, "-out", cert], { stdio: "pipe" });
  }
  return { cert: readFileSync(cert), key: readFileSync(key) };
}
