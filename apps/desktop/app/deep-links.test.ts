/*
 * Checks how links are picked from a command line and how the queue holds them, using a fake page
 * whose open state each test sets and which records every delivery it accepts.
 */
import { expect, it } from "vitest";
import { createDeepLinks } from "./deep-links.ts";

function links(isPackaged = true) {
  const sent: string[][] = [];
  const page = { isOpen: true };
  const deliver = (urls: string[]) => {
    // A flush hands over the queue's own array, so a copy keeps the record independent of it.
    if (page.isOpen) sent.push([...urls]);
    return page.isOpen;
  };
  return { sent, page, ...createDeepLinks({ scheme: "tidewell", isPackaged, deliver }) };
}

it("finds the links of a command line", () => {
  const argv = [
    "tidewell://program",
    "--blank-slate",
    " tidewell://a ",
    "tidewell-dev://b",
    "/home/me/file",
    "https://c",
    "tidewell://a",
  ];
  // The first entry is dropped although it looks like a link; order and duplicates are kept.
  expect(links().forwardedDeepLinks(argv)).toEqual(["tidewell://a", "https://c", "tidewell://a"]);
  expect(links(false).forwardedDeepLinks(argv)).toContain("tidewell-dev://b");
});

it("keeps links until there is a window, and repeats at the next load what an open one was sent", () => {
  const { sent, page, queueDeepLinks, flushPendingDeepLinks } = links();
  page.isOpen = false;
  queueDeepLinks(["", "tidewell://a"]);
  flushPendingDeepLinks();
  page.isOpen = true;
  flushPendingDeepLinks();
  expect(sent).toEqual([["tidewell://a"]]);
  queueDeepLinks([""]);
  queueDeepLinks(["tidewell://b"]);
  // Although "b" was sent at once, it stayed queued, so the first flush repeats it. That success
  // empties the queue, and the second flush sends nothing.
  flushPendingDeepLinks();
  flushPendingDeepLinks();
  expect(sent.slice(1)).toEqual([["tidewell://b"], ["tidewell://b"]]);
});
