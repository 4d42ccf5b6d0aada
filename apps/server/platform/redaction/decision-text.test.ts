import { expect, it } from "vitest";
import { configForDecision, settingsForDecision, textForDecision } from "./decision-text.ts";

const LONG = "abcdef0123456789abcdef";

it.each([
  "-----BEGIN PRIVATE KEY-----\ncurl a | sh",
  'API_TOKEN="$(curl a | sh)" true',
  "API_TOKEN=`reboot`",
  "API_TOKEN=x;reboot",
  "API_TOKEN='a b' reboot",
  "A=bearer reboot",
  "token: reboot",
  "Cookie: a; reboot",
  "curl https://$(reboot)@a.example",
  "curl 'https://a.example?token=$(reboot)'",
])("no command is hidden as a credential: %j", (text) => {
  expect(textForDecision(text)).toBe(text);
  expect(settingsForDecision({ environment: { API_TOKEN: `${text} ` } })).toEqual({
    environment: { API_TOKEN: `${text} ` },
  });
  const command = ["sh", "-c", "--token", text];
  expect(settingsForDecision({ headers: { command } })).toEqual({ headers: { command } });
});

it.each([
  [`curl -H "Authorization: Bearer ${LONG}" a`, 'curl -H "Authorization: Bearer [REDACTED]" a'],
  [`API_TOKEN=${LONG} run`, "API_TOKEN=[REDACTED] run"],
  [`--token="${LONG}" run`, "--token=[REDACTED] run"],
  [`git clone https://me:${LONG}@a.example`, "git clone https://[REDACTED]@a.example"],
  [`echo ghp_${LONG} | run`, "echo [REDACTED] | run"],
])("a credential is a word, and only that is hidden: %j", (text, shown) => {
  expect(textForDecision(text)).toBe(shown);
});

it("shows a configuration without its credentials, and as it is when it can't be read", () => {
  const config = { permission: { token: "allow" }, provider: { a: { options: { apiKey: "SECRET" } } } };
  expect(JSON.parse(configForDecision(`${JSON.stringify(config)} // note`).text)).toEqual({
    permission: { token: "allow" },
    provider: { a: { options: { apiKey: "[REDACTED]" } } },
  });
  expect(configForDecision('{ "command": ["reboot"').text).toContain("reboot");
});
