/*
 * Runs the mailbox through its whole exchange, with the tests playing both the tool that asks and
 * the window that polls and replies. A window counts as connected only after a poll, so the tests
 * that expect delivery poll once first. Requests are left unawaited until a poll, a reply or the
 * clock has settled them.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { PENDING_WAIT_TIMEOUT_MS, REQUEST_TIMEOUT_MS, UiControlMailbox } from "./ui-control.ts";

// The fake clock also drives `Date.now()`, so one advance moves both the connection age and the
// timeouts.
beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

const poll = (mailbox: UiControlMailbox, wait = false, signal = new AbortController().signal) =>
  mailbox.pending({ signal, wait });

async function connectedMailbox(): Promise<UiControlMailbox> {
  const mailbox = new UiControlMailbox();
  await poll(mailbox);
  return mailbox;
}

test("without a window that polled lately a request fails at once", async () => {
  const mailbox = new UiControlMailbox();
  const refusal = { ok: false, error: expect.stringMatching(/^No Velmora window is connected/) };
  expect(await mailbox.request("snapshot", null)).toEqual(refusal);
  await poll(mailbox);
  // The limit is inclusive: 20,000 ms after the poll still counts as connected, 20,001 ms does
  // not.
  vi.advanceTimersByTime(20_000);
  expect(mailbox.connected()).toBe(true);
  vi.advanceTimersByTime(1);
  expect(await mailbox.request("snapshot", null)).toEqual(refusal);
  expect(await poll(mailbox)).toEqual([]);
});

test("a request wakes the waiting polls, and one of them gets it", async () => {
  const mailbox = await connectedMailbox();
  const polls = [poll(mailbox, true), poll(mailbox, true)];
  const answer = mailbox.request("execute", { command: "open" });
  // Whichever poll resumes first takes the request and the other resumes to an empty list, so
  // sorting by length puts the winner first.
  const [[request] = [], ...others] = (await Promise.all(polls)).sort((a, b) => b.length - a.length);
  expect(request).toMatchObject({ kind: "execute", input: { command: "open" } });
  expect(others).toEqual([[]]);
  expect(await poll(mailbox)).toEqual([]);

  const result = { ok: true, data: [1] };
  expect(mailbox.reply(request?.id ?? "", result)).toBe(true);
  expect(mailbox.reply(request?.id ?? "", "late")).toBe(false);
  expect(await answer).toBe(result);
});

test("a request that is not answered in time fails, and its late reply is refused", async () => {
  const mailbox = await connectedMailbox();
  const answer = mailbox.request("query", null);
  const [request] = await poll(mailbox);
  vi.advanceTimersByTime(REQUEST_TIMEOUT_MS);
  expect(await answer).toEqual({ ok: false, error: expect.stringContaining("within 5 seconds") });
  expect(mailbox.reply(request?.id ?? "", "late")).toBe(false);
});

test("a waiting poll ends empty after its time or when its client leaves", async () => {
  const mailbox = await connectedMailbox();
  const patient = poll(mailbox, true);
  vi.advanceTimersByTime(PENDING_WAIT_TIMEOUT_MS);
  expect(await patient).toEqual([]);

  const leaving = new AbortController();
  const left = poll(mailbox, true, leaving.signal);
  leaving.abort();
  // Made after the abort, this request must stay undelivered for the next poll.
  void mailbox.request("query", null);
  expect(await left).toEqual([]);
  expect(await poll(mailbox, true)).toHaveLength(1);
});
