/*
 * Drives a feed through its real HTTP listener, using fetch as the window would: one show after
 * another, then requests that must get a picture, wait, or be turned away with 404.
 */
import { expect, it, onTestFinished } from "vitest";
import { PictureFeed, pictureAddress } from "./picture-feed.ts";

it("gives each new picture once, and only to who knows the key", async () => {
  const feed = new PictureFeed();
  onTestFinished(() => feed.close());
  const address = await pictureAddress();
  const ask = (body: string) => fetch(address, { method: "POST", body });
  const show = (text: string) => feed.show(Buffer.from(text));

  show("first");
  show("second");
  for (const body of ["", "wrong", `${feed.key}x`, feed.key.repeat(100)])
    expect((await ask(body)).status, body).toBe(404);
  expect((await fetch(address)).status).toBe(404);
  expect(await (await ask(feed.key)).text()).toBe("second");
  expect(await (await ask(`${feed.key} again`)).text()).toBe("second");

  const next = ask(feed.key);
  // A later request takes the place of the waiting one.
  const later = ask(feed.key);
  // Only one request can wait. Which one arrives first isn't certain, so the statuses are sorted
  // before they are compared.
  expect((await Promise.race([next, later])).status).toBe(404);
  show("third");
  expect((await Promise.all([next, later])).map(({ status }) => status).sort()).toEqual([200, 404]);

  const last = ask(feed.key);
  // Whether the request is already waiting or arrives later, it gets 404.
  feed.close();
  expect((await last).status).toBe(404);
  expect((await ask(feed.key)).status).toBe(404);
});
