import { expect, it } from "vitest";
import { settingsForViewers, settingsTextForViewers } from "./viewer-settings.ts";

it("shows a program's name and a server's address, and nothing in which a key could hide", () => {
  const config = {
    mcp: {
      local: {
        type: "local",
        command: ["/opt/run", "--zork=SECRET", "-p", "SECRET", "me:SECRET", '{"a":"SECRET"}'],
        environment: { ANY: "SECRET", PIN: 1234 },
        timeout: 5000,
      },
      line: { type: "local", command: ["/opt/run -p /SECRET"], env: { ANY: "SECRET" }, zork: "SECRET" },
      remote: {
        type: "remote",
        url: "https://me:SE@CRET@host.example/mcp?code=SECRET#SECRET",
        headers: { "X-Any": "SECRET" },
        oauth: { clientId: "SECRET" },
      },
      plain: { url: "https://host.example/mcp", oauth: false, enabled: false },
      mistake: "https://host.example/SECRET",
    },
    lsp: { any: { command: ["ls", "SECRET"], initialization: { any: "SECRET" } } },
    instructions: ["https://host.example/rules.md?code=SECRET", "docs/*.md"],
    permission: { lsp: { "*": "ask" } },
  };
  const shown = {
    mcp: {
      local: {
        type: "local",
        command: ["run"],
        environment: { ANY: "[redacted]", PIN: "[redacted]" },
        timeout: 5000,
      },
      line: { type: "local", command: ["[redacted]"], env: { ANY: "[redacted]" } },
      remote: {
        type: "remote",
        url: "https://host.example/mcp",
        headers: { "X-Any": "[redacted]" },
        oauth: { clientId: "[redacted]" },
      },
      plain: config.mcp.plain,
      mistake: "[redacted]",
    },
    lsp: { any: { command: ["ls"] } },
    instructions: ["https://host.example/rules.md", "docs/*.md"],
    permission: config.permission,
  };
  expect(settingsForViewers(config)).toEqual(shown);
  expect(JSON.parse(settingsTextForViewers(`${JSON.stringify(config)} // SECRET`))).toEqual(shown);
  expect(settingsTextForViewers(`${JSON.stringify(config)}}`)).not.toContain("SECRET");
});
