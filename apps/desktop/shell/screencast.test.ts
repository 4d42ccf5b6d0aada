/*
 * Runs a screencast on fake time against a stub page that records the last kind asked for, and
 * feeds it pictures at chosen intervals to see when the kind changes.
 */
import { expect, it, onTestFinished, vi } from "vitest";
import { Screencast } from "./screencast.ts";

it("asks for quick pictures only while the page moves", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  let kind = "";
  // The first try fails, and the next follows after 50 ms, within the 100 ms below.
  let failures = 1;
  const screencast = new Screencast({
    destroyed: false,
    startScreencast: async (next) => {
      if (failures-- > 0) throw new Error("Not attached to an active page");
      kind = next;
    },
    stopScreencast: async () => {
      kind = "none";
    },
  });
  const pictures = (count: number, every: number) => {
    for (let index = 0; index < count; index++) {
      vi.advanceTimersByTime(every);
      screencast.follow();
    }
  };
  const starting = screencast.start();
  await vi.advanceTimersByTimeAsync(100);
  await starting;
  expect(kind, "a page that couldn't be filmed at first").toBe("exact");
  vi.advanceTimersByTime(1000);
  pictures(10, 20);
  expect(kind, "a short movement").toBe("exact");
  pictures(10, 500);
  expect(kind, "a blinking caret").toBe("exact");
  // These gaps of 20 ms count as one movement. It passes 250 ms at the thirteenth picture, after
  // 260 ms.
  pictures(50, 20);
  expect(kind, "a film").toBe("quick");
  vi.advanceTimersByTime(1000);
  expect(kind, "its end").toBe("exact");
  pictures(50, 20);
  await screencast.stop();
  pictures(1, 20);
  vi.advanceTimersByTime(1000);
  expect(kind, "a hidden view").toBe("none");
});
