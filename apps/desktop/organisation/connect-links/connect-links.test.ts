/*
 * Tests connect links from the link's text to the stored configuration. Signed links are made here
 * with a fresh key, while keyless ones are looked up at a development cloud that runs on this
 * computer. The function setUp builds the whole feature with a store that only records and an icon
 * that can't be applied, so each test sees the answer and whether anything was stored. Verifying
 * must leave a link usable; accepting uses it up.
 */
import { generateKeyPairSync, sign } from "node:crypto";
import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import type { DesktopBootstrapConfig } from "@tidewell/types";
import { expect, it, onTestFinished, vi } from "vitest";
import { call, temporaryFolder } from "../../../../tests/support/server.ts";
import { type DevCloudOptions, startDevCloud } from "../../../../tools/dev-cloud/cloud.mjs";
import { createConnectLinkReplayGuard, createConnectLinks } from "./index.ts";
import { resolveConnectLinkPublicKeys } from "./signed-link.ts";

const { publicKey, privateKey } = generateKeyPairSync("ed25519");
/**
 * Header and claims travel as JSON in base64url, as in a JSON Web Token.
 */
const encode = (value: unknown) => Buffer.from(JSON.stringify(value)).toString("base64url");
const now = Math.floor(Date.now() / 1000);
/**
 * Claims that pass every check. The tests replace single fields, so a refusal comes from the field
 * that was changed. The logo is null to show that an empty field does no harm.
 */
const CLAIMS = {
  ...{ iss: "https://orvik.example", aud: "tidewell-desktop-connect", iat: now, exp: now + 600, v: 1 },
  jti: "link-1",
  org: { name: "Example" },
  brand: { appName: "Example Work", iconUrl: "https://orvik.example/icon.png", logoUrl: null },
  orvik: { baseUrl: "https://orvik.example" },
  requireSignin: true,
};

/**
 * Replaces whole top-level claims: a given org or orvik isn't merged with the default one. Header
 * and claims are signed together as they stand in the link, so changing either breaks the
 * signature.
 */
function signedLink(claims: object, header: object = { alg: "EdDSA", kid: "k1" }): string {
  const text = `${encode(header)}.${encode({ ...CLAIMS, ...claims })}`;
  // Ed25519 does its own hashing, so sign takes null in place of a digest.
  return `tidewell://connect?token=${text}.${sign(null, Buffer.from(text), privateKey).toString("base64url")}`;
}

async function setUp({ isDevMode = false, filePath = "" } = {}) {
  const stored: object[] = [];
  // Fails in every test. Links are accepted all the same, so a missing icon can't undo an
  // organisation that is already stored.
  const applyBrandIcon = vi.fn(async () => {
    throw new Error("no such icon");
  });
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const links = createConnectLinks({
    store: {
      async linkOrganization(record) {
        // Keeps the record as it was passed, before the defaults are added, so a test sees exactly
        // which fields were set.
        stored.push(record);
        const config: DesktopBootstrapConfig = { baseUrl: "", requireSignin: false, ...record };
        return config;
      },
    },
    replayGuard: createConnectLinkReplayGuard({
      filePath: filePath || join(await temporaryFolder(), "seen.json"),
    }),
    applyBrandIcon,
    isDevMode,
    publicKeys: new Map([["k1", publicKey]]),
  });
  return { ...links, stored, applyBrandIcon };
}

it("accepts a signed link once, and stores what the organisation says", async () => {
  const { connectLinkVerify, connectLinkAccept, stored, applyBrandIcon } = await setUp();
  const link = signedLink({});
  expect(await connectLinkVerify(link)).toMatchObject({ ok: true, transport: "signed", kid: "k1" });
  // Verifying has stored nothing yet.
  expect(stored).toEqual([]);
  // Both calls start before either has finished. Only one may win, so the link has to be claimed
  // before the first wait lets the other through.
  const answers = await Promise.all([connectLinkAccept(link), connectLinkAccept(link)]);
  expect(answers).toMatchObject([{ ok: true }, { ok: false, code: "replayed" }]);
  expect(await connectLinkVerify(link)).toMatchObject({ code: "replayed" });
  // One record despite two attempts. The null logo and the absent apiBaseUrl have left no keys
  // behind.
  expect(stored).toEqual([
    {
      baseUrl: "https://orvik.example",
      requireSignin: true,
      brandAppName: "Example Work",
      brandIconUrl: "https://orvik.example/icon.png",
    },
  ]);
  expect(applyBrandIcon).toHaveBeenCalledOnce();
});

// The number says how many addresses the person gets to see. One is enough when both belong to the
// same registered domain. Sharing only a public suffix such as co.uk or github.io isn't enough,
// nor is a common start of names or of IP addresses.
it.each([
  [{ baseUrl: "https://orvik.example", apiBaseUrl: "https://api.orvik.example" }, 1],
  [{ baseUrl: "https://orvik.example", apiBaseUrl: "https://orvik.example.evil.example" }, 2],
  [{ baseUrl: "https://a.co.uk", apiBaseUrl: "https://b.co.uk" }, 2],
  [{ baseUrl: "https://a.github.io", apiBaseUrl: "https://b.github.io" }, 2],
  [{ baseUrl: "https://10.0.0.1", apiBaseUrl: "https://10.0.0.2" }, 2],
])("shows of %j %i", async (orvik, count) => {
  const { connectLinkVerify } = await setUp();
  const addresses = [orvik.baseUrl, orvik.apiBaseUrl].slice(0, count);
  expect(await connectLinkVerify(signedLink({ orvik }))).toMatchObject({ addresses });
});

it("shows the host to which an address leads, not the login before it", async () => {
  const { connectLinkVerify } = await setUp();
  // What stands before the @ is a user name and password, however much it looks like a host.
  const link = signedLink({ orvik: { baseUrl: "https://orvik.example:a@evil.example/" } });
  expect(await connectLinkVerify(link)).toMatchObject({ addresses: ["https://evil.example"] });
});

it("changes nothing when the link can't be noted", async () => {
  // The path of the note is a folder with something in it, so no file can be written there or
  // moved over it.
  const filePath = await temporaryFolder();
  await mkdir(join(filePath, "folder"));
  const { connectLinkAccept, stored } = await setUp({ filePath });
  // A link that can't be noted could be used again later, so it is refused as if it had been used.
  expect(await connectLinkAccept(signedLink({}))).toMatchObject({ ok: false, code: "replayed" });
  expect(stored).toEqual([]);
});

it("says what is wrong with a signed link", async () => {
  const { connectLinkVerify } = await setUp();
  const good = signedLink({});
  // Swaps the claims between the two dots and keeps header and signature, as someone without the
  // key would have to.
  const forged = good.replace(/\.[^.]*\./, `.${encode({ ...CLAIMS, org: { name: "Other" } })}.`);
  for (const [link, code] of [
    ["tidewell://open?token=a.b.c", "invalid_token"],
    ["https://connect?token=a.b.c", "invalid_token"],
    [`${good}&code=x`, "invalid_token"],
    [signedLink({}, { alg: "none", kid: "k1" }), "invalid_token"],
    [signedLink({}, { alg: "EdDSA", kid: "__proto__" }), "unknown_kid"],
    [forged, "bad_signature"],
    [signedLink({ aud: "other" }), "wrong_audience"],
    [signedLink({ v: 2 }), "wrong_version"],
    [signedLink({ org: {} }), "malformed_claims"],
    [signedLink({ iat: now + 120 }), "not_yet_valid"],
    [signedLink({ exp: now - 120 }), "expired"],
    [signedLink({ orvik: { baseUrl: "http://127.0.0.1" } }), "insecure_url"],
    [signedLink({ brand: { iconUrl: "file:///etc/passwd" } }), "insecure_url"],
  ]) {
    // The link is passed as the message, so a failure tells which row it was.
    expect(await connectLinkVerify(link ?? ""), link).toMatchObject({ ok: false, code });
  }
  // Both times are 30 seconds off, within the 60 that are allowed. The third slash moves "connect"
  // from the host to the path, and the link must still be understood.
  const withinSkew = signedLink({ iat: now + 30, exp: now - 30 });
  expect(await connectLinkVerify(withinSkew.replace("//connect", "///connect"))).toMatchObject({ ok: true });
});

/**
 * Starts a cloud for one test and reads from it the links that it hands out.
 */
async function startCloud(options?: DevCloudOptions) {
  const cloud = await startDevCloud(options);
  onTestFinished(() => cloud.close());
  const { body } = await call(`${cloud.origin}/handover`, "GET");
  const { links } = body;
  return { cloud, links };
}

it("asks the control plane for what a keyless link means, and uses it up only on acceptance", async () => {
  const { cloud, links } = await startCloud();
  const { connectLinkVerify, connectLinkAccept, stored } = await setUp({ isDevMode: true });
  // Asking twice gives the same answer, so a look at the link doesn't use it up.
  for (let time = 0; time < 2; time++) {
    expect(await connectLinkVerify(links.exchange)).toMatchObject({ transport: "exchange", kid: null });
  }
  expect(await connectLinkAccept(links.exchange)).toMatchObject({ ok: true });
  expect(stored).toMatchObject([{ baseUrl: cloud.origin, apiBaseUrl: cloud.origin }]);
  expect(await connectLinkAccept(links.exchange)).toMatchObject({ ok: false, code: "replayed" });
  // Only the code in the link changes, to one that the cloud doesn't know.
  const unknown = links.exchange.replace("dev-connect", "not-connect");
  expect(await connectLinkVerify(unknown)).toMatchObject({ code: "invalid_token" });
  expect(stored).toHaveLength(1);

  // Outside development mode the cloud's plain http address is refused. The count of calls stays
  // the same, so the refusal comes before any request.
  const calls = cloud.calls.length;
  const released = await setUp();
  expect(await released.connectLinkVerify(links.exchange)).toMatchObject({ code: "insecure_url" });
  expect(cloud.calls).toHaveLength(calls);
});

it("refuses an organisation that says something else once the person has agreed", async () => {
  const state = { links: { "dev-connect-0123456789abcdef": { claims: { requireSignin: false } } } };
  const { cloud, links } = await startCloud({ state });
  const { connectLinkVerify, connectLinkAccept, stored } = await setUp({ isDevMode: true });
  // This is the answer on which the person decides, and later answers are compared with it.
  expect(await connectLinkVerify(links.exchange)).toMatchObject({ claims: { requireSignin: false } });
  // Each differs from it in one point: the duty to sign in, the name or the address.
  for (const claims of [
    { requireSignin: true },
    { requireSignin: false, org: { name: "Other" } },
    { requireSignin: false, orvik: { baseUrl: "https://other.example" } },
  ]) {
    // Marks the link as unused again, so that the refusal can only come from the changed claims.
    cloud.control("set", { links: { "dev-connect-0123456789abcdef": { claims, used: false } } });
    expect(await connectLinkAccept(links.exchange)).toMatchObject({ ok: false, code: "malformed_claims" });
  }
  expect(stored).toEqual([]);
});

it("refuses claims that another party issued, and says when nobody answers", async () => {
  // The issuer isn't the cloud that was asked, and claims in another's name don't count.
  const state = {
    links: { "dev-connect-0123456789abcdef": { claims: { iss: "https://other.example" } } },
  };
  const { cloud, links } = await startCloud({ state });
  const { connectLinkVerify } = await setUp({ isDevMode: true });
  expect(await connectLinkVerify(links.exchange)).toMatchObject({ code: "malformed_claims" });
  // With the server gone, the code must differ from that of a bad link, since trying again may
  // help.
  await cloud.close();
  expect(await connectLinkVerify(links.exchange)).toMatchObject({ code: "unavailable" });
});

it("trusts the key of the environment in development mode only", async () => {
  const { links } = await startCloud();
  const env = {
    TIDEWELL_CONNECT_TEST_PUBLIC_KEY_PEM: links.publicKeyPem,
    TIDEWELL_CONNECT_TEST_PUBLIC_KEY_KID: links.kid,
  };
  // Key and name are both given, but without the development flag they are ignored and no key is
  // left.
  expect(resolveConnectLinkPublicKeys(env).size).toBe(0);
  expect([...resolveConnectLinkPublicKeys({ ...env, TIDEWELL_DEV_MODE: "1" }).keys()]).toEqual([links.kid]);
});
