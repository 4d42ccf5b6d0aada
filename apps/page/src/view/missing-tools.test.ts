/*
 * Checks that missing tools keep their names on the way through a message. A note is made of two
 * lists, read back into equal lists, and then worded for the person.
 */
import { missingToolsNote, readMissingTools } from "@tidewell/types/missing-servers.ts";
import { expect, it } from "vitest";
import { missingText } from "./missing-tools.ts";

it.each([
  [["notes"], [], /^The agent has to do without the tools of notes: this MCP server isn't connected. "MCP/],
  [["a", "b", "c"], [], /the tools of a, b and c: these MCP servers aren't connected/],
  [[], ["Mail (Support)"], /the tools of Mail \(Support\), from your organisation. "Organisation" in/],
  [
    [],
    ["tidewell-cloud", "Mail"],
    /^The agent has to do without your organisation's tools. "Organisation" in/,
  ],
  [["notes"], ["Mail\n["], /of notes: .* says more. The agent .* of Mail\n\[, from/s],
])("reads missing tools from a message and names them: %j %j", (servers, connections, expected) => {
  // Names may hold brackets or a line break, as "Mail\n[" does, and must come back from the note
  // unchanged.
  const note = missingToolsNote({ servers, connections });
  expect(readMissingTools(note)).toEqual({ servers, connections });
  expect(missingText(readMissingTools(note))).toMatch(expected);
});

it("finds none where nothing is missing, nor in other texts", () => {
  expect(missingToolsNote({ servers: [], connections: [] })).toBe("");
  // A note counts only where the text begins with it. Quoted after other words, it must yield two
  // empty lists, or a quotation would be taken for a report.
  const quoted = `You wrote: Hello\n${missingToolsNote({ servers: ["notes"], connections: [] })}`;
  for (const text of ["", "These MCP servers are not connected", quoted])
    expect(readMissingTools(text)).toEqual({ servers: [], connections: [] });
});
