// Signed texts. Whatever the stand-in issues it can read back, so that it keeps no list of its own and a restart
// signs nobody out. The secrets are no secrets: everything here is for one computer.
import { createHmac, createPrivateKey, createPublicKey, sign as signBytes } from "node:crypto";

let latest = 0;
/** The time in ms, later at each call, so that "issued before" is always clear. */
export function tick() {
  latest = Math.max(Date.now(), latest + 1);
  return latest;
}

export const encode = (value) => Buffer.from(JSON.stringify(value)).toString("base64url");

export function issue(value) {
  const text = encode(value);
  return `${text}.${digest(text)}`;
}

/** Undefined unless it was issued here. */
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

/** Claims as a compact JWS. */
export function signClaims(claims) {
  const text = `${encode({ alg: "EdDSA", kid: linkKey.kid })}.${encode(claims)}`;
  return `${text}.${signBytes(null, Buffer.from(text), key).toString("base64url")}`;
}
