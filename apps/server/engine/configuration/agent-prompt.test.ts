/*
 * Builds the prompt for several platforms and environments and checks the finished text, so
 * environmentGuide and the generator paths are tested through buildAgentPrompt. Platform and
 * environment are passed as arguments, which lets one machine check the text of all three systems.
 */
import { expect, it } from "vitest";
import { buildAgentPrompt } from "./agent-prompt.ts";

const headings = (prompt: string) => [...prompt.matchAll(/^## (.+)$/gm)].map(([, title]) => title);

it("has its sections in order, whatever the system", () => {
  for (const platform of ["win32", "darwin", "linux"] as const) {
    const prompt = buildAgentPrompt(platform, {});
    expect(prompt).toMatch(/^You are Velmora, .+\n.+\n\n## Product identity\n\n/);
    expect(headings(prompt)).toEqual([
      "Product identity",
      "Legal source of truth",
      "Language",
      "Precision",
      "Citation",
      "Search discipline",
      "Your job",
      "Office work",
      "Artifacts",
      "Memory",
      "Working style",
      "Environment",
      "Hard identity override",
    ]);
    expect(prompt).toContain("velmora-legal");
    // Both sides must agree: the Windows words have to appear on win32 and have to be absent on
    // the other two.
    expect(/PowerShell|COM automation|Microsoft Store/.test(prompt)).toBe(platform === "win32");
  }
});

it("names the configured generators in every command", () => {
  const prompt = buildAgentPrompt("linux", {
    VELMORA_DOCX_SCRIPT: " /my tools/word.mjs ",
    VELMORA_XLSX_SCRIPT: " ",
  });
  // The pattern wants exactly six spaces, a quoted path and an option, so reindenting the command
  // blocks in the guide empties this list.
  const scripts = [...prompt.matchAll(/^ {6}node "([^"]+)" --/gm)].map(([, script]) => script);
  expect(scripts).toEqual([
    "/my tools/word.mjs",
    "/my tools/word.mjs",
    "apps/desktop/scripts/velmora-xlsx.mjs",
    "apps/desktop/scripts/velmora-xlsx.mjs",
    "apps/desktop/scripts/velmora-pptx.mjs",
    "apps/desktop/scripts/velmora-pptx.mjs",
    "/my tools/word.mjs",
    "/my tools/word.mjs",
  ]);
});
