/*
 * Runs ConnectLinks against a fake desktop that records each command and answers all of them with
 * one successful result. Store, accepted links and call log are shared by the instances that a
 * test creates, so a second instance behaves like the page after a reload.
 */
import { expect, test } from "vitest";
import { ConnectLinks } from "./connect-links.ts";
import { createStore } from "./state.ts";

const LINK = "tidewell://connect?token=x";

function createLinks() {
  const calls: string[] = [];
  const claims = { org: { name: "Harbour" }, requireSignin: false };
  // biome-ignore lint/suspicious/noExplicitAny: a stand-in for 95 commands
  const invokeDesktop = async (command: string, ...[link]: any[]): Promise<any> => {
    calls.push(`${command} ${link}`);
    return { ok: true, claims, addresses: ["https://harbour.example"] };
  };
  const store = createStore();
  const accepted = new Map<string, string>();
  const memory = {
    getItem: (name: string) => accepted.get(name) ?? null,
    setItem: (name: string, value: string) => void accepted.set(name, value),
  };
  // Each call makes a new instance, whose first `take` skips links already in `accepted`.
  const links = () =>
    new ConnectLinks({ invokeDesktop }, store, memory, async () => void calls.push("connected"));
  return { calls, store, links };
}

test("a connect link does nothing before the person agrees, and nothing again after a reload", async () => {
  const { calls, store, links } = createLinks();
  // The link is verified twice, but the later offer replaces the one with the same link, so one
  // remains.
  await links().take([LINK, LINK]);
  expect(store.get().offers).toEqual([
    { link: LINK, organisation: "Harbour", addresses: ["https://harbour.example"], requiresSignIn: false },
  ]);
  expect(calls).not.toContain(`connectLinkAccept ${LINK}`);

  const [offer] = store.get().offers;
  if (offer) await links().accept(offer);
  expect(calls).toContain(`connectLinkAccept ${LINK}`);
  // `accept` runs `onConnected` last, after the brand commands.
  expect(calls.at(-1)).toBe("connected");
  expect(store.get()).toMatchObject({
    offers: [],
    notice: { text: expect.stringMatching(/^Connected to Harbour. .*"Organisation"/) },
  });

  const before = calls.length;
  const afterReload = links();
  await afterReload.take([LINK]);
  expect(calls).toHaveLength(before);
  // The second time, the person has opened the link themselves. Their app may have left the organisation since.
  await afterReload.take([LINK]);
  // The one new call is the verification, which puts the offer up again without accepting it.
  expect(calls).toHaveLength(before + 1);
});

test("other links are only named", async () => {
  const { calls, store, links } = createLinks();
  await links().take(["https://example.org/connect", "tidewell://connected"]);
  // "connected" fails the pattern, as only a query or the end may follow "connect".
  expect(calls).toEqual([]);
  expect(store.get().notice?.text).toContain("tidewell://connected");
});
