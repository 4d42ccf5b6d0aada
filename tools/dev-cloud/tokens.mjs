// Makes and reads signed texts. The cloud can read everything that it has issued. So it needs no list, and a restart
// signs nobody out. The secrets here protect nothing, as all of this stays on one computer.
import { createHmac, createPrivateKey, createPublicKey, sign as signBytes } from "node:crypto";

let latest = 0;
/** Returns the time in ms, always later than at the last call, so that "issued before" is clear. */
export function tick() {
  latest = Math.max(Date.now(), latest + 1);
  return latest;
}

export const encode = (value) => Buffer.from(JSON.stringify(value)).toString("base64url");

export function issue(value) {
  const text = encode(value);
  return `${text}.${digest(text)}`;
}

/** Returns undefined for a text that was not issued here. */
export function readIssued(token = "") {
  const [text, signature] = token.split(".");
  return signature === digest(text) ? JSON.parse(Buffer.from(text, "base64url").toString()) : undefined;
}

const digest = (text) => createHmac("sha256", "development cloud").update(text).digest("base64url");

const PKCS8_ED25519 = Buffer.from("302e020100300506032b657004220420", "hex");
const seed = createHmac("sha256", "development cloud").update("connect links").digest();
const key = createPrivateKey({ key: Buffer.concat([PKCS8_ED25519, seed]), format: "der", type: "pkcs8" });

export const linkKey = {
  kid: "dev-1",
  publicKeyPem: createPublicKey(key).export({ type: "spki", format: "pem" }),
};

/** Signs claims as a compact JWS. */
export function signClaims(claims) {
  const text = `${encode({ alg: "EdDSA", kid: linkKey.kid })}.${encode(claims)}`;
  return `${text}.${signBytes(null, Buffer.from(text), key).toString("base64url")}`;
}
