/*
 * Sends the same request through `fillEmptySummary` twice and checks that the person's earlier
 * words are added to the empty summary once, and stored once.
 */
import { expect, test } from "vitest";
import { fillEmptySummary } from "./empty-summaries.ts";

test("after a summary without words, the agent still knows what the person wants", async () => {
  const message = (id: string, role: string, type: string, text = "", more = {}) => ({
    info: { id, role, ...more },
    parts: [{ id: `prt_${id}`, sessionID: "ses_1", messageID: id, type, text }],
  });
  const summary = message("msg_4", "assistant", "reasoning", "Hm", { summary: true, finish: "stop" });
  const history = [
    message("msg_1", "user", "text", "Never touch prices.csv"),
    message("msg_2", "assistant", "text", "Well"),
    message("msg_3", "user", "text", `Read this: ${"👍".repeat(9000)}`),
    summary,
    message("msg_5", "user", "text", "Later"),
  ];
  const stored: unknown[] = [];
  const engine = {
    read: async () => history,
    replaceStored: async (part: unknown) => void stored.push(part),
  };
  const failed = message("msg_6", "assistant", "reasoning", "", {
    summary: true,
    finish: "error",
    error: {},
  });
  // The failed summary stands last and has to be passed over.
  const sent = structuredClone([summary, failed]);
  for (const _ of ["first request", "second one"]) await fillEmptySummary(sent, engine);
  expect(stored).toEqual([sent[0]?.parts[1]]);
  expect(sent[0]?.parts[1]?.text).toMatch(/\n\nNever touch prices\.csv\n\nRead this: 👍+\ufffd$/u);
});
