// Connect links that carry an organisation's signed claims (a compact JWS). They are verified here, without network.
import { createPublicKey, type KeyObject, verify } from "node:crypto";
import { errorMessage } from "@tidewell/base/errors.ts";
import { ensurePlainObject, nonBlank, parseJsonOrNothing } from "@tidewell/base/values.ts";
import { buildSettings, type ConnectLinkVerifyResult } from "@tidewell/types";
import { type ClaimOptions, checkClaims, refusal } from "./claims.ts";
import { parseConnectLink } from "./link.ts";

/** Ed25519 keys by their ids. */
export type ConnectLinkPublicKeys = ReadonlyMap<string, KeyObject>;

/**
 * Starts from the keys of the build settings and adds one from the environment only in dev mode
 * with both its id and its text set. An added key replaces a built-in one of the same id.
 */
export function resolveConnectLinkPublicKeys(env: NodeJS.ProcessEnv = process.env): ConnectLinkPublicKeys {
  // A built-in key that can't be parsed throws to the caller, while a bad test key below only
  // leaves a warning.
  const keys = new Map(
    Object.entries(buildSettings().connectLinkPublicKeys).map(([kid, pem]) => [kid, createPublicKey(pem)]),
  );
  const [kid, pem] = [
    nonBlank(env.TIDEWELL_CONNECT_TEST_PUBLIC_KEY_KID),
    nonBlank(env.TIDEWELL_CONNECT_TEST_PUBLIC_KEY_PEM),
  ];
  if (env.TIDEWELL_DEV_MODE !== "1" || !kid || !pem) return keys;
  try {
    // An environment file can't hold line breaks, so the key comes with escaped ones.
    keys.set(kid, createPublicKey(pem.replaceAll("\\n", "\n")));
  } catch (error) {
    console.warn(`TIDEWELL_CONNECT_TEST_PUBLIC_KEY_PEM is no public key: ${errorMessage(error)}`);
  }
  return keys;
}

/**
 * Checks the form, then the key, then the signature, and decodes the claims last, so checkClaims
 * sees only a payload that a known key has signed.
 */
export function verifyConnectLinkUrl(
  rawUrl: string,
  { publicKeys, ...options }: ClaimOptions & { publicKeys: ConnectLinkPublicKeys },
): ConnectLinkVerifyResult {
  const link = parseConnectLink(rawUrl);
  if (!link || !("token" in link)) return refusal("invalid_token", "Not a connect deep link.");
  // Missing parts become "" and surplus ones land in `rest`: "a.b" fails for its empty signature,
  // "a.b.c.d" for its fourth part.
  const [header = "", payload = "", signature = "", ...rest] = link.token.split(".");
  const { alg, kid, crit } = ensurePlainObject(decodeJson(header));
  // "crit" names extensions that must be understood. This app knows none.
  if (!signature || rest.length > 0 || alg !== "EdDSA" || typeof kid !== "string" || crit !== undefined) {
    return refusal("invalid_token", "The connect link is damaged.");
  }
  const key = publicKeys.get(kid);
  if (!key) return refusal("unknown_kid", "The connect link is signed by somebody this app does not know.");
  // The signature covers the encoded text with its dot, not the decoded JSON. Encoding the parsed
  // values again could change the bytes and break it.
  const signed = Buffer.from(`${header}.${payload}`);
  // Ed25519 takes no separate digest, hence the null. The key type is checked first because
  // verify() goes by the key, not by the "alg" of the header.
  if (
    key.asymmetricKeyType !== "ed25519" ||
    !verify(null, signed, key, Buffer.from(signature, "base64url"))
  ) {
    return refusal("bad_signature", "The connect link's signature is wrong.");
  }
  const claims = checkClaims(decodeJson(payload), options);
  return "ok" in claims ? claims : { ok: true, claims, transport: "signed", kid };
}

function decodeJson(part: string): unknown {
  return parseJsonOrNothing(Buffer.from(part, "base64url").toString("utf8"));
}
