import { afterEach, expect, it, vi } from "vitest";
import { beginEngineMcpServerState } from "../../../engine/sync/mcp/mcp-state.ts";
import { testConfig } from "../../../platform/model/config.fixture.ts";
import { ConnectionWatch } from "./connection-watch.ts";

afterEach(() => void vi.useRealTimers());

it("ends with its server, also in the middle of a look", async () => {
  vi.useFakeTimers();
  const config = testConfig();
  const watch = new ConnectionWatch(config, beginEngineMcpServerState(config));
  const looks: (() => void)[] = [];
  vi.spyOn(watch, "look").mockImplementation(() => new Promise((resolve) => looks.push(resolve)));
  void watch.start();
  await vi.advanceTimersByTimeAsync(60_000);
  looks[0]?.();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(looks).toHaveLength(2);
  watch.stop();
  looks[1]?.();
  await vi.advanceTimersByTimeAsync(600_000);
  expect(looks).toHaveLength(2);
});
