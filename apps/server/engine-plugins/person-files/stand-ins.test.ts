import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../../../tests/support/server.ts";
import { startPlugin } from "../engine.fixture.ts";
import { definePlugin } from "../plugin-host.ts";
import { personFiles } from "./index.ts";

const LEASE = Array.from({ length: 60 }, (_, at) => `Paragraph ${at + 1}\n`).join("\n");

async function start(text: string) {
  const folder = await temporaryFolder();
  await writeFile(join(folder, "lease.md"), text);
  const engine = await startPlugin(definePlugin(personFiles), folder);
  return (content: string, filePath = "lease.md") =>
    engine.trigger("tool.execute.before", { tool: "write" }, { args: { filePath, content } });
}

test.each([
  "… rest unchanged …",
  "… (Rest unverändert) …",
  "            // ... existing code ...",
  "<!-- ... the rest of the page ... -->",
  "# … restlicher Code …",
  "[The rest of the text stays the same]",
  "*[Der Rest des Vertrags bleibt unverändert.]*",
])("a file keeps the text for which a new one only has %s", async (standIn) => {
  const write = await start(LEASE);
  await expect(write(`Paragraph 1\r\n${standIn}\r\nParagraph 60`)).rejects.toThrow("nothing was changed");
  await write(standIn, "new.md");
  await write(`${LEASE}${standIn}\n`);
  const writeAgain = await start(`${standIn}\n${LEASE}`);
  await writeAgain(`${standIn}\nShorter\n`);
});

test("a shorter text may have the same words", async () => {
  const write = await start(LEASE);
  const lines = [
    "{ label, ...rest }",
    "  ...rest,",
    "  ...(existing as Row),",
    "... rest = 1",
    "  [changed, unchanged],",
    "The remaining provisions of the lease remain unchanged.",
    "# The rest stays the same",
    "[The rest of this page is intentionally left blank.]",
    "[Rest der Seite frei]",
    "[[Existing customers]]",
    "…",
    "[...]",
    "[…] the rest of the rent […]",
    "... and the rest is history ...",
    "- [ ] Rent unchanged",
  ];
  for (const line of lines) await write(line);
});
