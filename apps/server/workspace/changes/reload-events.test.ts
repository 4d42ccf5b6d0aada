import { expect, onTestFinished, test, vi } from "vitest";
import { buildConfigTrigger, ReloadEventStore } from "./reload-events.ts";

test("two reports of one change are one event, two changes are two", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const events = new ReloadEventStore();
  const record = (file: string, workspace = "a") =>
    events.recordDebounced(workspace, "config", buildConfigTrigger(file));
  const seen = () => events.list("a").map(({ seq }) => seq);
  record("/a/opencode.jsonc");
  vi.advanceTimersByTime(1_499);
  record("/a/opencode.jsonc");
  record("/b/opencode.jsonc", "b");
  expect(seen()).toEqual([2]);
  vi.advanceTimersByTime(1_500);
  record("/a/opencode.jsonc");
  record("/a/tidewell.json");
  expect(seen()).toEqual([2, 4, 5]);
});
